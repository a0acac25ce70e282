import { onScopeDispose, reactive, ref, shallowRef } from 'vue'
import { isRecord } from '#contracts/json'

export type Reading<Value> = {
  value: Value | undefined
  /** What went wrong the last time; what was read before is still there. */
  error: string
  busy: boolean
  load: () => Promise<void>
}

/** Something that a surface reads, again and again. The newest question counts; older ones are given up. */
export function useReading<Value>(read: (signal: AbortSignal) => Promise<Value>) {
  const value = shallowRef<Value>()
  const error = ref('')
  const busy = ref(false)
  let latest: AbortController | undefined

  async function load() {
    latest?.abort()
    const own = (latest = new AbortController())
    busy.value = true
    try {
      const found = await read(own.signal)
      if (own !== latest) return
      value.value = found
      error.value = ''
    } catch (failed) {
      if (own === latest && !(isRecord(failed) && failed.scopeChanged))
        error.value = String((failed as Error).message)
    } finally {
      if (own === latest) busy.value = false
    }
  }

  onScopeDispose(() => latest?.abort())
  return reactive({ value, error, busy, load }) as Reading<Value>
}
