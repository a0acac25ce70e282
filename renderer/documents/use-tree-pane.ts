/*
 * Decides whether and how wide the file tree shows, from the panel's measured width and two stored
 * settings. A wide panel uses collapsed, a narrow one drawerOpen, which closes whenever the panel
 * changes between the two.
 */
import { clamp, useElementSize } from '@vueuse/core'
import { computed, ref, watch, type ShallowRef } from 'vue'
import { settingsBackedStorage as storage } from '#renderer/app-settings'

export const TREE_WIDTH = { least: 220, usual: 280, most: 420 }
const NARROW_BELOW = 720
const WIDTH_KEY = 'quorvex:documentTreeWidth'
const COLLAPSED_KEY = 'quorvex:documentTreeCollapsed'

/** The tree's place: beside the tabs, folded away, or a drawer over them in a narrow panel. */
export function useTreePane(panel: Readonly<ShallowRef<HTMLElement | null>>) {
  const bounded = (value: number) => clamp(value, TREE_WIDTH.least, TREE_WIDTH.most)
  const stored = Number(storage.getItem(WIDTH_KEY))
  // A stored value counts if bounding leaves it unchanged: 300 stays, while 500 becomes 420 and so
  // gives 280. Nothing stored reads as 0 and also gives 280.
  const width = ref(stored === bounded(stored) ? stored : TREE_WIDTH.usual)
  const collapsed = ref(storage.getItem(COLLAPSED_KEY) === '1')
  const drawerOpen = ref(false)
  const room = useElementSize(panel).width
  // A width of 0 means not measured or not visible, and doesn't count as narrow.
  const narrow = computed(() => room.value > 0 && room.value < NARROW_BELOW)
  watch(narrow, () => (drawerOpen.value = false))

  function store() {
    storage.setItem(WIDTH_KEY, String(width.value))
    storage.setItem(COLLAPSED_KEY, collapsed.value ? '1' : '0')
  }

  return {
    width,
    narrow,
    drawerOpen,
    shown: computed(() => (narrow.value ? drawerOpen.value : !collapsed.value)),
    show(shown: boolean) {
      if (narrow.value) drawerOpen.value = shown
      else collapsed.value = !shown
      store()
    },
    // Changes the width without storing it; store does that separately.
    resize: (wanted: number) => (width.value = bounded(wanted)),
    store,
  }
}
