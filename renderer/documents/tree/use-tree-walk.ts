import { defaultRangeExtractor, useVirtualizer } from '@tanstack/vue-virtual'
import { refAutoReset } from '@vueuse/core'
import { computed, nextTick, ref, watch, type Ref, type ShallowRef } from 'vue'
import { stopsOf, type FileTreeRow } from './tree-rows.ts'

const heightOf = ({ kind }: FileTreeRow) => (kind === 'grid' ? 92 : 30)
const FLASH_MS = 1200

/** Draws only the rows in sight, and the one that has the focus; and moves the focus among all. */
export function useTreeWalk(
  rows: Readonly<Ref<FileTreeRow[]>>,
  list: Readonly<ShallowRef<HTMLElement | null>>,
  listing: Readonly<Ref<unknown>>,
) {
  const focused = ref('')
  const flashing = refAutoReset('', FLASH_MS)
  const rowOfStop = computed(
    () => new Map(rows.value.flatMap((row, at) => stopsOf(row).map(key => [key, at]))),
  )
  /** The one in the tab order. */
  const current = computed(() => (rowOfStop.value.has(focused.value) ? focused.value : rows.value[0]?.key))

  const virtualizer = useVirtualizer(
    computed(() => {
      const all = rows.value
      const kept = rowOfStop.value.get(current.value ?? '') ?? 0
      return {
        count: all.length,
        overscan: 8,
        getScrollElement: () => list.value,
        getItemKey: (at: number) => all[at]!.key,
        estimateSize: (at: number) => heightOf(all[at]!),
        rangeExtractor: (range: Parameters<typeof defaultRangeExtractor>[0]) =>
          [...new Set([...defaultRangeExtractor(range), kept])].sort((one, other) => one - other),
      }
    }),
  )
  const drawn = computed(() =>
    virtualizer.value.getVirtualItems().flatMap(({ index, start, size }) => {
      const row = rows.value[index]
      return row ? { row, style: { top: `${start}px`, height: `${size}px`, '--depth': row.depth } } : []
    }),
  )

  // whoever has scrolled down stays there when files come or go above
  watch([listing, rows], async ([read, now], [readBefore, before]) => {
    const { scrollTop = 0 } = list.value ?? {}
    if (read === readBefore || !scrollTop) return
    const tops = topsOf(now)
    const kept = topsOf(before)
      .entries()
      .find(([key, top]) => top >= scrollTop && tops.has(key))
    await nextTick()
    if (kept) list.value?.scrollBy(0, tops.get(kept[0])! - kept[1])
  })

  // whoever stands on an entry that gets another name goes with it; on one that goes, they stand on the next
  watch(rowOfStop, (now, before) => {
    const at = [...before.keys()].indexOf(focused.value)
    if (at < 0 || now.has(focused.value)) return
    const [stops, come] = [[...now.keys()], [...now.keys()].filter(key => !before.has(key))]
    const isRenamed = come.length === 1 && now.size === before.size
    const next = isRenamed ? come[0] : stops[Math.min(at, stops.length - 1)]
    if (list.value?.contains(document.activeElement)) void focus(next)
    else focused.value = next ?? ''
  })

  async function focus(key: string | undefined, block: ScrollLogicalPosition = 'nearest') {
    if (key === undefined || !rowOfStop.value.has(key)) return
    focused.value = key
    await nextTick()
    const element = list.value?.querySelector<HTMLElement>('[role="treeitem"][tabindex="0"]')
    element?.scrollIntoView({ block })
    element?.focus({ preventScroll: true })
  }

  return {
    focused,
    current,
    flashing,
    drawn,
    height: computed(() => virtualizer.value.getTotalSize()),
    /** Stops at the ends. */
    move(by: number) {
      const stops = [...rowOfStop.value.keys()]
      void focus(stops[Math.max(0, Math.min(stops.length - 1, stops.indexOf(current.value!) + by))])
    },
    flash: (key: string) => focus((flashing.value = key), 'center'),
    /** After a question, whose dialog has taken the focus along. */
    async comeBack() {
      await nextTick() // until the rows are as they are now
      if (document.activeElement === document.body) await focus(current.value)
    },
  }
}

function topsOf(rows: readonly FileTreeRow[]) {
  let bottom = 0
  return new Map(rows.map(row => [row.key, (bottom += heightOf(row)) - heightOf(row)]))
}
