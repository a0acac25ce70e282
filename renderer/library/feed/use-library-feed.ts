/*
 * Holds the state of a library page: filters, the works loaded so far, the tool and tag catalog,
 * and errors. A change of filters, source or `tries` starts a new search that replaces the works,
 * and `loadMore` appends to them. Each search has its own abort signal, checked after every wait
 * so that a late reply can't overwrite a newer search. With a valid session id in the address, the
 * works come from that session's file instead, and paging is off.
 */
import { computed, reactive, ref, shallowRef, watch } from 'vue'
import { libraryApi, type FeedPage, type LibraryCatalog } from '#contracts/api/library'
import { failure } from '#contracts/errors'
import { sameJson } from '#contracts/json'
import { libraryDisplayItem } from '#contracts/library/library-display-item'
import { userErrorText } from '#renderer/i18n'
import { untilNextRun } from '#renderer/kit'
import { useContentLanguage } from '#renderer/library/library-page'
import { askLibrary } from './ask-library.ts'
import type { FeedItem, FeedMedia, FeedSource } from './feed-records.ts'
import type { GallerySession } from './gallery-session.ts'
import { gallerySessionId } from './gallery-session-id.ts'
import { offeredTools } from './offered-tools.ts'

export type LibraryFeed = ReturnType<typeof useLibraryFeed>

type Loaded = FeedPage & { session?: GallerySession; missing?: string[] }

const PAGE_SIZE = 24
const NO_FILTERS = { q: '', tool: '', tag: '', sort: 'newest' }

