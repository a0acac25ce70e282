/*
 * Runs a round of work against a local cloud whose answers are rewritten on the way: orders,
 * deliveries, ledger, chat and an expired session. terse() stands between the runtime and the
 * cloud: it gives refusals the same words, results another type, and passes JSON replies through
 * retell(). It also logs the requests with their status, so the test can count what was sent. The
 * steps build on one another: the second order uses the first one's file, and the session is ended
 * last.
 */
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { isRecord } from '#contracts/json'
import { agentClient } from '#tests/support/agent-client'
import { call } from '#tools/local-cloud/text/director'
import { signIn, startTestCloud, type TestCloud } from '#tools/local-cloud/testing'
import { startTestRuntime } from './start-test-runtime.ts'

let cloud: TestCloud
beforeAll(async () => {
  vi.stubEnv('QUOR_ALLOW_INSECURE_CLOUD_ORIGIN', '1')
  cloud = await startTestCloud()
})
// If the cloud failed to start, there is nothing to stop here.
afterAll(() => cloud?.stop())

/** What a service may leave out, and what it may write in its place. */
const ABSENT = Object.fromEntries(
  'error errorExplanation desktopMediaExpiredAt submissionUncertain submissionPhase reason summary label note'
    .split(' ')
    .map(name => [name, null]),
)

/** The same answer from another hand: null for what is absent, members that nobody knows, whole addresses. */
function retell(value: unknown, name = ''): unknown {
  // Items lose the member's name, so a bare string in an array is never taken for an address.
  if (Array.isArray(value)) return value.map(item => retell(item))
  if (name === 'url' && String(value).startsWith('/')) return cloud.origin + String(value)
  if (!isRecord(value)) return value
  const members = Object.entries(value).map(([key, member]) => [key, retell(member, key)])
  // The reply's own members come after ABSENT and win: { note: 'x' } keeps its note and gains null
  // for the other eight. Nested objects have been through the same by now.
  return { ...ABSENT, ...Object.fromEntries(members), invented: { since: 'yesterday' } }
}

/** Text models that the app has never heard of. It can't speak to the first. */
const newModels = [
  { id: 'speaker', protocol: 'realtime-voice' },
  { id: 'gpt-9', protocol: 'openai-responses', reasoning: true, reasoningEfforts: ['ultra', 'high'] },
]

/** A service that keeps to the contract and no more: each refusal has the same words, if any. */
function terse(refusal: string, resultType: string) {
  const asked: string[] = []
  const requestFetch: typeof fetch = async (input, init) => {
    const { pathname } = new URL(String(input))
    // gpt-9 is known from the rewritten config alone, so the request goes on under another model's
    // id. The quotes limit the match to a whole JSON string, and replace() changes just the first
    // one.
    const body = typeof init?.body === 'string' ? init.body.replace('"gpt-9"', '"gpt-6.1-sol"') : init?.body
    const reply = await fetch(input, { ...init, body })
    const { status, ok, headers } = reply
    asked.push(`${status} ${init?.method} ${pathname}`)
    // The status is all that still tells one refusal from another; the cloud's words and headers
    // are gone.
    if (!ok) return new Response(refusal, { status })
    if (pathname.includes('/desktop/results/')) {
      // Headers list their names in lower case, so this finds the type however the cloud wrote it.
      const { 'content-type': _type, ...others } = Object.fromEntries(headers)
      return new Response(reply.body, { status, headers: { ...others, 'content-type': resultType } })
    }
    if (!headers.get('content-type')?.startsWith('application/json')) return reply
    const told = retell(await reply.json()) as Record<string, unknown>
    if (pathname.endsWith('/config'))
      Object.assign(told, {
        textModels: [...newModels, ...(told.textModels as [])],
        defaultTextModel: 'speaker',
      })
    // the first word of a delivery gets no clear answer
    if (pathname.endsWith('/delivered') && asked.filter(line => line.endsWith(pathname)).length === 1)
      told.delivered = null
    // getSetCookie() keeps several cookies apart. Nothing else is carried over from the old
    // headers, whose length, for one, wouldn't fit the retold body.
    const cookies = headers.getSetCookie().map((text): [string, string] => ['set-cookie', text])
    return Response.json(told, { headers: cookies })
  }
  return { asked, requestFetch }
}

