import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope, nextTick, ref } from 'vue'
import { useHeldQuote } from './held-quote.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const { signal } = new AbortController()

/** A node that shows prices, and the service that makes them. */
async function shop() {
  const [key, wanted] = [ref('one picture'), ref(true)]
  let points = 2
  const estimate = vi.fn(async () => ({ points, quote: { points } }))
  const quotes = effectScope().run(() =>
    useHeldQuote({ key: () => key.value, wanted: () => wanted.value, estimate }),
  )!
  await vi.advanceTimersByTimeAsync(600)
  return { key, wanted, estimate, quotes, reprice: (next: number) => void (points = next) }
}

test('what the user has seen is what is ordered; another price is shown first', async () => {
  const { quotes, reprice } = await shop()
  reprice(3)
  expect(await quotes.confirm(signal)).toEqual({ points: 2 })
  await vi.advanceTimersByTimeAsync(30_000)
  await expect(quotes.confirm(signal)).rejects.toThrow('模型价格刚刚发生变化')
  expect(quotes.held.value?.points).toBe(3)
  expect(await quotes.confirm(signal)).toEqual({ points: 3 })
})

test('a price is asked for once the settings have settled, and once for each', async () => {
  const { key, wanted, estimate, quotes } = await shop()
  for (const next of ['two', 'three', 'four']) {
    key.value = next
    await nextTick()
  }
  expect(quotes.held.value).toBeUndefined()
  await vi.advanceTimersByTimeAsync(600)
  key.value = 'one picture'
  wanted.value = false
  await vi.advanceTimersByTimeAsync(600)
  expect(quotes.held.value?.points).toBe(2)
  expect(estimate).toHaveBeenCalledTimes(2)
})
