import { failure } from '#contracts/errors'
import { msg, type Message } from '#contracts/i18n/message'
import { recordOf, type JsonRecord } from '#contracts/json'
import { workspaceRequestHeaders } from '#contracts/workspace/workspace-request'
import { assertWorkspaceScope, scopeSignal, workInScope, workspaceOwnerHeaders } from '#renderer/scope'

export type JsonRequest = RequestInit & {
  /** The scope that the answer belongs to; the present one when absent. */
  work?: ReturnType<typeof workInScope>
  /** What to say of a failure for which the server has no words. */
  failed?: (status: number) => Message
  /** It doesn't belong to the page's account of the moment: it goes on while that changes, and names none. */
  anyAccount?: boolean
}

/**
 * Asks the local server for an object. A request that the page's account or project has left behind ends with its
 * scope, and nothing of it arrives in the next one.
 */
export async function requestJson(address: string, request: JsonRequest = {}): Promise<JsonRecord> {
  const { anyAccount, work, failed = status => msg`请求失败（${status}）`, ...init } = request
  const headers = { 'content-type': 'application/json', ...workspaceRequestHeaders(), ...init.headers }
  const send = { cache: 'no-store', ...init, headers } as const
  const { ok, status, body } = await (anyAccount ? readJson(address, send) : readInScope(address, send, work))
  if (ok && body.ok !== false) return body
  const { error, message, errorExplanation, activeRequestId } = body
  const code = typeof body.code === 'string' ? { code: body.code } : {}
  const text = [error, message].find(words => typeof words === 'string' && words)
  throw failure((text as string) ?? failed(status), status, { errorExplanation, activeRequestId, ...code })
}

async function readInScope(address: string, { signal, ...init }: RequestInit, work = workInScope()) {
  assertWorkspaceScope(work.scope)
  return work.step(
    readJson(address, {
      ...init,
      signal: AbortSignal.any([scopeSignal(), ...(signal ? [signal] : [])]),
      headers: {
        ...workspaceOwnerHeaders(work.scope.owner),
        ...(init.headers as object),
      },
    }),
  )
}

async function readJson(address: string, init: RequestInit) {
  const reply = await fetch(address, init)
  const body: unknown = await reply.json().catch(() => undefined)
  return { ok: reply.ok, status: reply.status, body: recordOf(body) }
}
