import { useEventListener } from '@vueuse/core'
import { toValue, type MaybeRefOrGetter } from 'vue'

/** Calls back on a press anywhere but in these elements, before the page itself sees it. */
export function usePressOutside(
  elements: MaybeRefOrGetter<HTMLElement | null | undefined>[],
  callback: () => void,
) {
  useEventListener(
    document,
    'pointerdown',
    ({ target }) => {
      if (!elements.some(element => toValue(element)?.contains(target as Node))) callback()
    },
    { capture: true },
  )
}
