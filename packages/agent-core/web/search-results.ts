/*
 * Turns the answer of the search service into a short list of sources. The list is looked for in
 * the structured content and then in the text parts, and each entry is checked field by field, as
 * its shape is not taken for granted. Entries without a usable address are dropped, and other
 * missing fields get a substitute.
 */
import type { CallToolResult } from '@earendil-works/pi-mcp'
import { failure } from '#contracts/errors'
import { isRecord, parseJson } from '#contracts/json'
import { webAddress } from '#contracts/web-address'
import { isWithinScopes, type SiteScope } from './search-query.ts'

export type SearchResult = { title: string; url: string; snippet: string; publishedDate?: string }

export const SNIPPET_CHARACTERS = 1200

/** The sources in the service's answer that lie within the scopes: the service isn't trusted to keep to them. */
export function readSearchResults(answer: CallToolResult, scopes: SiteScope[], limit: number) {
  const found = listedResults(answer)
  const kept = new Map<string, SearchResult>()
  for (const { url: address, title, text, publishedDate } of found.filter(isRecord)) {
    const url = typeof address === 'string' && address.length <= 4096 ? webAddress(address) : null
    // Compares parsed addresses, so two spellings of one address count once and the first stays.
    if (!url || !isWithinScopes(url, scopes) || kept.has(url.href)) continue
    kept.set(url.href, {
      title: typeof title === 'string' && title.trim() ? title.slice(0, 400) : url.hostname,
      url: url.href,
      snippet: typeof text === 'string' ? text.slice(0, SNIPPET_CHARACTERS) : '',
      ...(typeof publishedDate === 'string' && { publishedDate: publishedDate.slice(0, 40) }),
    })
    // Counts only what was kept, so dropped entries do not use up the limit.
    if (kept.size === limit) break
  }
  // an empty list would be taken for proof that there is nothing
  if (found.length && !kept.size)
    throw failure('搜索未返回符合网址范围的有效来源，不能据此判断没有相关资料', 502)
  return [...kept.values()]
}

function listedResults({ isError, content, structuredContent }: CallToolResult): unknown[] {
  const texts = content.flatMap(part => (part.type === 'text' ? [part.text] : []))
  // A tool error has no HTTP status here, so a rate limit is recognised by its wording.
  if (isError)
    throw /\b429\b|rate.?limit/is.test(texts.join('\n'))
      ? rateLimited()
      : failure('搜索服务暂时无法完成请求，请稍后重试', 502)

  for (const body of [structuredContent, ...texts.map(parseJson)])
    if (isRecord(body) && Array.isArray(body.results)) return body.results
  throw failure('搜索服务返回了无法识别的结果，请稍后重试', 502)
}

export const rateLimited = () => failure('搜索服务额度或频率已达上限，请稍后重试', 429)
