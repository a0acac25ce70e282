/** The outside sites on which works of the library appeared, by host without "www." or "mobile.". */
const socialHosts = ['x.com', 'twitter.com']
const socialVideoHost = 'video.twimg.com'
const shortenerHost = 't.co'
const articleHost = 'mp.weixin.qq.com'
const workflowHost = 'comfyworkflows.com'

/** The first segments of the social network's own pages, which look like people's names. */
const sitePages =
  /^(home|explore|notifications|messages|i|settings|compose|login|intent|share|search|signup|account)$/i

/** The clean link to a library item's source; empty for any other address. */
export function originalWorkLink(url: URL | null | undefined) {
  const host = plainHost(url)
  if (!url || !host) return ''
  const path = url.pathname
  if (socialHosts.includes(host) && /^\/(\w{1,15}|i\/web)\/status\/\d{10,24}\/?$/.test(path))
    return `https://${host}${path.replace(/\/$/, '')}`
  const isArticle =
    /^\/s\/[\w-]+\/?$/.test(path) ||
    (path === '/s' && url.searchParams.has('__biz') && url.searchParams.has('mid'))
  if (host === articleHost && isArticle) return url.href
  if (host === workflowHost && /^\/workflows\/[\w-]+\/?$/.test(path)) return url.origin + path
  return ''
}

/** Whether the address is that of a video file on the social network. */
export const isSocialVideoLink = (url: URL) =>
  url.origin === `https://${socialVideoHost}` &&
  !url.username &&
  !url.password &&
  /\.mp4$/i.test(url.pathname)

/** The clean link to an author's page on the social network; empty for any other address. */
export function authorProfileLink(url: URL | null | undefined) {
  const host = plainHost(url)
  const handle = /^\/(\w{1,15})\/?$/.exec(url?.pathname ?? '')?.[1]
  return socialHosts.includes(host) && handle && !sitePages.test(handle) ? `https://${host}/${handle}` : ''
}

/** Whose post the address leads to; empty for any other address. */
export function postAuthor(url: URL | null | undefined) {
  return (socialHosts.includes(plainHost(url)) && /^\/(\w{1,15})\/status\//.exec(url!.pathname)?.[1]) || ''
}

/** Whether a link in a text leads to the social network. */
export const isSocialLink = ({ hostname }: URL) =>
  [...socialHosts, shortenerHost].some(host => `.${hostname}`.endsWith(`.${host}`))

function plainHost(url: URL | null | undefined) {
  const trusted = url?.protocol === 'https:' && !url.username && !url.password && !url.port
  return trusted ? url.hostname.replace(/^(www|mobile)\./, '') : ''
}
