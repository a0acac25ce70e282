import { onScopeDispose, ref, shallowRef, watch, type Ref } from 'vue'
import { failure } from '#contracts/errors'
import type { GenerationEstimate, GenerationQuote } from '#contracts/generation/generation-records'
import { pause } from '#contracts/pause'
import { describeError } from '#renderer/kit'

const FRESH_MS = 30_000
/** So that a price isn't asked for at every letter. */
const SETTLE_MS = 600
const MOST_PRICES = 24

type Price = { points: number; quote?: GenerationQuote; source?: unknown; at: number }

export type HeldQuoteOptions = {
  /** All that the price depends on, as one text; empty while there is nothing to price. */
  key: () => string
  /** Whether anybody wants to know it now; a price that is known stays. */
  wanted?: () => boolean
  /** With `fresh` it is about to be paid: the service isn't to answer from memory either. */
  estimate: (signal: AbortSignal, fresh: boolean) => Promise<GenerationEstimate>
}

/** What it takes to show a price. */
export type ShownQuote = {
  held: Readonly<Ref<Pick<Price, 'points' | 'source'> | undefined>>
  estimating: Readonly<Ref<boolean>>
  error: Readonly<Ref<string>>
}

/** Credits have at most four decimals. */
export const totalPoints = (points: number, times = 1) => Number((points * times).toFixed(4))

/**
 * The price that a node shows, and that the user agrees to by pressing the button. A fresh one is used again for the
 * same settings.
 */
export function useHeldQuote({ key, wanted = () => true, estimate }: HeldQuoteOptions) {
  const held = shallowRef<Price>()
  const estimating = ref(false)
  const error = ref('')
  const known = new Map<string, Price>()
  const freshOnly = (price?: Price) => (price && Date.now() - price.at < FRESH_MS ? price : undefined)

  async function ask(signal: AbortSignal, fresh = false) {
    const asked = key()
    const { points, quote, source } = await estimate(signal, fresh)
    signal.throwIfAborted()
    if (!points || !(points > 0 && points < Infinity)) throw failure('预计积分暂不可用，请稍后重试', 503)
    const price = { points, quote, source, at: Date.now() }
    known.delete(asked)
    known.set(asked, price)
    if (known.size > MOST_PRICES) known.delete(known.keys().next().value!)
    return price
  }

  /** The question that is out, so that a press waits for the same answer. */
  let asking: { key: string; price: Promise<Price> } | undefined
  let current = new AbortController()
  onScopeDispose(() => current.abort())

  /** Asks for the price of the settings as they are now, once they have settled. */
  async function refresh() {
    current.abort()
    asking = undefined
    const { signal } = (current = new AbortController())
    estimating.value = key() !== '' && wanted() && !freshOnly(held.value)
    if (!estimating.value) return
    error.value = ''
    await pause(SETTLE_MS)
    if (signal.aborted) return
    try {
      asking = { key: key(), price: ask(signal) }
      held.value = await asking.price
    } catch (cause) {
      if (!signal.aborted) error.value = describeError(cause, '当前素材或参数不符合模型要求')?.message ?? ''
    } finally {
      if (!signal.aborted) {
        estimating.value = false
        asking = undefined
      }
    }
  }
  function forget() {
    error.value = ''
    held.value = freshOnly(known.get(key()))
  }
  watch(key, forget, { immediate: true })
  watch([key, wanted], refresh, { immediate: true })

  /** The price of the settings as they are, without waiting for them to settle or for anybody to want it. */
  async function price(signal: AbortSignal, { anew = false, fresh = false } = {}) {
    const asked = key()
    const open = !anew && !fresh && asking?.key === asked && asking.price
    const now = (!anew && freshOnly(known.get(asked))) || (await (open || ask(signal, fresh)))
    if (key() === asked) {
      current.abort()
      asking = undefined
      estimating.value = false
      held.value = now
      error.value = ''
    }
    return now
  }

  /** The quote to send along. Fails when the price isn't the one that the user saw, here or as `expectedPoints`. */
  async function confirm(signal: AbortSignal, expectedPoints?: number) {
    const seen = held.value
    const now = await price(signal, { anew: expectedPoints !== undefined, fresh: true })
    const points = expectedPoints ?? seen?.points ?? now.points
    if (points !== now.points || quoteChanged(seen?.quote, now.quote))
      throw failure('模型价格刚刚发生变化，请重新询价后再提交', 409)
    return now.quote
  }

  /** The price that was known doesn't hold any more. */
  function renew() {
    known.delete(key())
    held.value = undefined
    void refresh()
  }

  return { held, estimating, error, renew, price, confirm }
}

const quoteChanged = (before?: GenerationQuote, now?: GenerationQuote) =>
  before !== undefined &&
  (['points', 'currency', 'version'] as const).some(field => before[field] !== now?.[field])
