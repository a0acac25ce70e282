import { defaultRangeExtractor, useVirtualizer, type Range } from '@tanstack/vue-virtual'
import { useEventListener, useResizeObserver } from '@vueuse/core'
import { computed, nextTick, ref, watch, type Ref } from 'vue'
import type { TranscriptGroup } from './transcript-groups.ts'

export type TranscriptScrollOptions = {
  list: Readonly<Ref<HTMLElement | null>>
  /** All that scrolls. */
  content: Readonly<Ref<HTMLElement | null>>
  groups: Readonly<Ref<TranscriptGroup[]>>
  /** Stays in the page wherever the list stands. */
  keeps: (group: TranscriptGroup) => unknown
  paddingStart: () => number
}

/** How close to the end counts as at it. */
const NEAR = 48
/** Until rows that have just come are drawn and measured. */
const SETTLING_FRAMES = 12

/** Draws the rows near the view, and stays at the end of what grows until the user goes back. */
export function useTranscriptScroll({ list, content, groups, keeps, paddingStart }: TranscriptScrollOptions) {
  const followingEnd = ref(true)
  const atEnd = ref(true)
  /** The row that is kept in its place. */
  const held = ref(-1)

  // These stay the same lists while a reply grows, and then nothing is laid out anew.
  const keys = steady(() => groups.value.map(({ id }) => id))
  const kept = steady(() =>
    groups.value.flatMap((group, index) => (keeps(group) || index === held.value ? index : [])),
  )

  const virtualizer = useVirtualizer(
    computed(() => {
      const [rows, always] = [keys.value, kept.value]
      return {
        count: rows.length,
        getScrollElement: () => list.value,
        getItemKey: (index: number) => rows[index]!,
        estimateSize: (index: number) => (rows[index]!.startsWith('reply:') ? 160 : 72),
        rangeExtractor: (range: Range) =>
          [...new Set([...defaultRangeExtractor(range), ...always])].sort((a, b) => a - b),
        overscan: 3,
        paddingStart: paddingStart(),
        anchorTo: 'end' as const,
        scrollEndThreshold: followingEnd.value ? NEAR : -1,
        useAnimationFrameWithResizeObserver: true,
      }
    }),
  )
  const rows = computed(() =>
    virtualizer.value.getVirtualItems().flatMap(({ index, start }) => {
      const group = groups.value[index]
      return group ? { group, index, start } : []
    }),
  )

  let offset = 0
  function look() {
    const { scrollTop, scrollHeight, clientHeight } = list.value!
    atEnd.value = scrollHeight - clientHeight - scrollTop <= NEAR
    // the first pixels of a way up are still near the end
    if (atEnd.value && scrollTop > offset) followingEnd.value = true
    offset = scrollTop
  }

  function keepEnd() {
    if (!list.value) return
    if (followingEnd.value) list.value.scrollTop = list.value.scrollHeight
    look()
  }
  useResizeObserver([list, content], keepEnd)
  useEventListener(list, 'scroll', look, { passive: true })

  const letGo = () => list.value!.scrollTop > 0 && (followingEnd.value = false)
  let touchedAt = 0
  const passive = { passive: true }
  useEventListener(list, 'wheel', ({ deltaY }) => deltaY < 0 && letGo(), passive)
  useEventListener(list, 'keydown', ({ key, target }) => {
    if (['ArrowUp', 'PageUp', 'Home'].includes(key) && !(target as Element).matches('input, textarea'))
      letGo()
  })
  useEventListener(list, 'mousedown', ({ target }) => target === list.value && letGo()) // only its scroll bar is itself
  useEventListener(list, 'touchstart', ({ touches }) => (touchedAt = touches[0]!.clientY), passive)
  useEventListener(
    list,
    'touchmove',
    ({ touches }) => touches[0]!.clientY > touchedAt + 2 && letGo(),
    passive,
  )

  // A page of history may begin a reply that is on the screen already: that row gets another key and grows upwards,
  // which the list can't know. So its lower edge is put back where it was.
  watch(keys, async (now, before) => {
    const edge =
      followingEnd.value || now[0] === before[0]
        ? undefined
        : content.value?.querySelector('[data-index="0"]')
    if (!edge || now.length < before.length) return
    const bottom = edge.getBoundingClientRect().bottom
    const index = before[1] ? now.indexOf(before[1]) - 1 : now.length - 1
    if (index < 0) return
    held.value = index
    for (let pass = 0; pass < SETTLING_FRAMES; pass++) {
      await (pass ? new Promise(requestAnimationFrame) : nextTick())
      const row = content.value?.querySelector(`[data-index="${index}"]`)
      if (row) list.value!.scrollTop += row.getBoundingClientRect().bottom - bottom
    }
    held.value = -1
  })

  return {
    rows,
    atEnd,
    height: computed(() => virtualizer.value.getTotalSize()),
    measure: (row: unknown) => virtualizer.value.measureElement(row as Element | null),
    letGo: () => (followingEnd.value = false),
    goToEnd() {
      followingEnd.value = true
      keepEnd()
    },
  }
}

/** A computed list that changes only when one of its entries does. */
const steady = <Entry>(make: () => Entry[]) =>
  computed<Entry[]>(before => {
    const now = make()
    return before?.length === now.length && now.every((entry, at) => entry === before[at]) ? before : now
  })
