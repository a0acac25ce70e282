import { isRetryableAssistantError } from '@earendil-works/pi-ai'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { startTextVendor } from '#tests/support/text-vendor'
import { startTestCloud, type TestCloud } from '#tools/local-cloud/testing'
import { createAgentModel } from './agent-model.ts'
import { CloudGateway } from './cloud-gateway.ts'
import type { AccountRequests } from './sign-in/account-requests.ts'
import { TextModels } from './text-models.ts'
import { TextProviders } from './text-providers.ts'

let cloud: TestCloud
let vendor: Awaited<ReturnType<typeof startTextVendor>>
let models: TextModels
const added: object[] = []
let isOffline = false
/** What the line makes of an answer of the app's own models. */
let trouble = (ask: () => Promise<Response>) => ask()
beforeAll(async () => {
  vi.stubEnv('QUOR_ALLOW_INSECURE_CLOUD_ORIGIN', '1')
  vi.spyOn(console, 'log').mockReturnValue()
  ;[cloud, vendor] = await Promise.all([startTestCloud(), startTextVendor()])

  const encrypt = async (text: string) => Buffer.from(text)
  const storage = {
    exists: () => false,
    restore: async () => null,
    encrypt,
    commit() {},
    committed() {},
    discard() {},
    clear() {},
  }
  /** The service has a model that this app has never heard of. */
  const requestFetch: typeof fetch = async (url, init) => {
    if (isOffline) throw new TypeError('fetch failed')
    if (String(url).endsWith('/config')) {
      const config = await (await fetch(url, init)).json()
      return Response.json({ ...config, textModels: [...config.textModels, ...added] })
    }
    const body = typeof init?.body === 'string' ? init.body.replace('"gpt-9"', '"gpt-6.1-sol"') : init?.body
    const asked = () => fetch(url, { ...init, body })
    return String(url).endsWith('/responses') ? trouble(asked) : asked()
  }
  const gateway = new CloudGateway({ origin: cloud.origin, storage, requestFetch })
  await gateway.loginWithEmailCode({ email: 'ann@example.com', code: '123456' })

  let file: Uint8Array | null = null
  const providers = new TextProviders(
    {
      read: async () => file,
      write: async bytes => void (file = bytes),
      otherProjects: async () => [],
      change: work => work(),
    },
    { encrypt, decrypt: async bytes => ({ result: Buffer.from(bytes).toString() }) },
    async provider => provider,
  )
  const list = [{ id: 'limited', maxOutputTokens: 100 }, { id: 'open' }, { id: 'gone', available: false }]
  await providers.save({ id: 'mine', label: 'Mine', apiUrl: vendor.origin, apiKey: 'key', models: list })
  await providers.save({ id: 'google', label: 'Google', ...googleProvider() })
  models = new TextModels(gateway, providers, { fetch } as unknown as AccountRequests)
})
afterAll(() => Promise.all([cloud.stop(), vendor.stop()]))

test('one of the app’s own models answers through the cloud, as deeply as asked', async () => {
  const { runtime, model } = createAgentModel(await models.settings({ modelId: 'gpt-6.1-sol' }))
  const context = { messages: [{ role: 'user' as const, content: '!think hm\n!say one two', timestamp: 1 }] }
  const answer = await runtime.completeSimple(model, context, { reasoning: 'max', maxRetries: 0 })
  expect(answer.content).toMatchObject([{ thinking: 'hm' }, { text: 'one two' }])
})

const googleProvider = () => ({
  apiUrl: vendor.origin,
  protocol: 'google-generative-ai' as const,
  apiKey: 'key',
  models: [{ id: 'g', label: 'g', reasoning: true }],
})

