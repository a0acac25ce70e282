/*
 * Asks a remote service for collected posts and shapes its replies into library items. Each
 * request goes through one function that bounds its time and size and turns a failed connection
 * into a 503. Posts without a Chinese translation cause a separate set of translations to be
 * loaded, which fills gaps only where it was made from the same prompt text. Searches also insist
 * on a confirmed dataset version, which the raw answers and the catalogue don't check.
 */
import { hash } from 'node:crypto'
import { readResponseBytes } from '#agent-core/web/public-response'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { recordOf, recordsOf, type JsonRecord } from '#contracts/json'
import type { ArchiveTranslations, LibraryItem, Translations } from '#contracts/library/library-records'
import { discardBody } from '#runtime-core/http/response-body'
import type { LibraryPage, LibraryQuery } from './library-query.ts'

export type ArchiveOptions = {
  /** The base address of the archive's service. */
  archiveUrl?: string
  fetchImpl?: (url: URL, init: RequestInit) => Promise<Response>
  /** For posts that bring no translation of their own. */
  archiveTranslations?: () => Promise<ArchiveTranslations>
}

const LONGEST_REQUEST_MS = 15_000
const LARGEST_REPLY = 8 * 1024 * 1024

/** The service that holds the collected posts with their prompts. */
export function createPromptArchive({ archiveUrl, fetchImpl = fetch, archiveTranslations }: ArchiveOptions) {
  // `refusal` makes the error for a reply with a failing status, so a search can name the status
  // while the other calls stay general.
  async function ask(path: string, refusal: (status: number) => Error, own?: AbortSignal) {
    const down = (cause?: unknown) => failure('灵感库服务暂时不可用', 503, { cause })
    if (!archiveUrl) throw down()
    // Whichever comes first ends the request: 15 seconds or the caller's own signal.
    const signal = AbortSignal.any([AbortSignal.timeout(LONGEST_REQUEST_MS), ...(own ? [own] : [])])
    const headers = { accept: 'application/json', 'user-agent': 'QuorvexAgent/1.0' }
    // Joined as text, so a base that ends in `/library/` keeps its path and gives
    // `/library/api/prompts`. Resolving the path against the base would drop `/library`.
    const reply = await fetchImpl(new URL(archiveUrl.replace(/\/$/, '') + path), { headers, signal }).catch(
      cause => {
        // Only the caller's own abort is passed on as it is. A timeout falls through to the 503.
        own?.throwIfAborted()
        throw down(cause)
      },
    )
    if (!reply.ok) {
      await discardBody(reply)
      throw refusal(reply.status)
    }
    return recordOf(JSON.parse(String(await readResponseBytes(reply, LARGEST_REPLY, '灵感库响应过大'))))
  }

  async function overlayFor(posts: JsonRecord[]) {
    // A missing English text alone doesn't cause loading, but once loaded for one post the overlay
    // fills English gaps in the others too.
    const needed = posts.some(post => !textOf(recordOf(post.translations)['zh-Hans']).trim())
    // Gives an empty overlay when nothing is needed or no loader was passed. A loader that fails
    // makes the whole request fail.
    return (needed && (await archiveTranslations?.())) || {}
  }

  const unavailable = () => failure('灵感库暂时不可用', 503)

  return {
    /** The service's own answers, for the page; the posts have their translations. */
    rawCatalog: (query: URLSearchParams, signal?: AbortSignal) =>
      ask(`/api/catalog?${query}`, unavailable, signal),
    async rawPosts(query: URLSearchParams, signal?: AbortSignal) {
      const reply = await ask(`/api/prompts?${query}`, unavailable, signal)
      const posts = recordsOf(reply.items)
      const overlay = await overlayFor(posts)
      return {
        ...reply,
        items: posts.map(post => ({ ...post, translations: translationsOf(post, overlay) })),
      }
    },

    async search(query: LibraryQuery, signal?: AbortSignal): Promise<LibraryPage> {
      const refusal = (status: number) => failure(msg`灵感库查询失败（HTTP ${status}）`, 502)
      const reply = await ask(`/api/prompts?${searchParameters(query)}`, refusal, signal)
      // Comes before the items are read, so no post from an unconfirmed dataset leaves a search.
      assertDatasetReady(reply)
      const posts = recordsOf(reply.items)
      const overlay = await overlayFor(posts)
      // The loader of translations takes no signal, so an abort during its work is noticed here.
      signal?.throwIfAborted()
      return {
        datasetVersion: String(reply.dataset_version),
        datasetReady: true,
        total: Number(reply.total) || 0,
        offset: Number(reply.offset) || 0,
        limit: Number(reply.limit) || 0,
        items: posts.map(post => archiveItem(post, overlay)),
      }
    },

    async catalog(signal?: AbortSignal) {
      const reply = await ask('/api/catalog', unavailable, signal)
      const { dataset_version, stats } = reply
      return { dataset_version, stats, tools: recordsOf(reply.tools), tags: recordsOf(reply.tags) }
    },
  }
}

