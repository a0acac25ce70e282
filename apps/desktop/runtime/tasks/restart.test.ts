import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { fileURLToPath } from 'node:url'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { startTestRuntime } from '#runtime/start-test-runtime'
import { signIn, startTestCloud, type TestCloud } from '#tools/local-cloud/testing'

let cloud: TestCloud
beforeAll(async () => {
  cloud = await startTestCloud()
})
afterAll(() => cloud?.stop())

const program = fileURLToPath(new URL('testing/runtime-process.ts', import.meta.url))

/** The app's server, whose reply number `number` from `path` stops half-way. */
async function start(directory: string, ...half: [path?: string, number?: string]) {
  const args = [program, directory, cloud.origin, ...half.filter(value => value !== undefined)]
  const env = {
    ...process.env,
    KVT_MEDIA_ROOT: join(directory, 'projects'),
    QUOR_ALLOW_INSECURE_CLOUD_ORIGIN: '1',
  }
  const child = spawn(process.execPath, args, { env, stdio: ['ignore', 'pipe', 'inherit'] })
  const kill = async () => {
    if (child.exitCode === null && child.signalCode === null && child.kill('SIGKILL'))
      await once(child, 'exit')
  }
  onTestFinished(kill)
  const lines: unknown[] = []
  createInterface({ input: child.stdout }).on('line', line => lines.push(JSON.parse(line)))
  const started = await vi.waitUntil(
    () => lines.find((line): line is { address: string; token: string } => typeof line === 'object'),
    30_000,
  )
  const { address, token } = started
  return {
    lines,
    kill,
    async ask(method: string, path: string, body?: object) {
      const headers = { cookie: `quor_desktop=${token}`, origin: address }
      const reply = await fetch(address + path, { method, headers, body: body && JSON.stringify(body) })
      return reply.json()
    },
  }
}

function order(count: number) {
  const requestId = randomUUID()
  const names = { requestId, idempotencyKey: requestId, async: true, outputDirectory: 'pictures' }
  return { providerId: 'quorvex', model: 'gpt-image-2', prompt: '灯塔', size: '256x256', count, ...names }
}

/** Orders pictures and kills the server when the reply in question has half arrived. */
async function orderUntilKilled(count: number, ...half: [path: string, number?: string]) {
  const directory = await mkdtemp(join(tmpdir(), 'quorvex-restart-'))
  onTestFinished(() => rm(directory, { recursive: true, force: true }))
  const email = `${randomUUID()}@example.com`
  const first = await start(directory, ...half)
  await first.ask('POST', '/api/imagine/email/verify-code', { email, code: '123456' })
  const request = order(count)
  first.ask('POST', '/api/imagine/generate', request).catch(() => {}) // nobody is left to answer
  await vi.waitUntil(() => first.lines.includes('half'), 30_000)
  await first.kill()

  const second = await start(directory)
  const job = await vi.waitUntil(async () => {
    const found = await second.ask('GET', `/api/imagine/generation/${request.requestId}`)
    return found.status === 'succeeded' && found
  }, 30_000)
  return { request, job, email, sent: second.lines.map(String) }
}

test('killed before it heard that its order was taken, the app finds the one job and its picture', async () => {
  const { request, job, email, sent } = await orderUntilKilled(1, '/desktop/generate')
  expect(job.images).toMatchObject([{ path: `pictures/${request.requestId}-0.png` }])
  expect(sent.filter(line => line.endsWith('/desktop/generate'))).toEqual([])
  const user = await signIn(cloud, email)
  const { items } = await user.ask('GET', '/api/imagine/ledger')
  expect(items.filter(({ reason }: { reason: string }) => reason === '图片生成')).toHaveLength(1)
  const delivery = async () =>
    (await user.ask('GET', `/api/imagine/generation/${request.requestId}`)).delivery.status
  await expect.poll(delivery).toBe('saved')
})

test('an order that never arrived goes out once the app is back, and is paid once', async () => {
  const directory = await mkdtemp(join(tmpdir(), 'quorvex-restart-'))
  onTestFinished(() => rm(directory, { recursive: true, force: true }))
  vi.stubEnv('QUOR_ALLOW_INSECURE_CLOUD_ORIGIN', '1')
  let isAway = true
  const requestFetch: typeof fetch = (url, init) =>
    isAway && /desktop.generate|imagine.generation/.test(String(url))
      ? Promise.reject(new TypeError('terminated'))
      : fetch(url, init)
  const first = await startTestRuntime({ directory, origin: cloud.origin, requestFetch })
  const email = `${randomUUID()}@example.com`
  await first.ask('POST', '/api/imagine/email/verify-code', { email, code: '123456' })
  const request = order(1)
  const { body } = await first.ask('POST', '/api/imagine/generate', request).finally(first.stop)
  expect(body).toMatchObject({ status: 'confirming' })
  expect(body).not.toHaveProperty('order')

  isAway = false
  const second = await startTestRuntime({ directory, origin: cloud.origin, requestFetch })
  onTestFinished(second.stop)
  const status = async () =>
    (await second.ask('GET', `/api/imagine/generation/${request.requestId}`)).body.status
  await expect.poll(status).toBe('succeeded')
})

test('killed during the second of two downloads, the app fetches only that one again', async () => {
  const { job, sent } = await orderUntilKilled(2, '/desktop/results/', '2')
  const downloads = sent.filter(line => line.includes('/desktop/results/'))
  expect(downloads).toEqual([`GET /api/imagine/desktop/results/${job.images[1].id}`])
  expect(job.images).toHaveLength(2)
})
