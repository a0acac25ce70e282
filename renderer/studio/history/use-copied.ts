/*
 * Wraps copying in two flags: `copied` falls back to false after the given time, while `failed`
 * stays until the next `copy`.
 */
import { useTimeoutFn } from '@vueuse/core'
import { ref } from 'vue'
import { copyText } from '#renderer/kit'

/** Copies texts, and tells for a moment that it has. */
export function useCopied(milliseconds: number) {
  const copied = ref(false)
  const failed = ref(false)
  const { start } = useTimeoutFn(() => (copied.value = false), milliseconds, { immediate: false })

  async function copy(text: string) {
    failed.value = false
    try {
      await copyText(text)
      copied.value = true
      // Starting again replaces a running timer, so a second copy shows for its full time.
      start()
    } catch {
      failed.value = true
    }
  }

  return { copied, failed, copy }
}
