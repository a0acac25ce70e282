import { failure } from '#contracts/errors'
import type { TextProvider } from '#contracts/models/text-models'

/** Hosts that hand out a cloud machine's own credentials. */
const METADATA_HOSTS = ['169.254.169.254', 'metadata.google.internal']

/** The base address of a provider's API, as typed but for blanks and slashes at its end. */
export function normalizeBaseUrl(address: unknown) {
  const text = typeof address === 'string' ? address.trim().replace(/\/+$/, '') : ''
  const url = URL.parse(text)
  if (!url) throw failure('API 地址无效，请填写 http(s) 基础地址')
  if (!isPlainWebAddress(url)) throw failure('API 地址无效，请填写不含查询参数的 http(s) 基础地址')
  if (METADATA_HOSTS.includes(url.hostname.replace(/\.$/, ''))) throw failure('API 地址无效')
  return text
}

export const isPlainWebAddress = ({ protocol, username, password, search, hash, href }: URL) =>
  /^https?:$/.test(protocol) && !username && !password && !search && !hash && !/[?#]$/.test(href)

type Addressed = Pick<TextProvider, 'apiUrl' | 'protocol' | 'oauthProvider'>

/** Where requests go: a bare origin stands for its first version, but for vendors at which the user signed in. */
export function providerRequestBaseUrl({ apiUrl, protocol, oauthProvider }: Addressed) {
  const url = new URL(normalizeBaseUrl(apiUrl))
  if (!oauthProvider && url.pathname === '/')
    url.pathname = protocol === 'google-generative-ai' ? '/v1beta' : '/v1'
  return url.href.replace(/\/+$/, '')
}
