/*
 * Pages through a project's generations and keeps the shown page fresh. A change of filter or
 * session makes a new question, shows the stored page for it at once if there is one, and loads it
 * when the user is signed in. Timers, focus and visibility then ask again, and the running jobs
 * found in the page drive the poll, the clock and the progress views. Filter and stored pages
 * belong to the module, so all callers share them until the workspace scope resets.
 */
import { useEventListener, useIntervalFn } from '@vueuse/core'
import { computed, reactive, ref, watch } from 'vue'
import { historyApi, type HistoryQuery } from '#contracts/api/history'
import { msg } from '#contracts/i18n/message'
import { createProgressTracker, type ProgressTracker } from '#renderer/models'
import { ask } from '#renderer/requests'
import { onWorkspaceScopeReset } from '#renderer/scope'
import { thisMonth } from '#renderer/studio/credits/use-ledger'
import { useReading } from '#renderer/studio/page/use-reading'
import type { Session } from '#renderer/studio/session/use-session'
import {
  generationKey,
  isRunning,
  progressOf,
  type Generation,
  type GenerationProgress,
} from './generation.ts'

export type HistoryKind = 'all' | 'image' | 'video'

type Page = { items: Generation[]; page: number; total: number; limit: number; runs?: number }

const PER_PAGE = 20
const MOST_PAGES = 12

/** Pages that were seen before show at once when the user comes back to them. */
const seen = new Map<string, Page>()
/** The user finds the history as it was left. */
const filter = reactive({ kind: 'all' as HistoryKind, model: '', page: 1 })
// The key of a stored page doesn't contain the project, so pages kept across a change of scope
// would show another project's work. Kind and model stay; only the page number goes back to 1.
onWorkspaceScopeReset(() => {
  seen.clear()
  filter.page = 1
})

/** One page of the project's generations. While one of them runs, one poll follows them all. */
export function useHistory(session: Session) {
  const now = ref(Date.now())
  const trackers = new Map<string, ProgressTracker>()

  const query = computed<HistoryQuery>(() => {
    const { from, to } = thisMonth()
    const { kind, model, page } = filter
    return {
      ...{ limit: PER_PAGE, page, view: 'list', summaryFrom: from, summaryTo: to },
      ...(model && { model }),
      ...(kind !== 'all' && { kind }),
    }
  })
  const question = computed(() => JSON.stringify(query.value))

  const reading = useReading(async signal => {
    // Taken before the wait: the filter may change meanwhile, and the answer must be stored under
    // the question it belongs to.
    const asked = question.value
    const failed = () => msg`历史记录读取失败`
    const { items, page, total, limit, summary } = await ask(historyApi.list, query.value, { signal, failed })
    const found: Page = { items, page, total, limit, runs: summary?.runs }
    // A Map keeps the order of insertion, so removing the key first moves it to the end. The first
    // key is then the one loaded longest ago, and a 13th page drops it.
    seen.delete(asked)
    seen.set(asked, found)
    if (seen.size > MOST_PAGES) seen.delete(seen.keys().next().value!)
    return found
  })

  watch(
    [question, () => session.project, () => session.user?.points, () => session.signedIn],
    ([asked, project], [askedBefore, projectBefore]) => {
      if (project !== projectBefore) trackers.clear()
      // Where only the points or the sign-in changed, the shown page stays until the new one is
      // read.
      if (asked !== askedBefore || project !== projectBefore) reading.value = seen.get(asked)
      if (session.signedIn) void reading.load()
    },
    { immediate: true },
  )

  const jobs = computed(() => reading.value?.items ?? [])
  const running = computed(() => jobs.value.filter(isRunning))
  const reload = () => session.signedIn && !document.hidden && void reading.load()
  useIntervalFn(() => {
    // A failed reading is tried again here too, even with nothing running.
    if ((running.value.length || reading.error) && !reading.busy) reload()
  }, 2000)
  useIntervalFn(() => running.value.length && (now.value = Date.now()), 1000)
  useEventListener(window, 'focus', reload)
  useEventListener(document, 'visibilitychange', reload)

  // what has ended has been paid for
  watch(
    () => running.value.length,
    (count, before) => count < before && session.refresh(true).catch(() => undefined),
  )

  const progress = computed(() => {
    const views = new Map<string, GenerationProgress>()
    for (const job of running.value) {
      const key = generationKey(job)
      // The tracker outlives this computation, which runs anew with each tick of the clock.
      if (!trackers.has(key)) trackers.set(key, createProgressTracker())
      views.set(key, progressOf(job, trackers.get(key)!, now.value))
    }
    return views
  })

  return {
    filter,
    reading,
    now,
    jobs,
    running,
    progress,
    pages: computed(() => {
      // 41 results at 20 a page make 3 pages; none at all still make 1.
      const { total = 0, limit = PER_PAGE } = reading.value ?? {}
      return Math.max(1, Math.ceil(total / limit))
    }),
  }
}
