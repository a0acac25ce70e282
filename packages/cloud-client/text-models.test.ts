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
    if (String(url).endsWith('/config')) {
      const config = await (await fetch(url, init)).json()
      return Response.json({ ...config, textModels: [...config.textModels, ...added] })
    }
    const body = typeof init?.body === 'string' ? init.body.replace('"gpt-9"', '"gpt-6.1-sol"') : init?.body
    return fetch(url, { ...init, body })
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
  models = new TextModels(gateway, providers, { fetch } as unknown as AccountRequests)
})
afterAll(() => Promise.all([cloud.stop(), vendor.stop()]))

test('one of the app’s own models answers through the cloud, as deeply as asked', async () => {
  const { runtime, model } = createAgentModel(await models.settings({ modelId: 'gpt-6.1-sol' }))
  const context = { messages: [{ role: 'user' as const, content: '!think hm\n!say one two', timestamp: 1 }] }
  const answer = await runtime.completeSimple(model, context, { reasoning: 'max', maxRetries: 0 })
  expect(answer.content).toMatchObject([{ thinking: 'hm' }, { text: 'one two' }])
})

test('a model that the service offers later answers too, by what the service says of it', async () => {
  const ask = (modelId: string) => models.complete({ modelId }, { prompt: 'hi' }, AbortSignal.timeout(5000))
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
  const connection = {
    apiUrl: vendor.origin,
    protocol: 'google-generative-ai' as const,
    apiKey: 'key',
    models: [{ id: 'g', label: 'g' }],
  }
  const ask = (reply: object, status = 200) => {
    vendor.reply = () => Response.json(reply, { status })
    return models.test(connection, 'g', AbortSignal.timeout(5000))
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