const page = (status: number) => new Response('<!doctype html><title>Sorry</title>', { status })
test.each<[string, boolean, typeof trouble]>([
  ['a filter’s page in its place', false, async ask => (await ask(), page(403))],
  ['a gateway that has waited too long', false, async ask => (await ask(), page(504))],
  [
    'a lost line',
    false,
    async ask => {
      await ask()
      throw new TypeError('fetch failed', { cause: { code: 'ECONNRESET' } })
    },
  ],
  [
    'a line that breaks in the middle',
    false,
    async ask => {
      const whole = await ask()
      const reader = whole.body!.getReader()
      let pieces = 0
      const half = new ReadableStream({
        async pull(stream) {
          if (pieces++ < 3) stream.enqueue((await reader.read()).value)
          else stream.error(new TypeError('terminated'))
        },
      })
      return new Response(half, whole)
    },
  ],
  ['a portal’s page', false, async ask => (await ask(), page(200))],
  [
    'an answer without its end',
    false,
    async ask => {
      const whole = await ask()
      return new Response(
        (await whole.text())
          .split(/(?<=\n\n)/)
          .slice(0, 20)
          .join(''),
        whole,
      )
    },
  ],
  ['a service that is busy', true, async () => page(503)],
])('after %s, clients may ask for the same answer again: %s', async (_what, mayRepeat, happens) => {
  const { runtime, model } = createAgentModel(await models.settings({ modelId: 'gpt-6.1-sol' }))
  const context = { messages: [{ role: 'user' as const, content: '!long 200', timestamp: 1 }] }
  trouble = happens
  const answer = await runtime.completeSimple(model, context)
  trouble = ask => ask()
  expect([answer.stopReason, isRetryableAssistantError(answer)]).toEqual(['error', mayRepeat])
})

test('a model that the service offers later answers too, by what the service says of it', async () => {
  const ask = (modelId: string) => models.complete({ modelId }, { prompt: 'hi' }, AbortSignal.timeout(5000))
  isOffline = true
  await expect(ask('gpt-9')).rejects.toThrow('模型服务暂时不可用')
  isOffline = false
  await expect(ask('gpt-9')).rejects.toThrow('不支持的文本模型')
  added.push({ id: 'gpt-9', protocol: 'openai-completions', contextWindow: 9000 })
  expect(await ask('gpt-9')).toMatchObject({ model: 'gpt-9', provider: 'quorvex' })
  expect(await models.settings({ modelId: 'gpt-9' })).toMatchObject({ modelEntry: { contextWindow: 9000 } })
})

test('an asked length is sent to a model whose limit nobody knows, and held to a known one', async () => {
  const signal = AbortSignal.timeout(5000)
  const ask = (modelId: string, maxTokens: number) =>
    models.complete({ providerId: 'mine', modelId }, { prompt: 'hi', maxTokens }, signal)
  await ask('open', 50_000)
  await ask('limited', 100)
  expect(vendor.requests.map(({ body }) => body.max_completion_tokens)).toEqual([50_000, 100])
  await expect(ask('limited', 101)).rejects.toThrow('当前模型输出上限是 100')
  await expect(ask('open', 0)).rejects.toThrow('输出长度必须是正数')
  await expect(ask('gone', 1)).rejects.toThrow('当前模型不可用')
  await expect(ask('other', 1)).rejects.toThrow('所选模型不在该供应商的模型列表里')
  expect(vendor.requests).toHaveLength(2)
})

test('Google is asked for one whole answer, and a blocked one is no success', async () => {
  const ask = (reply: object, status = 200) => {
    vendor.reply = () => Response.json(reply, { status })
    const choice = { providerId: 'google', modelId: 'g' }
    return models.complete(choice, { prompt: 'hi' }, AbortSignal.timeout(5000))
  }
  const answer = (finishReason: string) => ({
    candidates: [{ finishReason, content: { parts: [{ text: 'OK' }] } }],
  })
  expect(await ask(answer('STOP'))).toMatchObject({ text: 'OK', model: 'g' })
  expect(vendor.requests.at(-1)).toMatchObject({
    path: '/v1beta/models/g:generateContent',
    headers: { 'x-goog-api-key': 'key' },
  })
  await expect(ask(answer('SAFETY'))).rejects.toMatchObject({
    code: 'TEXT_COMPLETION_FAILED',
    partialText: 'OK',
  })
  await expect(ask({ error: { message: 'secret words' } }, 401)).rejects.toThrow('模型账号验证未通过')
})

test('a connection is tried as the chat asks, without a word on thinking where no level was chosen', async () => {
  vendor.reply = null
  expect(await models.test(googleProvider(), 'g', AbortSignal.timeout(5000))).toMatchObject({ text: 'Hello' })
  const { path, body } = vendor.requests.at(-1)!
  expect(path).toContain('/models/g:streamGenerateContent')
  expect(JSON.stringify(body)).not.toContain('thinking')
})
