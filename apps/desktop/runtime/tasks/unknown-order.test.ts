/*
 * Keeps an order running at a local cloud while requests about it are answered with 404, and ends
 * or changes the session in between. The wrapped fetch counts its refusals, so the test waits for
 * the runtime to ask again and not for a fixed time. After the next sign-in the task must still be
 * running, and it must succeed once the cloud knows it again and lets it go.
 */
import { randomUUID } from 'node:crypto'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startTestRuntime } from '#runtime/start-test-runtime'
import { startTestCloud } from '#tools/local-cloud/testing'

test.each(['expire', 'switch'])(
  'what the service says of an order to somebody else doesn’t end it (%s)',
  async change => {
    vi.stubEnv('QUOR_ALLOW_INSECURE_CLOUD_ORIGIN', '1')
    const cloud = await startTestCloud()
    let isKnown = true
    let refusals = 0
    const runtime = await startTestRuntime({
      origin: cloud.origin,
      requestFetch(url, init) {
        if (isKnown || !url.pathname.includes('/generation/')) return fetch(url, init)
        refusals += 1
        return Promise.resolve(Response.json({ error: '没有找到这条生成任务' }, { status: 404 }))
      },
    })
    onTestFinished(async () => {
      vi.useRealTimers()
      await runtime.stop()
      await cloud.stop()
    })
    const [email, to] = [randomUUID(), randomUUID()].map(name => `${name}@example.com`) as [string, string]
    const signIn = () => runtime.ask('POST', '/api/imagine/email/verify-code', { email, code: '123456' })
    const requestId = randomUUID()
    const job = () => runtime.ask('GET', `/api/imagine/generation/${requestId}`)
    const status = async () => (await job()).body.status
    /** The second was asked for once the first had been dealt with. */
    async function refusedTwice() {
      const before = refusals
      // With 3 refusals so far this waits for the fifth.
      await expect.poll(() => refusals, { timeout: 20_000 }).toBeGreaterThan(before + 1)
    }

    await signIn()
    const names = { requestId, idempotencyKey: requestId, async: true, outputDirectory: 'pictures' }
    const order = { providerId: 'quorvex', model: 'gpt-image-2', prompt: '!held', size: '256x256', count: 1 }
    await runtime.ask('POST', '/api/imagine/generate', { ...order, ...names })
    await expect.poll(status, { timeout: 20_000 }).toBe('running')

    isKnown = false
    await refusedTwice()
    await cloud.control(change, { email, to })
    // Only Date jumps ahead. Timers stay real, or the polls here and the waits in the runtime
    // would stand still.
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 11 * 60_000 })
    // This polls the HTTP status of the reply, not the job's own status that status() reads.
    await expect.poll(async () => (await job()).status, { timeout: 20_000 }).toBe(401)

    await signIn()
    await refusedTwice()
    // By the clock more than eleven minutes lie between the first refusals and these, yet the
    // order isn't given up.
    expect(await status()).toBe('running')
    isKnown = true
    await cloud.control('letGo')
    await expect.poll(status, { timeout: 20_000 }).toBe('succeeded')
  },
)
