import { useDebounceFn, useEventListener } from '@vueuse/core'
import { onScopeDispose } from 'vue'

/** Marks the document while its window is resized, so that styles can hold their animations. */
export function useWindowResizingFlag() {
  const root = document.documentElement
  const clear = () => root.removeAttribute('data-window-resizing')
  const clearSoon = useDebounceFn(clear, 220)
  useEventListener(window, 'resize', () => {
    root.setAttribute('data-window-resizing', '')
    void clearSoon()
  })
  onScopeDispose(clear)
}
