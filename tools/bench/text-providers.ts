/*
 * Times the provider list of one runtime at two lengths, filling it through the same route that it
 * then reads.
 */
import { startTestRuntime } from '#runtime/start-test-runtime'
import { fastest, type Comparison } from './comparison.ts'

const ROUTE = '/api/imagine/providers'

/** The list of many providers against that of a tenth of them. */
export async function compareProviderList(): Promise<Comparison> {
  const runtime = await startTestRuntime()
  const models = ['one', 'two', 'three'].map(id => ({ id }))
  // Shared by both timings: the first saves p0 to p29, the second only p30 to p299. The short list
  // must therefore be timed first, as nothing is removed in between.
  let saved = 0

  async function timeWith(count: number) {
    for (; saved < count; saved++)
      await runtime.ask('POST', ROUTE, {
        id: `p${saved}`,
        label: 'Provider',
        apiUrl: 'https://api.test',
        apiKey: 'key',
        models,
      })
    return fastest(() => runtime.ask('GET', ROUTE))
  }

  try {
    const bare = await timeWith(30)
    return {
      name: 'Listing 300 text providers against 30',
      unit: 'ms',
      ours: await timeWith(300),
      bare,
      goal: '12 or less',
    }
  } finally {
    await runtime.stop()
  }
}
