import { computed, ref, watch } from 'vue'

const covers = ref(0)

/** A node's own editor fills the window: the canvas behind it takes no keys, pastes or drops. */
export const canvasCovered = computed(() => covers.value > 0)

export function useCanvasCover(isOpen: () => boolean) {
  watch(
    isOpen,
    (open, _, onCleanup) => {
      if (!open) return
      covers.value++
      onCleanup(() => covers.value--)
    },
    { immediate: true },
  )
}
