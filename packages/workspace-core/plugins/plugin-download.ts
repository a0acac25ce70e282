/*
 * Turns an address typed by the user into the bytes of a file. The address is normalised,
 * redirects are followed one request at a time with the host looked up before each, and the body
 * of the final answer is read up to a size limit. One signal, joined from the caller's and a
 * timeout, runs through all of this. Errors become messages with a status, while an abort by the
 * caller is passed on as it is.
 */
import { failure, StatusError } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { MAX_PLUGIN_BYTES } from '#contracts/plugins/plugin-script'
import { untilAborted } from '#contracts/until-aborted'
import { webAddress } from '#contracts/web-address'
import { discardBody, readLimitedBytes } from '#runtime-core/http/response-body'
import {
  fetchPinnedResponse,
  isRedirect,
  publicAddresses,
  type PublicAddressOptions,
} from '#runtime-core/network'
import { translate } from '#runtime-core/translation'

export type DownloadOptions = Pick<PublicAddressOptions, 'signal' | 'lookupImpl' | 'allowPrivate'> & {
  /** What is fetched, as messages name it. A translation key. */
  label?: string
  /**
   * In milliseconds, for the whole download with its redirects, not for each request. Without it,
   * 30,000.
   */
  timeoutMs?: number
  fetchImpl?: typeof fetch
}

const MOST_REDIRECTS = 5

/** Fetches an address that the user gave: only from public hosts, and within limits of size and time. */
export async function downloadPluginFile(address: string, options: DownloadOptions = {}): Promise<Buffer> {
  const { signal: caller, timeoutMs = 30_000 } = options
  const label = translate(options.label ?? '文件')
  caller?.throwIfAborted()
  const url = new URL(assertPluginUrl(address))
  const timeout = AbortSignal.timeout(timeoutMs)
  const signal = AbortSignal.any(caller ? [caller, timeout] : [timeout])
  try {
    return await readFile(await followRedirects(url, label, { ...options, signal }), label, signal)
  } catch (cause) {
    // The order decides what is reported: the caller's abort, then an error that already has its
    // message, then the timeout. What remains counts as a failed connection. The signals are asked
    // because the error itself may not tell who aborted.
    caller?.throwIfAborted()
    if (cause instanceof StatusError) throw cause
    if (timeout.aborted) throw failure(msg`${label}下载超时（30 秒），请检查网络后重试`, 504)
    throw failure(msg`${label}下载连接失败，请检查网络、域名和 HTTPS 证书后重试`, 502, { cause })
  }
}

/** The address in its normal form. */
export function assertPluginUrl(address: string) {
  const url = URL.parse(address.trim())
  if (!url) throw failure('下载地址格式无效，请填写完整的 HTTP / HTTPS 文件地址')
  // URL.parse accepts other schemes too, so an ftp address gets this far and is refused here.
  if (!webAddress(url.href)) throw failure('仅支持不含账号密码的 HTTP / HTTPS 地址')
  return url.href
}

/** The last part of an address's path; empty without an address. */
export function fileNameOfUrl(address = '') {
  // The path /a/my%20node.js?x=1 gives 'my node.js', since the query isn't part of the path. A
  // path that ends in a slash gives ''.
  const name = URL.parse(address)?.pathname.split('/').at(-1) ?? ''
  try {
    return decodeURIComponent(name)
  } catch {
    return name // a percent sign that stands for itself
  }
}

async function followRedirects(first: URL, label: string, options: DownloadOptions) {
  const { signal, fetchImpl } = options
  // The loop has no condition: each round returns, throws or moves on to the next address.
  // `redirects` counts those already followed, so the sixth is refused.
  for (let url = first, redirects = 0; ; redirects++) {
    // Done again for each hop, because a public site may redirect to a private host. The request
    // below is given the addresses found here.
    const addresses = await publicAddresses(url.hostname, {
      ...options,
      denied: '这个下载地址不允许访问，请改用公网可访问的文件地址',
      unresolved: '下载地址的域名无法解析，请检查域名拼写',
    })
    const headers = { accept: '*/*' }
    const response = await fetchPinnedResponse(url, addresses, { signal, fetchImpl, headers })
    if (response.ok) return response
    // Neither a redirect nor a refusal needs its body, so it is disposed of before both paths
    // part.
    await discardBody(response)
    if (!isRedirect(response.status)) throw failure(refusal(label, response.status), 502)

    const location = response.headers.get('location')
    if (!location) throw failure(msg`${label}下载失败：跳转响应缺少 Location 地址`, 502)
    if (redirects === MOST_REDIRECTS)
      throw failure(msg`${label}下载失败：跳转超过 5 次，请使用文件的直接下载地址`, 502)
    // A relative target such as /hops/4 is resolved against the address that sent it.
    const next = webAddress(location, url)
    if (!next) throw failure(msg`${label}下载失败：跳转目标不是有效的 HTTP / HTTPS 地址`, 502)
    url = next
  }
}

/** Each is a whole message: a reason that was put into one would be taken for words from outside. */
function refusal(label: string, status: number) {
  // Statuses without a case of their own, such as 400, fall through to the last message.
  if (status === 401 || status === 403)
    return msg`${label}下载失败（HTTP ${status}）：下载被拒绝，链接可能已过期、签名无效或没有访问权限`
  if (status === 404) return msg`${label}下载失败（HTTP ${status}）：文件不存在，请确认路径和文件名`
  if (status === 410) return msg`${label}下载失败（HTTP ${status}）：文件已失效，请获取新的下载链接`
  if (status === 429) return msg`${label}下载失败（HTTP ${status}）：下载请求过于频繁，请稍后重试`
  if (status >= 500) return msg`${label}下载失败（HTTP ${status}）：对方服务器暂时异常，请稍后重试`
  return msg`${label}下载失败（HTTP ${status}）：对方服务器没有返回文件`
}

async function readFile(response: Response, label: string, signal: AbortSignal) {
  // A 204 answer ends here; a 200 with no bytes in it is caught by the length check below.
  if (!response.body) throw failure(msg`${label}下载失败：对方服务器没有返回内容`, 502)
  const tooLarge = () => failure(msg`${label}不能超过 ${Math.floor(MAX_PLUGIN_BYTES / 1024 ** 2)} MB`, 413)
  // The signal guards the reading too, since a site can send its first bytes and then stall.
  const bytes = await untilAborted(readLimitedBytes(response, MAX_PLUGIN_BYTES, tooLarge), signal)
  if (!bytes.length) throw failure(msg`${label}下载失败：文件内容为空`, 502)
  return bytes
}
