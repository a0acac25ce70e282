import { failure } from '#contracts/errors'
import type { State } from '#tools/local-cloud/frame/state'

export type Quote = { points: number; currency: string; version: string }
export type Prices = ReturnType<typeof createPrices>

/** Puts a version on every price, so that nobody pays another one than they saw. */
export function createPrices(state: State) {
  const version = () => Number(state.setting('priceVersion') ?? 1)
  return {
    quote(points: number): Quote {
      // every second version is dearer, which a person can see
      const current = version()
      return { points: current % 2 ? points : points * 1.5, currency: 'credits', version: `v${current}` }
    },
    change: () => void state.setting('priceVersion', String(version() + 1)),
    assertCurrent(expected: Quote, current: Quote) {
      const same = (['points', 'currency', 'version'] as const).every(key => expected[key] === current[key])
      if (!same)
        throw failure('模型价格刚刚发生变化，请重新询价后再提交', 409, { submissionNotStarted: true })
    },
  }
}
