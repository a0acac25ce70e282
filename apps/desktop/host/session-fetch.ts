/*
 * Turns an event-based network request into a standard fetch. The input is checked by readRequest,
 * its body is brought into bytes or a stream, and the request is opened, given its headers and
 * then written. The events settle one promise: a response or a redirect resolves it, an error or
 * the caller's abort rejects it. After the headers have arrived, the same abort still breaks off
 * the body that is being read.
 */
import type { EventEmitter } from 'node:events'
import { Readable, type Writable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { ReadableStream as NodeStream } from 'node:stream/web'
import { readRequest } from './network.ts'

/** Opens a request on a network session of the shell's. */
export type OpenRequest = (options: {
  url: string
  method: string
  credentials: 'omit'
  redirect: 'manual' | 'error'
  origin?: string
}) => SessionRequest

type SessionRequest = Writable & {
  chunkedEncoding: boolean
  setHeader(name: string, value: string): void
  abort(): void
} & EventEmitter<{
    response: [response: SessionResponse]
    redirect: [status: number, method: string, url: string, headers: SessionHeaders]
    error: [error: Error]
  }>

type SessionResponse = Readable & { statusCode: number; statusMessage: string; headers: SessionHeaders }
type SessionHeaders = Record<string, string | string[] | undefined>

/** The same fetch as `createDesktopFetch`, over the shell's own network, with the system's proxies and certificates. */
export function createSessionFetch(open: OpenRequest): typeof fetch {
  return async (input, init) => {
    const { url, method, headers, body, signal, redirect } = readRequest(input, init)
    // A signal that has already fired raises no further event, so the listener below would miss
    // it.
    signal?.throwIfAborted()
    const content = contentOf(body)
    if (content && (method === 'GET' || method === 'HEAD'))
      throw new TypeError('Request with GET/HEAD method cannot have body')
    // The caller's own type wins; a blob without a type adds none.
    if (content?.type && !headers.has('content-type')) headers.set('content-type', content.type)

    const origin = headers.get('origin')
    const request = open({
      url: url.href,
      method,
      credentials: 'omit',
      redirect,
      ...(origin && { origin }),
    })
    const answer = Promise.withResolvers<Response>()
    let incoming: SessionResponse | undefined

    /** Whatever ends the exchange first wins; an answer that is still being read breaks off with the error. */
    function stop(error: Error) {
      // May run more than once, since an abort can raise an error in turn: the promise keeps its
      // first outcome, and a second destroy changes nothing. The answer is destroyed before the
      // request is aborted, so its reader gets this error.
      release()
      answer.reject(error)
      incoming?.destroy(error)
      request.abort()
    }
    const cancel = () => stop(signal!.reason)
    const release = () => signal?.removeEventListener('abort', cancel)
    signal?.addEventListener('abort', cancel)

    request.on('error', stop)
    request.on('redirect', (status, _method, target, given) => {
      release()
      const redirected = headersOf(given)
      if (!redirected.has('location')) redirected.set('location', target)
      answer.resolve(new Response(null, { status, headers: redirected }))
      // The answer is settled by now, so an error raised by this abort no longer reaches the
      // caller.
      request.abort()
    })
    request.on('response', response => {
      incoming = response
      response.on('close', () => {
        release()
        // A close before the end means that the reader cancelled or the transfer broke. An answer
        // may also end while the body is still being sent; both cases leave a request to call off.
        if (!response.readableEnded || !request.writableFinished) request.abort()
      })
      try {
        answer.resolve(responseOf(response, method))
      } catch (error) {
        // The Response constructor throws for a status outside 200 to 599; uncaught in a listener,
        // that would leave the caller waiting.
        stop(error as Error)
      }
    })

    for (const [name, value] of headers) request.setHeader(name, value)
    if (content && 'stream' in content) {
      // A stream's length isn't known ahead, and this has to be set before the first write.
      request.chunkedEncoding = true
      pipeline(Readable.fromWeb(content.stream as NodeStream), request).catch(stop)
    } else request.end(content?.bytes)
    return answer.promise
  }
}

type Content = { type?: string } & ({ bytes: Buffer } | { stream: ReadableStream })

function contentOf(body: BodyInit | null | undefined): Content | null {
  if (body == null) return null
  if (body instanceof ReadableStream) return { stream: body }
  // An empty blob counts as no body, so even a GET may carry one.
  if (body instanceof Blob) return body.size ? { type: body.type, stream: body.stream() } : null
  if (body instanceof URLSearchParams)
    return { type: 'application/x-www-form-urlencoded;charset=UTF-8', bytes: Buffer.from(String(body)) }
  if (typeof body === 'string') return { bytes: Buffer.from(body) }
  // A view may cover part of its buffer: one that starts at byte 1 of "abc" must send the 2 bytes
  // "bc", not all 3.
  const { buffer, byteOffset, byteLength } = ArrayBuffer.isView(body)
    ? body
    : new Uint8Array(body as ArrayBuffer)
  return { bytes: Buffer.from(buffer, byteOffset, byteLength) }
}

function responseOf(response: SessionResponse, method: string) {
  const { statusCode: status, statusMessage: statusText, headers } = response
  // Response refuses a body, even an empty one, with these statuses.
  const bodiless = method === 'HEAD' || [204, 205, 304].includes(status)
  // Draining lets the stream reach its close, which releases the signal; the empty listener keeps
  // a late destroy(error) from being thrown as unhandled.
  if (bodiless) response.on('error', () => {}).resume() // nobody reads it
  const body = bodiless ? null : (Readable.toWeb(response) as unknown as ReadableStream)
  return new Response(body, { status, statusText, headers: headersOf(headers) })
}

/**
 * Lists are appended value by value, so two cookies stay two headers; an undefined value adds
 * nothing.
 */
function headersOf(given: SessionHeaders) {
  const headers = new Headers()
  for (const [name, values = []] of Object.entries(given))
    for (const value of [values].flat()) headers.append(name, asLatin1(value))
  return headers
}

/** A header set takes bytes only, so other characters stand in it as their UTF-8 bytes. */
const asLatin1 = (value: string) => (/[^\0-\xff]/.test(value) ? Buffer.from(value).toString('latin1') : value)
