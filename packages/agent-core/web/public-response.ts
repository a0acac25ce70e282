import { failure } from '#contracts/errors'
import { webAddress } from '#contracts/web-address'
import { discardBody, readLimitedBytes } from '#runtime-core/http/response-body'
import {
  fetchPinnedResponse,
  isRedirect,
  type PublicAddressOptions,
  publicAddresses,
} from '#runtime-core/network'

export type PublicFetchSettings = {
  /** Takes the place of our own connection, and with it of the pinning: the app itself gives none. */
  fetchImpl?: typeof fetch
  lookupImpl?: PublicAddressOptions['lookupImpl']
  /** Called before every request that goes out; it may throw to refuse. */
  beforeRequest?: (signal: AbortSignal) => unknown
}

export type PublicRequest = { signal?: AbortSignal; headers?: HeadersInit }

/** `url` is the address after all redirects; `signal` ends with the call, or with its time. */
type PublicReply = { response: Response; url: string; signal: AbortSignal }

const TIME_LIMIT_MS = 15_000
const MAX_REDIRECTS = 3

/** Fetches a public address and hands the reply to `use`, all within one time limit. Each redirect is checked anew. */
export async function withPublicResponse<Result>(
  { fetchImpl, lookupImpl, beforeRequest }: PublicFetchSettings,
  address: unknown,
  request: PublicRequest,
  use: (reply: PublicReply) => Promise<Result>,
) {
  let url = URL.parse(String(address ?? '').trim())
  if (!url) throw failure('网页地址无效，请填写完整的 HTTP / HTTPS 网址')
  const timer = AbortSignal.timeout(TIME_LIMIT_MS)
  const signal = request.signal ? AbortSignal.any([request.signal, timer]) : timer
  const headers = new Headers({ 'user-agent': 'QuorvexAgent/1.0', accept: '*/*' })
  new Headers(request.headers).forEach((value, name) => headers.set(name, value))

  try {
    for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
      if (!webAddress(url.href)) throw failure('这个地址不允许抓取')
      const addresses = await publicAddresses(url.hostname, { signal, lookupImpl })
      await beforeRequest?.(signal)
      const response = await fetchPinnedResponse(url, addresses, { signal, headers, fetchImpl })
      if (!isRedirect(response.status)) return await use({ response, url: url.href, signal })
      await discardBody(response)
      url = redirectTarget(response, url)
    }
    throw failure('网页跳转次数过多', 502)
  } catch (cause) {
    request.signal?.throwIfAborted()
    throw timer.aborted ? failure('网页读取超时，请稍后重试或用浏览器打开', 504, { cause }) : cause
  }
}

function redirectTarget(response: Response, from: URL) {
  const location = response.headers.get('location')
  if (!location) throw failure('网页跳转地址缺失', 502)
  const target = URL.parse(location, from)
  if (!target) throw failure('网页返回了无效的跳转地址', 502)
  return target
}

/** The whole body, given up as soon as it is known to be longer than `limit` bytes. */
export const readResponseBytes = (response: Response, limit: number, message = '网页内容过大，已中止') =>
  readLimitedBytes(response, limit, () => failure(message, 413))
