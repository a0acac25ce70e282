/*
 * Fetches a public page and returns one piece of its text, with what is needed to ask for the
 * next. The request is checked before anything is fetched; then the body is decoded, and HTML goes
 * on to a worker that extracts the article. Since every piece comes from a new fetch, a hash over
 * the whole text shows whether two pieces belong to the same version.
 */
import { hash } from 'node:crypto'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { bareType } from '#contracts/media/media-formats'
import { discardBody } from '#runtime-core/http/response-body'
import { runWorker } from '#runtime-core/run-worker'
import type { WebPage } from './extract-web-page.ts'
import { type PublicFetchSettings, readResponseBytes, withPublicResponse } from './public-response.ts'

/** Which piece of a page is wanted, as a model asked for it. `contentHash` ties the pieces of one reading together. */
export type PageReading = { offset?: unknown; limit?: unknown; contentHash?: unknown }

export const MAX_PAGE_CHARACTERS = 20_000
const MAX_BYTES = 2_000_000
/**
 * Tested against the bare type, without parameters; application/ld+json passes by its suffix.
 */
const TEXT_TYPES = /^(text\/.+|application\/(json|xml|[\w.-]+\+(json|xml)|(x-)?javascript))$/
const HTML_TYPES = ['text/html', 'application/xhtml+xml']

/** One piece of a public page's text. Nothing is kept: each piece fetches the page again. */
export async function fetchPublicText(
  settings: PublicFetchSettings,
  address: unknown,
  signal?: AbortSignal,
  reading: PageReading = {},
) {
  const { offset, limit, expectedHash } = checkReading(reading)
  const headers = { accept: 'text/html,application/json,text/plain,*/*' }
  return withPublicResponse(settings, address, { signal, headers }, async ({ response, url, signal }) => {
    const contentType = response.headers.get('content-type') ?? ''
    const { text: whole, ...page } = await readPage(response, contentType, url, signal)
    // Taken over the whole text, not the piece, so that all pieces of one version carry the same
    // hash.
    const contentHash = hash('sha256', whole)
    if (expectedHash && expectedHash !== contentHash)
      throw failure('网页内容已变化，请从开头重新读取；不能将本次结果拼接到旧内容', 409)

    // At offset 40,000 with a limit of 20,000, a text of 50,000 characters has no next piece. An
    // offset past the end gives empty text.
    const truncated = offset + limit < whole.length
    return {
      ...page,
      url,
      status: response.status,
      contentType,
      text: whole.slice(offset, offset + limit),
      offset,
      nextOffset: truncated ? offset + limit : null,
      contentHash,
      truncated,
      totalCharacters: whole.length,
    }
  })
}

function checkReading({ offset = 0, limit = MAX_PAGE_CHARACTERS, contentHash = '' }: PageReading) {
  if (!isWhole(offset) || offset < 0 || !isWhole(limit) || limit < 1 || limit > MAX_PAGE_CHARACTERS)
    throw failure('网页读取位置或长度无效')
  if (typeof contentHash !== 'string' || !/^([\da-f]{64})?$/.test(contentHash))
    throw failure('网页内容版本无效')
  // Only the first piece can do without a hash; one that is given is compared even at offset 0.
  if (offset && !contentHash) throw failure('请先读取网页首页，再携带返回的 contentHash 和 nextOffset 续读')
  return { offset, limit, expectedHash: contentHash }
}

const isWhole = (value: unknown): value is number => Number.isSafeInteger(value)

async function readPage(
  response: Response,
  contentType: string,
  url: string,
  signal: AbortSignal,
): Promise<Partial<WebPage> & { text: string }> {
  const essence = bareType(contentType)
  // Checked on status and headers alone, so that a refused body is never read into memory.
  if (!response.ok || !TEXT_TYPES.test(essence)) {
    await discardBody(response)
    throw response.ok
      ? failure('网页工具只读取文本、HTML、JSON 或 XML；媒体请使用工作区工具', 415)
      : failure(msg`网页读取失败（HTTP ${response.status}），可尝试用浏览器打开`, 502)
  }
  const { decodeWebText } = await import('./decode-web-text.ts')
  const text = decodeWebText(await readResponseBytes(response, MAX_BYTES), contentType)
  // JSON, plain text and other XML are returned as decoded, without a title or format.
  if (!HTML_TYPES.includes(essence)) return { text }
  // a large page takes over a second in one piece
  return runWorker<WebPage>(
    import.meta.resolve('#agent-core/web/page-worker'),
    { html: text, url },
    { signal, unanswered: () => failure('网页正文解析失败') },
  )
}
