/*
 * Reads an OAuth form post into trimmed fields and builds failures that carry an OAuth error code,
 * which the server's handler turns into JSON answers.
 */
import type { IncomingMessage } from 'node:http'
import { failure } from '#contracts/errors'
import type { Message } from '#contracts/i18n/message'
import { readBytesRequest } from '#runtime-core/http/request-body'

export const MOST_BODY_BYTES = 64 * 1024

export const oauthError = (oauthCode: string, description: string | Message, status = 400) =>
  failure(description, status, { oauthCode })

/** Trimmed. */
export const fieldsOf = (form: URLSearchParams): Partial<Record<string, string>> =>
  Object.fromEntries([...form].map(([name, value]) => [name, value.trim()]))

export async function readForm(request: IncomingMessage) {
  // Whatever makes the read fail reaches the client as invalid_request with status 400, the
  // default of oauthError.
  const body = await readBytesRequest(request, { maxBytes: MOST_BODY_BYTES }).catch(() => {
    throw oauthError('invalid_request', '请求体无效')
  })
  // A name sent twice keeps its last value, because Object.fromEntries overwrites the earlier one.
  return fieldsOf(new URLSearchParams(body.toString()))
}
