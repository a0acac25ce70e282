/*
 * Checks the text-model routes over HTTP, from saving a provider to streaming its answer. Each
 * test gets a new vendor server and runtime, while the cloud and the captured log are shared by
 * them all. A test sets how the vendor behaves through reply and ending, sends a request as the
 * app's page would, and then looks at both the app's answer and what the vendor saw.
 */
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { startTestRuntime } from '#runtime/start-test-runtime'
import { startTextVendor } from '#tests/support/text-vendor'
import { type TestCloud, startTestCloud } from '#tools/local-cloud/testing'

const KEY = 'sk-nobody-may-read-this'

let cloud: TestCloud
let vendor: Awaited<ReturnType<typeof startTextVendor>>
let runtime: Awaited<ReturnType<typeof startTestRuntime>>
/**
 * Never emptied, so the search for the key also covers lines logged by earlier tests and at
 * startup.
 */
const logged: unknown[] = []
beforeAll(async () => {
  vi.stubEnv('QUOR_ALLOW_INSECURE_CLOUD_ORIGIN', '1')
  for (const level of ['log', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockImplementation((...line) => void logged.push(...line))
  cloud = await startTestCloud()
})
afterAll(() => cloud?.stop())
beforeEach(async () => {
  vendor = await startTextVendor()
  runtime = await startTestRuntime({ origin: cloud.origin, requestFetch: fetch })
})
afterEach(async () => {
  await runtime.stop()
  await vendor.stop()
})

/**
 * A string body goes out as it is, which the size test needs to control the exact length. The
 * headers are merged after init, so extra ones do not push out the origin and workspace headers.
 */
const send = (method: string, path: string, body?: unknown, init: RequestInit = {}) =>
  runtime.request(path, {
    method,
    body: body === undefined || typeof body === 'string' ? body : JSON.stringify(body),
    ...init,
    headers: { origin: runtime.address, 'x-quorvex-workspace': '1', ...init.headers },
  })
async function ask(method: string, path: string, body?: unknown) {
  const reply = await send(method, path, body)
  return { status: reply.status, body: await reply.json() }
}
const signIn = () =>
  ask('POST', '/api/imagine/email/verify-code', { email: 'ann@example.com', code: '123456' })

/**
 * A function, because the vendor and its address are new for each test.
 */
const mine = () => ({ id: 'mine', label: 'Mine', apiUrl: vendor.origin, apiKey: KEY, models: [{ id: 'm' }] })
const say = (content: string) => ({ messages: [{ role: 'user', content, timestamp: 1 }] })
const toMine = () => ({ providerId: 'mine', modelId: 'm', context: say('hi') })
const eventsOf = (stream: string) =>
  [...stream.matchAll(/^data: (.*)$/gm)].map(([, event]) => JSON.parse(event!))

test('a provider is added, tried and used, and its key shows nowhere', async () => {
  const replies: unknown[] = []
  // Expects success and keeps the body, so that all these replies can be searched for the key at
  // the end.
  const step = async (...request: Parameters<typeof ask>) => {
    const { status, body } = await ask(...request)
    replies.push(body)
    expect([status, body]).toEqual([200, expect.objectContaining({ ok: true })])
    return body
  }
  await step('POST', '/api/imagine/providers', mine())
  // From here on the provider is sent without its key, so the app has to use the one it stored.
  const { apiKey: _, ...withoutKey } = mine()
  vendor.reply = () => Response.json({ data: [{ id: 'm', context_length: 9000 }, { id: 'n' }] })
  const listed = await step('POST', '/api/imagine/providers/models', { ...withoutKey, models: undefined })
  expect(listed.models).toMatchObject([{ id: 'm', contextWindow: 9000, available: true }, { id: 'n' }])
  // Ends the override, so the vendor gives its usual answers again.
  vendor.reply = null
  await step('POST', '/api/imagine/providers/test', { ...withoutKey, modelId: 'm' })
  const saved = await step('POST', '/api/imagine/providers', { ...withoutKey, label: 'Renamed' })
  expect(saved.provider).toMatchObject({ label: 'Renamed', hasKey: true })
  expect(await step('POST', '/api/imagine/text', { ...toMine(), prompt: 'hi' })).toMatchObject({
    text: 'Hello',
    model: 'm',
    provider: 'mine',
  })
  // The model list, the trial and the text are the three requests that reached the vendor. Each
  // carried the stored key, and saving sent none.
  expect(vendor.requests.map(({ headers }) => headers.authorization)).toEqual(Array(3).fill(`Bearer ${KEY}`))
  expect((await step('GET', '/api/imagine/providers')).providers).toHaveLength(1)

  const folder = join(runtime.webRoot, '..')
  const files = await readdir(folder, { recursive: true, withFileTypes: true })
  const contents = files.filter(file => file.isFile()).map(file => readFile(join(file.parentPath, file.name)))
  // Makes sure that the search below has files to look through, as an empty folder would pass it
  // without proof.
  expect(contents.length).toBeGreaterThan(3)
  expect(Buffer.concat(await Promise.all(contents)).includes(KEY)).toBe(false)
  expect(JSON.stringify([replies, logged])).not.toContain(KEY)

  // The stored key was given for one address. Changing the address without entering a key is
  // refused, so the key cannot go to another host.
  expect(
    await ask('POST', '/api/imagine/providers', { ...withoutKey, apiUrl: 'https://other.example' }),
  ).toEqual({
    status: 422,
    body: { error: 'API 地址已更换，请重新填写 API Key' },
  })
  await step('POST', '/api/imagine/providers', { operation: 'remove', id: 'mine' })
  expect((await ask('GET', '/api/ai/models')).body).toEqual({ code: 200, message: 'ok', data: [] })
})

test.each(['openai-completions', 'openai-responses', 'anthropic-messages', 'google-generative-ai'])(
  'a trial in %s tells a wrong key from a wrong address',
  async protocol => {
    const trial = async (apiUrl: string) =>
      (await ask('POST', '/api/imagine/providers/test', { ...mine(), protocol, apiUrl, modelId: 'm' })).body
        .error
    // The vendor's 401 must read as a failed check of the key. The second trial goes to a port
    // where no server is expected, and must read as a failed connection.
    vendor.reply = () => Response.json({ error: { message: 'no', code: 401 } }, { status: 401 })
    expect(await trial(vendor.origin)).toContain('验证未通过')
    expect(await trial('http://127.0.0.1:2')).toContain('无法连接')
  },
)

test('an answer streams; a cut line is its last event, and who leaves stops the vendor', async () => {
  await ask('POST', '/api/imagine/providers', mine())
  const whole = eventsOf(await (await send('POST', '/api/ai/generate', toMine())).text())
  expect(whole).toMatchObject([
    { type: 'reasoning', delta: 'hm' },
    { type: 'text', delta: 'Hello' },
    { type: 'done', message: { stopReason: 'toolUse', usage: { output: 7, cost: { total: 0 } } } },
  ])

  // The vendor breaks off in the middle. The stream still closes with an event, which tells the
  // page that what it received can be kept.
  vendor.ending = 'cut'
  const cut = eventsOf(await (await send('POST', '/api/ai/generate', toMine())).text())
  expect(cut.at(-1)).toEqual({ type: 'error', message: '模型请求未完成，已收到的内容保留，可以继续。' })

  vendor.ending = 'silence'
  // Set to zero so that connections lost in the steps before do not count.
  vendor.abandoned = 0
  const leaving = new AbortController()
  const reply = await send('POST', '/api/ai/generate', toMine(), { signal: leaving.signal })
  // Waits for the first piece of the answer, so the abort hits a request that is already under way
  // at the vendor.
  await reply.body!.getReader().read()
  leaving.abort()
  await expect.poll(() => vendor.abandoned).toBe(1)
})

test('a change of account stops what the old one asked for', async () => {
  await ask('POST', '/api/imagine/providers', mine())
  vendor.ending = 'silence'
  // Not awaited, because the vendor stays silent and the reply comes only when the change of
  // account stops the request.
  const asked = ask('POST', '/api/imagine/text', { ...toMine(), prompt: 'hi' })
  // The request must have reached the vendor before the sign-in, or there would be nothing to
  // stop.
  await expect.poll(() => vendor.requests).toHaveLength(1)
  await signIn()
  expect(await asked).toEqual({ status: 409, body: { error: '账号已切换，本次模型请求已停止' } })
})

test('the app’s own models answer through the cloud, and its lists speak the reader’s language', async () => {
  expect((await ask('GET', '/api/ai/media/models')).body).toEqual({ code: 401, message: '请先登录账号' })
  await signIn()
  expect((await ask('GET', '/api/ai/models')).body.data).toContainEqual(
    expect.objectContaining({ providerId: 'quorvex', modelId: 'gpt-6.1-sol', configured: true }),
  )
  // The lines with "!" tell the test cloud what to answer: "!say hi" further down comes back as
  // "hi".
  const own = { modelId: 'gpt-6.1-sol', context: say('!think hm\n!say one two') }
  const events = eventsOf(await (await send('POST', '/api/ai/generate', own)).text())
  expect(events.at(-1)).toMatchObject({ type: 'done', billing: { status: 'settled' } })
  expect(await ask('POST', '/api/ai/generate', { ...own, modelId: 'unknown' })).toEqual({
    status: 422,
    body: { code: 422, message: '不支持的文本模型' },
  })
  expect((await ask('POST', '/api/imagine/text', { model: 'grok-4.7', prompt: '!say hi' })).body.text).toBe(
    'hi',
  )

  const list = (language: string, tag = '') =>
    runtime.request('/api/ai/media/models', {
      headers: { 'accept-language': language, 'if-none-match': tag },
    })
  const german = await list('de-AT,en;q=0.5')
  const { data } = await german.json()
  expect(data.find((model: { modelId: string }) => model.modelId === 'gpt-image-2').note).toContain('Bilder')
  const tag = german.headers.get('etag')!
  // The tag from the de-AT list also holds for de, as both get the same German list. For fr the
  // list differs, so the same tag brings a full reply.
  expect((await list('de', tag)).status).toBe(304)
  expect((await list('fr', tag)).status).toBe(200)
})

test('a conversation of 64 MiB passes, one byte more does not', async () => {
  await ask('POST', '/api/imagine/providers', mine())
  // Pads a valid request to an exact size. If the request with empty padding has 150 characters, a
  // length of 1000 adds 850 times "x". The text is plain ASCII, so characters and bytes are equal.
  const body = (length: number) => {
    const request = JSON.stringify({ ...toMine(), padding: '' })
    return request.replace('"padding":""', `"padding":"${'x'.repeat(length - request.length)}"`)
  }
  // 67,108,864 bytes. A body of just this size must pass, and the next byte is refused with 413.
  const limit = 64 * 1024 * 1024
  expect(eventsOf(await (await send('POST', '/api/ai/generate', body(limit))).text()).at(-1).type).toBe(
    'done',
  )
  expect(await ask('POST', '/api/ai/generate', body(limit + 1))).toEqual({
    status: 413,
    body: { code: 413, message: '对话素材超过传输上限，请新建对话或减少参考素材后再发送' },
  })
})