function searchParameters({ query, tag, tool, media, sort, limit, offset }: LibraryQuery) {
  const values = {
    q: query.slice(0, 200),
    tag: tag.slice(0, 160),
    tool: tool.slice(0, 120),
    media: media === 'all' ? '' : media,
    sort,
    limit: String(limit),
    offset: offset ? String(offset) : '',
  }
  // Empty values are left out, so `all`, an unset sort and offset 0 aren't sent. A limit of 0 is
  // still sent, since the text `0` isn't empty.
  return new URLSearchParams(Object.entries(values).filter(([, value]) => value))
}

function assertDatasetReady({ dataset_version, dataset_ready, dataset_manifest_match }: JsonRecord) {
  if (!dataset_version)
    throw failure('档案检索的版本口径尚未确认；当前请求不能把检索结果交付为档案原文，也不能保存参考图。', 409)
  // Both must be exactly `true`; a missing flag or the text `true` is refused.
  if (dataset_ready !== true || dataset_manifest_match !== true)
    throw failure(
      '档案库与数据清单的版本口径尚未对齐；当前请求不能把检索结果交付为档案原文，也不能保存参考图。',
      409,
    )
}

function translationsOf(post: JsonRecord, overlay: ArchiveTranslations) {
  // A copy, so that filling gaps leaves the service's reply as it was.
  const translations = { ...recordOf(post.translations) } as Translations
  const offered = overlay[textOf(post.tweet_id)]
  // The hash ties a translation to the exact prompt. If the post's text has changed by one
  // character, the overlay's entry is ignored. The post's own text wins wherever it isn't blank.
  if (offered?.sourceSha256 === hash('sha256', textOf(post.prompt_text)))
    for (const language of ['zh-Hans', 'en'] as const)
      if (!textOf(translations[language]).trim() && offered[language].trim())
        translations[language] = offered[language]
  return translations
}

function archiveItem(post: JsonRecord, overlay: ArchiveTranslations): LibraryItem {
  const translations = translationsOf(post, overlay)
  // An empty `local` becomes null, and an index that isn't a number becomes 0.
  const media = (file: JsonRecord) => ({
    id: textOf(file.id),
    index: Number(file.index) || 0,
    url: textOf(file.url),
    local: textOf(file.local) || null,
  })
  // Keeps the first 12 images and 8 videos of a post and drops the rest without notice.
  return {
    source: 'archive',
    id: textOf(post.tweet_id),
    author: textOf(post.author),
    tool: textOf(post.tool),
    prompt: textOf(post.prompt_text),
    translationAvailable: Boolean(translations['zh-Hans']),
    translations,
    sourceUrl: textOf(post.tweet_url),
    createdAt: post.created_at ?? null,
    tags: recordOf(post.tags),
    images: recordsOf(post.images).slice(0, 12).map(media),
    videos: recordsOf(post.videos)
      .slice(0, 8)
      .map(video => ({ ...media(video), poster: textOf(video.poster) || null })),
  }
}

const textOf = (value: unknown) => String(value ?? '')
