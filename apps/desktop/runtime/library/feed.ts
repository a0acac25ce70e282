/*
 * A gallery query is read from the address, searched in the library, and each hit reshaped for the
 * page. Showcase films get one more lookup for their playback, all of them at once, and a failed
 * lookup costs only that film its stream. A failed search fails the whole page.
 */
import { readLibraryQuery } from '#agent-core/library/library-query'
import { failure } from '#contracts/errors'
import { libraryDisplayItem } from '#contracts/library/library-display-item'
import type { LibraryItem } from '#contracts/library/library-records'
import type { Library } from '#runtime/open-library'

const LARGEST_PAGE = 48

/** One page of the gallery, ready to be shown. */
export async function readFeed({ library, showcase }: Library, asked: URLSearchParams, signal?: AbortSignal) {
  const query = readLibraryQuery(Object.fromEntries(asked), LARGEST_PAGE)
  // the search itself tells when there is no showcase
  if (asked.get('fresh') === '1' && query.source !== 'archive') await showcase.catalog(true).catch(() => null)
  const page = await library.search(query, signal).catch(cause => {
    // A cancelled search keeps its own abort error and isn't reported as 503.
    signal?.throwIfAborted()
    throw failure('灵感库暂时不可用', 503, { cause })
  })

  async function feedItem(item: LibraryItem) {
    const { id, prompt, ...shown } = libraryDisplayItem(item)
    const isFilm = item.source === 'showcase' && item.videos.length > 0
    // without its stream a film still plays, from its file
    const playback = isFilm ? await playbackOf(item).catch(() => item.playback) : undefined
    return { ...shown, tweet_id: id, prompt_text: prompt, playback }
  }

  async function playbackOf({ id }: LibraryItem) {
    const { version } = await showcase.catalog()
    // The detail is asked for by the catalog's version and the bare id: 'showcase:abc' becomes
    // 'abc'.
    return (await showcase.detail(version, id.slice('showcase:'.length))).playback
  }

  return {
    items: await Promise.all(page.items.map(feedItem)),
    total: page.total,
    partial: 'partial' in page && page.partial,
    media: query.media,
    source: query.source,
  }
}
