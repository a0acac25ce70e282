import { useSessionStorage } from '@vueuse/core'

const kept = useSessionStorage('quorvex.agent-words', '')

/** Signing in loads the page anew. The message that asked for it is in the input again afterwards. */
export const keepWords = (text: string) => void (kept.value = text)

export function takeWords() {
  const words = kept.value
  kept.value = ''
  return words
}