/** The works of one medium, page by page; or those of the gallery session that the page's address names. */
export function useLibraryFeed(media: FeedMedia, source: () => FeedSource) {
  // Read once at setup; a later change of the address has no effect on this feed.
  const address = new URLSearchParams(location.search)
  // An invalid id becomes '', which leads to the ordinary feed.
  const sessionId = gallerySessionId(address.get('session'))
  const focus = address.get('focus')?.trim()
  const language = useContentLanguage()

  /** As it is typed; `filters.q` is what was submitted. */
  const query = ref('')
  const filters = reactive({ ...NO_FILTERS })
  // Both watchers below depend on this, so one retry reloads the works and the catalog.
  const tries = ref(0)
  const loaded = shallowRef<Loaded>()
  const error = ref('')
  const catalog = shallowRef<LibraryCatalog>({ tools: [], tags: [] })
  /** Ends with the search that it belongs to. */
  let search = { signal: AbortSignal.abort(), loadsMore: false }

  function fetchPage(offset: number, signal: AbortSignal) {
    const { sort, q, tool, tag } = filters
    // Empty filters become undefined, which marks them as not set.
    const chosen = { q: q || undefined, tool: tool || undefined, tag: tag || undefined }
    const only = source() === 'all' ? undefined : source()
    const fresh = offset === 0 || undefined
    const asked = { limit: PAGE_SIZE, offset, sort, ...chosen, media, source: only, fresh }
    return askLibrary(libraryApi.items, asked, signal)
  }
  // The reply names the source it was made for; one for another source must not be shown as the
  // chosen one.
  const isOtherSource = (page: FeedPage) => source() !== 'all' && page.source !== source()

  async function firstPage(signal: AbortSignal) {
    const page = await fetchPage(0, signal)
    if (page.media !== media) throw failure('媒体分类服务尚未更新，请稍后重试。', 502)
    if (isOtherSource(page)) throw failure('加载失败，请重试', 502)
    return page
  }

  // `filters` is reactive and therefore watched deeply. Several fields changed in one go, as by
  // `resetFilters`, cause one run.
  watch(
    [filters, source, tries],
    async () => {
      const signal = untilNextRun()
      search = { signal, loadsMore: false }
      // Having neither works nor an error is what `loading` means, so both are cleared before the
      // request.
      loaded.value = undefined
      error.value = ''
      try {
        const first = await (sessionId ? loadSession(sessionId, signal) : firstPage(signal))
        if (!signal.aborted) loaded.value = first
      } catch (cause) {
        if (!signal.aborted) error.value = userErrorText(cause)
      }
    },
    { immediate: true },
  )

  watch(
    tries,
    async () => {
      const signal = untilNextRun()
      // On failure the earlier tools and tags stay, and `partial` makes the feed report itself as
      // incomplete.
      const read = await askLibrary(libraryApi.catalog, { media }, signal).catch(() => ({
        ...catalog.value,
        partial: true,
      }))
      if (!signal.aborted) catalog.value = read
    },
    { immediate: true },
  )

  const gallerySession = computed(() => loaded.value?.session)
  // With a total of 50 and pages of 24 this holds at 24 and 48 works and ends at 50.
  const hasMore = computed(() => {
    const { session, partial, items = [], total = 0 } = loaded.value ?? {}
    return !session && !partial && items.length < total
  })

  async function loadMore() {
    // The search is captured before the wait. Its `loadsMore` flag blocks a second request for the
    // same offset, and a newer search has a flag of its own.
    const [own, before] = [search, loaded.value]
    if (!before || !hasMore.value || own.loadsMore) return
    own.loadsMore = true
    const page = await fetchPage(before.items.length, own.signal).catch(() => undefined)
    if (own.signal.aborted) return
    own.loadsMore = false
    // The works so far stay, and the new page is discarded. `partial` also turns `hasMore` off, so
    // scrolling doesn't repeat the request; `retry` starts again from the first page.
    if (!page || page.partial || isOtherSource(page)) loaded.value = { ...before, partial: true }
    else {
      const items = [...before.items, ...page.items]
      // an empty page is the end, whatever it counts
      loaded.value = { ...before, items, total: page.items.length ? page.total : items.length }
    }
  }

  const items = computed(() =>
    (loaded.value?.items ?? []).map((item): FeedItem => ({
      ...item,
      localized_prompt: item.translations?.[language.value.code] || item.prompt_text,
    })),
  )

  return reactive({
    items,
    loading: computed(() => !loaded.value && !error.value),
    error,
    incomplete: computed(() => Boolean(loaded.value?.partial || catalog.value.partial)),
    retry: () => void tries.value++,
    query,
    filters,
    // Writing `filters.q` starts the search. Submitting the same text again changes nothing and so
    // loads nothing.
    submitQuery: () => void (filters.q = query.value = query.value.trim()),
    tools: computed(() => offeredTools(catalog.value.tools, media)),
    tags: computed(() =>
      catalog.value.tags.map(tag => ({ value: tag.value, label: tag[language.value.label] })),
    ),
    gallerySession,
    missingSessionReferences: computed(() => loaded.value?.missing ?? []),
    focusId: computed(
      () => (gallerySession.value && items.value.some(item => item.tweet_id === focus) && focus) || '',
    ),
    filteredCount: computed(() => loaded.value?.total ?? 0),
    hasMore,
    loadMore,
    // The fields are overwritten in place because the watcher and the callers hold this very
    // object.
    resetFilters() {
      query.value = ''
      Object.assign(filters, NO_FILTERS)
    },
    hasActiveFilters: computed(() => !gallerySession.value && !sameJson(filters, NO_FILTERS)),
  })
}

/**
 * Reads the session file, then asks the library for its works by id. A failure in any step rejects
 * and ends up as the feed's error.
 */
async function loadSession(id: string, signal: AbortSignal): Promise<Loaded> {
  const reply = await fetch(`/_kvt/sessions/${id}.json`, { cache: 'no-store', signal })
  if (!reply.ok) throw new Error(`Gallery session request failed with status ${reply.status}`)
  // Loaded on demand, so the ordinary feed doesn't pull in the schema code; the import at the top
  // is for types alone.
  const { mergeSession, readGallerySession } = await import('./gallery-session.ts')
  const session = readGallerySession(await reply.json(), id)
  const ids = session.references.map(({ tweet_id }) => tweet_id)
  // The limit equals the number of ids, so one reply has room for them all.
  const page = await askLibrary(libraryApi.posts, { limit: ids.length, ids: ids.join() }, signal)
  const shown = page.items.map(item => libraryDisplayItem(item) as FeedItem)
  const { items, missing } = mergeSession(session, shown)
  // The total counts the works found, not those named: five references with one missing give 4.
  return { items, total: items.length, partial: page.partial, session, missing }
}
