import { useTimeoutFn } from '@vueuse/core'
import { computed, ref, shallowRef, watch } from 'vue'
import type { ReferenceHistoryEntry } from '#contracts/generation/reference-history'
import type { VideoGenerationNodeData } from '#renderer/canvas/nodes/video-generation/settings/video-settings'
import { describeError } from '#renderer/kit'
import type { RunPrice } from './quote-run.ts'
import { configurationKeys, isMadeWith, quoteKey, runKey, type RemakeConfiguration } from './remake-run.ts'
import type { RemakeWork } from './remake-work.ts'

export type RemakeQuoteOptions = {
  data: VideoGenerationNodeData
  /** Nothing while the model isn't known. */
  configuration: () => RemakeConfiguration | undefined
  referenceHistory: () => ReferenceHistoryEntry[]
  /** The run makes progress: there is no price meanwhile. */
  running: () => boolean
  /** Whether it is to be kept up to date unasked. */
  wanted: () => boolean
  beginWork: (signal: AbortSignal) => RemakeWork
}

const FRESH_MS = 30_000
const SETTLE_MS = 600
const source = 'segment-remake-total'

/** The price of finishing a node's remake. Asking for it prepares the run. */
export function useRemakeQuote({
  data,
  configuration,
  referenceHistory,
  running,
  wanted,
  beginWork,
}: RemakeQuoteOptions) {
  const price = shallowRef<RunPrice & { key: string; at: number }>()
  const error = ref('')
  const asking = shallowRef<{ key: string; stop: AbortController; ended: Promise<void> }>()
  const key = computed(() => (configuration() ? configurationKeys(configuration()!).configurationKey : ''))
  const isDone = computed(() => isMadeWith(data.segmentRemakeRun, key.value))

  /** The price, if it is that of the node as it is now. */
  function current() {
    const run = data.segmentRemakeRun
    return run && price.value?.key === key.value && price.value.runKey === runKey(run)
      ? price.value
      : undefined
  }
  const isFresh = (known = price.value) => known !== undefined && Date.now() - known.at < FRESH_MS

  /** Never fails: `error` tells why there is no price. */
  async function refresh() {
    settling.stop()
    const asked = configuration()
    if (!asked?.draft.ranges.length || running() || isDone.value || (current() && isFresh())) return
    if (asking.value?.key !== key.value || asking.value.stop.signal.aborted) ask(asked)
    await asking.value!.ended
  }

  function ask(asked: RemakeConfiguration) {
    const earlier = asking.value?.ended
    forget()
    error.value = ''
    const own = { key: key.value, stop: new AbortController() }
    const { signal } = own.stop
    async function quote() {
      await earlier // it removes what it has cut
      const { quoteRun } = await import('./quote-run.ts')
      const found = await quoteRun(beginWork(signal), asked, referenceHistory())
      signal.throwIfAborted()
      price.value = { ...found, key: own.key, at: Date.now() }
    }
    const ended = quote()
      .catch(
        cause => void (signal.aborted || (error.value = describeError(cause, '片段重拍失败')?.message ?? '')),
      )
      .finally(() => asking.value?.stop === own.stop && (asking.value = undefined))
    asking.value = { ...own, ended }
  }

  function forget() {
    asking.value?.stop.abort()
    price.value = undefined
  }

  const settling = useTimeoutFn(refresh, SETTLE_MS, { immediate: false })
  // words cost nothing, but other words make a finished remake one that is still to be paid for
  const priceKey = () => configuration() && quoteKey(configuration()!) + isDone.value
  watch([priceKey, running], () => {
    if (asking.value?.key !== key.value || running()) forget()
    error.value = ''
  })
  watch([priceKey, wanted], () => (wanted() && !isFresh() ? settling.start() : settling.stop()), {
    immediate: true,
  })

  return {
    held: computed(() =>
      isDone.value ? { points: 0, source } : price.value && { points: price.value.points, source },
    ),
    estimating: computed(() => asking.value !== undefined),
    error,
    key,
    isDone,
    current,
    refresh,
  }
}
