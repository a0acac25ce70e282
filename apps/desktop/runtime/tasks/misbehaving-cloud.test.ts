/*
 * Runs the app against a local test cloud through a wrapped fetch, placing picture and video
 * orders while cancelling some and restarting the app in between. A second session of the same
 * user asks the cloud directly and serves as the truth. Once no order is open, the app's last
 * known job for each order is compared with the cloud's, the saved bytes with the made ones, and
 * the balance with the sum of the charges.
 */
import { hash, randomUUID } from 'node:crypto'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { GenerationJob } from '#contracts/generation/generation-records'
import { startTestRuntime } from '#runtime/start-test-runtime'
import { signIn, startTestCloud } from '#tools/local-cloud/testing'
import { misbehaving } from './testing/misbehaving-cloud.ts'

/** A longer run, such as QUOR_CLOUD_ORDERS=300, finds what is rare. */
const ORDERS = Number(process.env.QUOR_CLOUD_ORDERS ?? 12)
const SEED = Number(process.env.QUOR_CLOUD_SEED ?? 7)

const picture = { providerId: 'quorvex', model: 'gpt-image-2', size: '256x256', count: 1 }
const clip = {
  providerId: 'quorvex',
  model: 'seedance-2.0',
  mode: 'text',
  duration: 5,
  resolution: '480p',
  ratio: '16:9',
}
const resultOf = ({ video, images }: GenerationJob) => (video ?? images![0]!) as { url: string }

test(
  'whatever the cloud does wrong, each order is paid once or not at all, every paid result arrives, and nothing untrue is said of the cost',
  { timeout: 60_000 + ORDERS * 3000 },
  async () => {
    vi.stubEnv('QUOR_ALLOW_INSECURE_CLOUD_ORIGIN', '1')
    const service = await startTestCloud()
    const directory = await mkdtemp(join(tmpdir(), 'quorvex-misbehaving-'))
    const cloud = misbehaving(SEED)
    const start = () =>
      startTestRuntime({
        directory,
        origin: service.origin,
        requestFetch: (url, init) => cloud.fetch(url, init),
      })
    let runtime = await start()
    onTestFinished(async () => {
      await runtime.stop()
      await service.stop()
      await rm(directory, { recursive: true, force: true })
    })
    const email = `${randomUUID()}@example.com`
    await service.control('credits', { email, text: '10000' })
    await runtime.ask('POST', '/api/imagine/email/verify-code', { email, code: '123456' })

    const user = await signIn(service, email)
    const balance = async () => (await user.ask('GET', '/api/imagine/session')).session.user.points as number
    const before = await balance()

    // every look at the clock is twenty seconds later than the one before
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() })
    // Only Date is faked, so this interval and the pauses below run in real time, while the app's
    // clock gains about 200 seconds in each real one.
    const clock = setInterval(() => vi.setSystemTime(Date.now() + 20_000), 100)
    onTestFinished(() => {
      clearInterval(clock)
      vi.useRealTimers()
    })

    const ids: string[] = []
    /** Of these the user was told that they cost nothing. */
    const free = new Set<string>()
    const last = new Map<string, GenerationJob>()
    async function look(id: string) {
      const { status, body } = await runtime.ask('GET', `/api/imagine/generation/${id}`)
      if (status !== 200) return
      last.set(id, body)
      const { error = '', errorExplanation = {} } = body as GenerationJob
      // An id never leaves this set: once the user has been told that nothing was charged, a later
      // success doesn't take it back.
      if (body.status === 'failed' && /未扣/.test(error + errorExplanation.billing)) free.add(id)
    }
    /** Or lost by the cloud, as far as the app can tell: then its result may still come. */
    function isOpen(id: string) {
      // An order that was never read has the status '' here and so counts as open.
      const { status = '', error = '' } = last.get(id) ?? {}
      return !['succeeded', 'failed', 'cancelled', 'expired'].includes(status) || error.includes('后来完成')
    }

    for (let number = 0; number < ORDERS; number++) {
      const requestId = randomUUID()
      const names = {
        requestId,
        idempotencyKey: requestId,
        async: true,
        outputDirectory: `assets/${requestId}`,
      }
      const [path, settings] = number % 4 === 3 ? ['video', clip] : ['generate', picture]
      const order = { prompt: `${number}`, ...settings, ...names }
      ids.push(requestId)
      // A refusal counts as told free, but a rejected call proves nothing, since the order may
      // have reached the cloud.
      const placed = runtime.ask('POST', `/api/imagine/${path}`, order).then(
        ({ status }) => void (status >= 400 && free.add(requestId)),
        () => {}, // the app has ended meanwhile
      )
      // A reply after 50 ms moves on at 150, one after 200 at 200, and a slower one is left
      // running at 300, so orders overlap.
      await Promise.all([Promise.race([placed, pause(300)]), pause(150)])
      if (number % 5 === 2)
        runtime.ask('POST', `/api/imagine/generation/${requestId}/cancel`, {}).catch(() => {})
      await Promise.all(ids.filter(isOpen).slice(0, 20).map(look))
      // With 12 orders this happens once, after number 5; the new runtime finds the old one's
      // state in the same directory.
      if (number % 8 === 5) {
        await runtime.stop()
        runtime = await start()
      }
    }
    cloud.isCalm = true
    await expect
      .poll(
        async () => {
          // Looks first and filters again, so a timeout names the orders that are still open.
          await Promise.all(ids.filter(isOpen).map(look))
          return ids.filter(isOpen)
        },
        { timeout: 50_000 + ORDERS * 1000, interval: 200 },
      )
      .toEqual([])

    const told: Record<string, number> = {}
    let paid = 0
    for (const id of ids) {
      const job = await user.ask('GET', `/api/imagine/generation/${id}`)
      const shown = last.get(id)!
      told[`${shown.status} / ${job.status ?? 'never taken'}`] ??= 0
      told[`${shown.status} / ${job.status ?? 'never taken'}`]! += 1
      // An order unknown to the cloud adds nothing to the sum, so a charge for it would show in
      // the balance.
      if (job.httpStatus === 404) continue
      expect([id, free.has(id)]).toEqual([id, false])
      const { status, chargedPoints, error } = shown
      // The id stands on both sides only so that a failure names its order.
      expect([id, status, chargedPoints, error]).toEqual([id, job.status, job.chargedPoints, undefined])
      paid += chargedPoints!
      if (status === 'cancelled') continue
      expect(status).toBe('succeeded')
      const made = await (await user.send('GET', resultOf(job).url)).bytes()
      const kept = await (await runtime.request(resultOf(shown).url)).bytes()
      expect([id, hash('sha256', kept)]).toEqual([id, hash('sha256', made)])
    }
    // An order charged twice would leave less than this, as each is summed once.
    expect(await balance()).toBeCloseTo(before - paid)
    if (process.env.QUOR_CLOUD_ORDERS) console.log(told)
  },
)
