/*
 * Gathers a request's body in memory, within a byte limit, and parses it as JSON where asked.
 * `readModelJson` only sets texts for `readJsonRequest`, which takes its bytes from
 * `readBytesRequest`. Refusals carry a status: 413 for too long, 499 for a broken connection, 400
 * for unusable JSON. An abort passes on the signal's own reason where that is an error.
 */
import type { IncomingMessage } from 'node:http'
import { failure } from '#contracts/errors'
import { incomingRequestSignal } from './http-incoming-requests.ts'

/**
 * Holds for plain JSON too, and when `readModelJson` passes on an undefined `maxBytes`.
 */
const MODEL_REQUEST_MAX_BYTES = 64 * 1024 * 1024

export type BytesRequestOptions = { maxBytes?: number; tooLargeMessage?: string; signal?: AbortSignal }

export type JsonRequestOptions = BytesRequestOptions & {
  /** Refuse everything but an object. */
  objectOnly?: boolean
  /**
   * Used both for text that doesn't parse and for a value that `objectOnly` refuses.
   */
  invalidMessage?: string
}

/** The whole body of a request, refused as soon as it is known to be too long. */
export function readBytesRequest(
  request: IncomingMessage,
  {
    maxBytes = MODEL_REQUEST_MAX_BYTES,
    tooLargeMessage = '请求体过大',
    signal: own,
  }: BytesRequestOptions = {},
): Promise<Buffer> {
  // The signal registered for the request counts even when the caller gives none.
  const signal = incomingRequestSignal(request, own)
  const tooLarge = () => failure(tooLargeMessage, 413)
  const disconnected = () => failure('模型请求连接已断开', 499)

  return new Promise((resolve, reject) => {
    const chunks: Buffer[] = []
    let received = 0

    // Counts before it keeps, so no more than `maxBytes` are ever held. With a limit of 10, pieces
    // of 6 and 4 bytes pass, and one further byte fails.
    const collect = (chunk: Buffer) => {
      received += chunk.length
      if (received > maxBytes) fail(tooLarge())
      else chunks.push(chunk)
    }
    const finish = () => {
      settle()
      resolve(chunks.length === 1 ? chunks[0]! : Buffer.concat(chunks))
    }
    const close = () => fail(disconnected())
    const abort = () => fail(abortReason(signal!))
    // Taking off every listener makes the first outcome final: the `close` that follows a normal
    // `end` would otherwise count as a disconnect.
    const settle = () => {
      signal?.removeEventListener('abort', abort)
      request.off('data', collect).off('end', finish).off('close', close)
    }
    const fail = (error: unknown) => {
      settle()
      chunks.length = 0
      // the rest is read and thrown away, so that the error reply still reaches the sender
      request.resume()
      reject(error)
    }

    // These states may have been reached before anyone listened, and their events don't come
    // again; without the checks the promise could stay pending.
    if (signal?.aborted) return fail(abortReason(signal))
    if (request.destroyed && !request.complete) return fail(disconnected())
    // A missing length gives NaN, which is never greater, so such a body is measured by `collect`
    // instead.
    if (Number(request.headers['content-length']) > maxBytes) return fail(tooLarge())
    signal?.addEventListener('abort', abort)
    request.on('data', collect).on('end', finish).on('close', close)
  })
}

export async function readJsonRequest(
  request: IncomingMessage,
  { objectOnly = true, invalidMessage = '请求格式无效', ...options }: JsonRequestOptions = {},
): Promise<unknown> {
  const bytes = await readBytesRequest(request, options)
  const invalid = (cause?: unknown) => failure(invalidMessage, 400, { cause })
  let value: unknown
  try {
    // An empty body counts as an empty object. One of blanks alone is not empty and fails to
    // parse.
    value = JSON.parse(bytes.toString() || '{}')
  } catch (error) {
    throw invalid(error)
  }
  if (objectOnly && (typeof value !== 'object' || value === null || Array.isArray(value))) throw invalid()
  return value
}

/** A request to a text model: a whole conversation, with its reference images. */
export function readModelJson(request: IncomingMessage, maxBytes?: number, signal?: AbortSignal) {
  return readJsonRequest(request, {
    maxBytes,
    signal,
    tooLargeMessage: '对话素材超过传输上限，请新建对话或减少参考素材后再发送',
    invalidMessage: '模型请求格式无效',
  })
}

/**
 * An error given as the reason keeps its status, such as the 503 of a stopping registry; any other
 * value becomes an `AbortError`.
 */
const abortReason = (signal: AbortSignal) =>
  signal.reason instanceof Error ? signal.reason : new DOMException('模型请求已取消', 'AbortError')
