/*
 * Turns a growing list of works into cards that appear as their covers arrive. New works join
 * `waiting`, and those without a known cover also `unprobed`, which up to ten loops empty. Both
 * lists hold the same objects, so a cover found by a probe is there for `reveal`, which moves the
 * due entries to `cards`. The end of the scope aborts the probes.
 */
import { useIntervalFn } from '@vueuse/core'
import { computed, onScopeDispose, shallowRef, watch } from 'vue'
import type { FeedItem } from '#renderer/library/feed/feed-records'
import { libraryCardMedia } from '#renderer/library/library-media'
import { knownCover, probeCover, type Cover } from './cover-probes.ts'
import { dueCards } from './masonry.ts'

export type RevealedCard = Cover & { id: string; eager: boolean }
type Waiting = { work: FeedItem; cover?: Cover; readyAt?: number }

const MOST_PROBES = 10
const EAGER_CARDS = 12

/** The cards of a growing list of works, each once its cover is there. A work without one is left out. */
export function useRevealedCards(works: () => readonly FeedItem[]) {
  const cards = shallowRef<RevealedCard[]>([])
  const waiting = shallowRef<Waiting[]>([])
  const pending = computed(() => waiting.value.length > 0)
  const seen = new Set<string>()
  const unprobed: Waiting[] = []
  const startedAt = performance.now()
  const ending = new AbortController()
  onScopeDispose(() => ending.abort())
  let probes = 0

  function reveal() {
    const due = dueCards(waiting.value, performance.now(), cards.value.length ? undefined : startedAt)
    if (!due.length) return
    const first = cards.value.length
    cards.value = [
      ...cards.value,
      ...due.map(({ work, cover }, index) => ({
        ...cover!,
        id: work.tweet_id,
        eager: first + index < EAGER_CARDS,
      })),
    ]
    waiting.value = waiting.value.filter(entry => !due.includes(entry))
  }
  const ticks = useIntervalFn(reveal, 100, { immediate: false })
  // Time alone can make a card due, so it ticks while any wait. This must stand before the first
  // `take`, whose change it would miss otherwise.
  watch(pending, on => (on ? ticks.resume() : ticks.pause()), { flush: 'sync' })

  async function probeInTurn() {
    probes++
    for (let entry; (entry = unprobed.shift());) {
      const cover = await probeCover(entry.work, ending.signal)
      if (ending.signal.aborted) return
      // A change inside an entry triggers nothing in a `shallowRef`, hence the call of `reveal`
      // below.
      if (cover) Object.assign(entry, { cover, readyAt: performance.now() })
      else waiting.value = waiting.value.filter(other => other !== entry)
      reveal()
    }
    probes--
  }

  function take(all: readonly FeedItem[]) {
    const added: Waiting[] = []
    for (const work of all) {
      // Works passed over here aren't marked as seen, so one that gets a picture later can still
      // come in.
      if (seen.has(work.tweet_id) || work.linkOnly || !libraryCardMedia(work).full.length) continue
      seen.add(work.tweet_id)
      const cover = knownCover(work)
      added.push({ work, cover, readyAt: cover && performance.now() })
    }
    waiting.value = [...waiting.value, ...added]
    unprobed.push(...added.filter(({ cover }) => !cover))
    // Each call counts itself and takes its first entry before it awaits, so this loop ends.
    while (probes < MOST_PROBES && unprobed.length) void probeInTurn()
    reveal()
  }
  watch(works, take, { immediate: true })

  return { cards, pending }
}
