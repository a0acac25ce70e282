/*
 * Merges two sources of prompts into one paged list and one set of filters. A search of a single
 * source passes that source's failure on, while a search of both asks the archive first, because
 * its total decides which slice the showcase must fill, and reports one failed source inside the
 * answer. The filter catalogue needs the archive but can do without the showcase.
 */
import { failure } from '#contracts/errors'
import type { ShowcaseCatalog } from '#contracts/library/library-records'
import { untilAborted } from '#contracts/until-aborted'
import type { LibraryMedia, LibraryPage, LibraryQuery } from './library-query.ts'
import { type ArchiveOptions, createPromptArchive } from './prompt-archive.ts'
import { searchShowcase, showcaseCandidates } from './showcase-search.ts'

export type InspirationLibraryOptions = ArchiveOptions & {
  /** The showcase as it is now. With its prompts it is much larger. */
  showcaseRoot?: (promptsNotNeeded: boolean) => Promise<ShowcaseCatalog | null>
}

export type InspirationLibrary = ReturnType<typeof createInspirationLibrary>

/** The archive and the showcase as one library, for the page and for agents. Its items still name their authors. */
export function createInspirationLibrary(options: InspirationLibraryOptions) {
  const archive = createPromptArchive(options)

  async function loadShowcase(promptsNotNeeded: boolean, signal?: AbortSignal) {
    // With no `showcaseRoot` this resolves to undefined, which ends in the same 503 as a null
    // catalogue.
    const catalog = await untilAborted(Promise.resolve(options.showcaseRoot?.(promptsNotNeeded)), signal)
    if (!catalog) throw failure('精选目录暂时不可用', 503)
    return catalog
  }

  async function fromShowcase(query: LibraryQuery, signal?: AbortSignal) {
    // With a limit of 0 and no search words only the total matters, and tag and tool are matched
    // without reading prompts, so the smaller catalogue will do.
    const onlyCounts = query.limit === 0 && !query.query
    return searchShowcase(await loadShowcase(onlyCounts || query.media === 'image', signal), query)
  }

  /** The showcase's items follow the archive's last. One source is enough for an answer. */
  async function fromBoth(query: LibraryQuery, signal?: AbortSignal) {
    const { offset, limit } = query
    // This can't run alongside the showcase's search, whose offset and limit depend on the
    // archive's total.
    const first = await settle(archive.search(query, signal), signal)
    const archived = first.page?.total ?? 0
    // With 7 archived items, offset 5 and limit 5, the archive gives 2 and the showcase is asked
    // for 3 from its offset 0. At offset 10 the archive gives none and the showcase starts at 3.
    const taken = Math.max(0, Math.min(limit, archived - offset))
    const rest = { ...query, offset: Math.max(0, offset - archived), limit: limit - taken }
    const second = await settle(fromShowcase(rest, signal), signal)
    // When both fail, the caller sees the archive's error and the showcase's is dropped.
    if (!first.page && !second.page) throw first.error

    const whole = Boolean(first.page && second.page)
    return {
      source: 'all',
      datasetReady: whole,
      datasetVersion: [first, second].flatMap(({ page }) => page?.datasetVersion ?? []).join('+'),
      archiveDatasetReady: Boolean(first.page),
      showcaseDatasetReady: Boolean(second.page),
      total: archived + (second.page?.total ?? 0),
      offset,
      limit,
      archiveError: first.error ? first.error.message || '档案库暂时不可用' : null,
      showcaseError: second.error ? second.error.message || '精选目录暂时不可用' : null,
      showcaseAvailable: Boolean(second.page),
      partial: !whole,
      items: [...(first.page?.items.slice(0, taken) ?? []), ...(second.page?.items ?? [])],
    }
  }

  return {
    archive,

    async search(query: LibraryQuery, signal?: AbortSignal) {
      if (query.source === 'archive') return archive.search(query, signal)
      if (query.source === 'showcase') return { available: true, ...(await fromShowcase(query, signal)) }
      return fromBoth(query, signal)
    },

    /** What a search can be narrowed by. */
    async catalog(media: LibraryMedia, signal?: AbortSignal) {
      // Not settled, unlike the showcase below: without the archive there is no catalogue at all.
      const { dataset_version, stats, tools, tags } = await archive.catalog(signal)
      const { page: showcase } = await settle(loadShowcase(true, signal), signal)
      const works = showcase ? showcaseCandidates(showcase, media) : []
      const models = [...new Set(works.flatMap(work => work.model || []))]
      // A theme with a single category label uses it for both languages. Works that are only
      // linked don't count.
      const themes = (showcase?.themes ?? []).map(({ id, category: [label_zh, label_en = label_zh] }) => ({
        value: `theme:${id}`,
        label_zh,
        label_en,
        count: works.filter(work => !work.linkOnly && work.theme === id).length,
      }))
      // Compared by exact name, so a model that the archive already lists keeps the archive's
      // entry and count.
      const unlisted = models.filter(model => !tools.some(({ tool }) => tool === model))
      return {
        media,
        mediaTypes: ['image', 'video'],
        dataset_version,
        showcase_version: showcase?.version ?? null,
        partial: !showcase,
        tools: [...tools, ...unlisted.map(tool => ({ tool, count: 0 }))],
        stats,
        tags: [...tags, ...themes],
      }
    },
  }
}

/** A source's failure is part of the answer, unless the caller has stopped. */
async function settle<Page = LibraryPage>(
  answer: Promise<Page>,
  signal?: AbortSignal,
): Promise<{ page?: Page; error?: Error }> {
  try {
    // The `await` has to stay inside the `try`, or a rejection would pass by the `catch`.
    return { page: await answer }
  } catch (error) {
    // An aborted caller gets the abort itself instead of a partial answer.
    signal?.throwIfAborted()
    return { error: error as Error }
  }
}
