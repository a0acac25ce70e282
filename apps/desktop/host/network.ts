import type { RequestInit as UndiciInit } from 'undici'
import { failure } from '#contracts/errors'

/**
 * The fetch for the cloud service and for model vendors: it follows no redirects and sends no credentials of its
 * own. A model may think for longer than a client usually waits, so only the caller's signal ends a request.
 */
export function createDesktopFetch(): typeof fetch {
  let client: ReturnType<typeof loadClient> | undefined
  return async (input, init) => {
    const { url, headers, body, ...request } = readRequest(input, init)
    const { undiciFetch, dispatcher } = await (client ??= loadClient())
    const response = await undiciFetch(url, {
      ...request,
      headers: [...headers],
      body: body as UndiciInit['body'],
      credentials: 'omit',
      duplex: 'half',
      dispatcher,
    })
    return response as unknown as Response
  }
}

/** The library loads with the first request: the window opens the sooner. */
async function loadClient() {
  const { Agent, fetch: undiciFetch } = await import('undici')
  return { undiciFetch, dispatcher: new Agent({ headersTimeout: 0, bodyTimeout: 0 }) }
}

/** What a fetch of the app's own is asked for, whichever network it sends over. */
export function readRequest(input: string | URL | Request, init?: RequestInit) {
  const request = input instanceof Request ? new Request(input, init) : null
  const url = URL.parse(request?.url ?? String(input))
  if (url?.protocol !== 'http:' && url?.protocol !== 'https:') throw failure('请求地址无效')
  const { method = 'GET', body, signal, redirect } = request ?? init ?? {}
  assertSupported(body)
  const headers = new Headers(request?.headers ?? init?.headers)
  // these two follow from the body that is really sent
  headers.delete('content-length')
  headers.delete('transfer-encoding')
  return {
    url,
    method: method.toUpperCase(),
    headers,
    body,
    signal,
    redirect: redirect === 'manual' ? ('manual' as const) : ('error' as const),
  }
}

function assertSupported(body: unknown) {
  const supported =
    body == null ||
    typeof body === 'string' ||
    body instanceof Blob ||
    body instanceof ReadableStream ||
    body instanceof URLSearchParams ||
    body instanceof ArrayBuffer ||
    ArrayBuffer.isView(body)
  if (!supported) throw new TypeError('Unsupported request body')
}
