import { onScopeDispose, ref } from 'vue'
import { describeError } from '#renderer/kit'

/** The one thing that a dialog does: once at a time, with its failure shown there, and ended when the dialog goes. */
export function useDialogWork(fallback: string) {
  const busy = ref(false)
  const error = ref('')
  const closed = new AbortController()
  onScopeDispose(() => closed.abort())

  async function run(work: (signal: AbortSignal) => Promise<void>) {
    if (busy.value) return
    busy.value = true
    error.value = ''
    try {
      await work(closed.signal)
    } catch (thrown) {
      error.value = describeError(thrown, fallback)?.message ?? ''
    }
    busy.value = false
  }
  return { busy, error, run }
}
