import { Agent, fetch as undiciFetch, type RequestInit as UndiciInit } from 'undici'
import { failure } from '#contracts/errors'

/**
 * The fetch for the cloud service and for model vendors: it follows no redirects and sends no credentials of its
 * own. A model may think for longer than a client usually waits, so only the caller's signal ends a request.
 */
export function createDesktopFetch(): typeof fetch {
  const dispatcher = new Agent({ headersTimeout: 0, bodyTimeout: 0 })
  return async (input, init) => {
    const request = input instanceof Request ? new Request(input, init) : null
    const url = URL.parse(request?.url ?? String(input))
    if (url?.protocol !== 'http:' && url?.protocol !== 'https:') throw failure('请求地址无效')
    const { method, body, signal, redirect } = request ?? init ?? {}
    assertSupported(body)
    const headers = new Headers(request?.headers ?? init?.headers)
    // these two follow from the body that is really sent
    headers.delete('content-length')
    headers.delete('transfer-encoding')
    const response = await undiciFetch(url, {
      method: method?.toUpperCase(),
      headers: [...headers],
      body: body as UndiciInit['body'],
      signal,
      redirect: redirect === 'manual' ? 'manual' : 'error',
      credentials: 'omit',
      duplex: 'half',
      dispatcher,
    })
    return response as unknown as Response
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
