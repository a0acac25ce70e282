import { recordOf, type JsonRecord } from '#contracts/json'
import { readLimitedResponseText } from '#runtime-core/http/response-body'
import type { ModelFetch } from '#runtime-core/model-transport'
import { signInFailed } from './account.ts'

/** `body` is empty where the reply held no object of JSON. */
export type VendorReply = { ok: boolean; status: number; body: JsonRecord }

const TIMEOUT = 30_000
const REPLY_CHARACTERS = 2_000_000

/** One short question to a vendor's service. A redirect is no answer: it would take a secret elsewhere. */
export async function askVendor(send: ModelFetch, address: string, init: RequestInit): Promise<VendorReply> {
  const signal = AbortSignal.any([AbortSignal.timeout(TIMEOUT), ...(init.signal ? [init.signal] : [])])
  const response = await send(new URL(address), { ...init, signal, redirect: 'manual' })
  const text = await readLimitedResponseText(response, {
    maxLength: REPLY_CHARACTERS,
    signal,
    tooLarge: signInFailed,
  })
  return { ok: response.ok, status: response.status, body: jsonRecord(text) }
}

export function postTokenRequest(
  send: ModelFetch,
  address: string,
  fields: Record<string, string>,
  { signal, json = false }: { signal: AbortSignal; json?: boolean },
) {
  return askVendor(send, address, {
    method: 'POST',
    headers: {
      accept: 'application/json',
      'content-type': json ? 'application/json' : 'application/x-www-form-urlencoded',
    },
    body: json ? JSON.stringify(fields) : String(new URLSearchParams(fields)),
    signal,
  })
}

/** The credential in a reply with tokens. It counts as expired `margin` milliseconds before it is. */
export function tokenCredential(
  { access_token: access, refresh_token: refresh, expires_in: seconds }: JsonRecord,
  margin = 0,
) {
  if (!isText(access) || !isText(refresh) || !isPositive(seconds)) throw signInFailed()
  return { type: 'oauth' as const, access, refresh, expires: Date.now() + seconds * 1000 - margin }
}

/** What a token of the JWT kind says of itself; nothing for any other. */
export const tokenClaims = (token: string) =>
  jsonRecord(Buffer.from(token.split('.')[1] ?? '', 'base64url').toString())

/** Empty for whatever is no object of JSON. */
export function jsonRecord(text: unknown): JsonRecord {
  try {
    return recordOf(JSON.parse(String(text)))
  } catch {
    return {}
  }
}

export const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''
export const isPositive = (value: unknown): value is number => Number.isFinite(value) && (value as number) > 0
