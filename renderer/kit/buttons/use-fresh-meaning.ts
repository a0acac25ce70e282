import { onScopeDispose, readonly, ref, watch } from 'vue'

/** Who doubts whether a press was heard presses again within 0.6 seconds; who has read what the button says now, later. */
const READ_AFTER_MS = 700

/**
 * For a button that does something else at times: a press was meant for what it did when the finger set out. So it takes
 * none until the user can have read what it does now, however late a busy page draws that or hears of the press.
 */
export function useFreshMeaning(meaning: () => readonly unknown[]) {
  const isFresh = ref(false)
  let readAt = 0
  let frame = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  function stop() {
    cancelAnimationFrame(frame)
    clearTimeout(timer)
  }
  watch(
    meaning,
    () => {
      stop()
      isFresh.value = true
      readAt = Infinity
      // the frame after the next begins once that one is drawn
      frame = requestAnimationFrame(() => (frame = requestAnimationFrame(begin)))
    },
    { flush: 'sync' },
  )
  function begin() {
    readAt = performance.now() + READ_AFTER_MS
    timer = setTimeout(() => (isFresh.value = false), READ_AFTER_MS)
  }
  onScopeDispose(stop)

  return { isFresh: readonly(isFresh), isUnread: ({ timeStamp }: Event) => timeStamp < readAt }
}