test.each([
  ['', 'application/force-download'],
  ['Unauthorized', 'text/plain'],
  ['<!doctype html><title>nginx</title>', 'image/x-unheard-of'],
])(
  'with a service that refuses by %j and gives pictures as %s, all work goes on',
  { timeout: 60_000 },
  async (refusal, resultType) => {
    const { asked, requestFetch } = terse(refusal, resultType)
    const runtime = await startTestRuntime({ origin: cloud.origin, requestFetch })
    onTestFinished(runtime.stop)
    const agent = agentClient(runtime)
    const user = await signIn(cloud, await agent.signIn())

    async function order(more: object = {}) {
      const requestId = randomUUID()
      const names = { requestId, idempotencyKey: requestId, async: true, outputDirectory: 'pictures' }
      const setting = { providerId: 'quorvex', model: 'gpt-image-2', size: '256x256', count: 1 }
      // The fresh id as prompt makes each order a different one.
      const request = { ...setting, prompt: requestId, ...more }
      const { quote } = (await runtime.ask('POST', '/api/imagine/estimate', request)).body
      await runtime.ask('POST', '/api/imagine/generate', { ...request, ...names, expectedQuote: quote })
      const job = () => runtime.ask('GET', `/api/imagine/generation/${requestId}`)
      await expect.poll(async () => (await job()).body.status, { timeout: 20_000 }).toBe('succeeded')
      return (await job()).body.images[0] as { path: string; url: string }
    }
    const first = await order()
    const second = await order({ referenceFiles: [{ path: first.path, fit: { mimes: ['image/png'] } }] })
    // The cloud gave this case's type with the picture, so image/png can't have been copied from
    // that header.
    expect((await runtime.request(second.url)).headers.get('content-type')).toBe('image/png')
    // The first order has no references, so the single upload belongs to the second.
    expect(asked.filter(line => / PUT .*references/.test(line))).toHaveLength(1)

    // The first word of a delivery came back as null and has to be sent again. Moving Date by 31
    // seconds brings forward what goes by the clock, while timers and polls keep running.
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 31_000 })
    // Registered besides the call further down, so the clock is restored even if a poll fails.
    onTestFinished(() => void vi.useRealTimers())
    const { items } = (await runtime.ask('GET', '/api/imagine/history')).body
    for (const { requestId } of items) {
      const delivery = async () => (await user.ask('GET', `/api/imagine/generation/${requestId}`)).delivery
      await expect.poll(delivery, { timeout: 10_000 }).toMatchObject({ status: 'saved' })
    }
    vi.useRealTimers()

    const ledger = await runtime.ask('GET', '/api/imagine/ledger')
    expect(ledger.body.items).toHaveLength(3)
    // The nulls that retell() puts in must not travel on to the page.
    expect(JSON.stringify(ledger.body)).not.toContain('null')

    const chat = await agent.open()
    const choice = { modelId: 'gpt-9', thinkingLevel: 'high' }
    expect(await chat.say(`${call('listWorkspaceFiles')}\n!say done`, choice)).toMatchObject({
      content: 'done',
    })
    // The config offers this model and even names it as the default, but it must still be refused
    // in plain words.
    expect((await chat.send('hello', { modelId: 'speaker' })).error).toBe('不支持的文本模型')

    await cloud.control('expire', { email: user.session.user.email })
    // This request is there to meet the refusal, and its answer isn't looked at. Where the refusal
    // has no words, the status alone must tell the runtime that the session has ended.
    await runtime.ask('GET', '/api/imagine/ledger')
    const { body } = await runtime.ask('GET', '/api/desktop/status')
    expect(body.cloud).toMatchObject({ account: null, expired: true })
  },
)
