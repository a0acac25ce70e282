import { failure } from '#contracts/errors'
import { webAddress } from '#contracts/web-address'

/** A part of the web that a search keeps to, or keeps out of. */
export type SiteScope = {
  /** The host with its port, and the path. */
  address: string
  hostname: string
  path: string
  subdomainsOnly: boolean
  excluded: boolean
}

type Token = { text: string; start: number; end: number; unclosed: boolean }

/** Parts a query into its words and its `site:` and `-site:` scopes. */
export function parseSearchQuery(query: string): { keywords: string; scopes: SiteScope[] } {
  const sites = tokensOf(query).filter(({ text }) => /^-?site:/i.test(text))
  const scopes = sites.map(scopeOf)
  const keywords = sites
    .reduceRight((rest, { start, end }) => rest.slice(0, start) + rest.slice(end), query)
    .trim()
  if (!keywords) throw failure('请在站点范围之外填写搜索关键词')
  return { keywords, scopes }
}

export function isWithinScopes(url: URL, scopes: SiteScope[]) {
  const matches = ({ hostname, path, subdomainsOnly }: SiteScope) =>
    (url.hostname.endsWith(`.${hostname}`) || (url.hostname === hostname && !subdomainsOnly)) &&
    url.pathname.startsWith(path)
  const included = scopes.filter(scope => !scope.excluded)
  return (
    (!included.length || included.some(matches)) && !scopes.some(scope => scope.excluded && matches(scope))
  )
}

/** Splits at white space outside quotes. An apostrophe within a word opens none. */
function tokensOf(query: string) {
  const tokens: Token[] = []
  for (let at = 0; at < query.length; at++) {
    const start = at
    let quote = ''
    for (; at < query.length && (quote || !/\s/.test(query[at]!)); at++) {
      const letter = query[at]!
      if (quote && letter === '\\') at++
      else if (quote) quote = letter === quote ? '' : quote
      else if (letter === '"' || (letter === "'" && (at === start || query[at - 1] === ':'))) quote = letter
    }
    if (at > start) tokens.push({ text: query.slice(start, at), start, end: at, unclosed: !!quote })
  }
  return tokens
}

function scopeOf({ text, unclosed }: Token): SiteScope {
  const value = unquoted(text.slice(text.indexOf(':') + 1))
  const url = unclosed ? null : webAddress(/^[a-z][a-z\d+.-]*:\/\//i.test(value) ? value : `https://${value}`)
  const hostname = url?.hostname.replace(/^\*\./, '')
  if (!url || url.search || url.hash || !hostname || hostname.includes('*'))
    throw failure('site: 后请填写有效域名或网页路径')
  return {
    address: url.host + url.pathname,
    hostname,
    path: url.pathname,
    subdomainsOnly: hostname !== url.hostname,
    excluded: text.startsWith('-'),
  }
}

/** Empty for a value that goes on after its closing quote. */
const unquoted = (value: string) => (/^["']/.test(value) ? (/^(.)(.*)\1$/s.exec(value)?.[2] ?? '') : value)
