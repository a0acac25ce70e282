import { afterEach, expect, test, vi } from 'vitest'
import type { ModelFetch } from '#runtime-core/model-transport'
import { createAccountRequests } from './account-requests.ts'
import { restoreOAuthProvider } from './catalogue.ts'
import { loginWithDeviceCode } from './flows/device-code-login.ts'
import { parsePastedAuthorization } from './flows/loopback-login.ts'
import type { ModelAccounts } from './model-accounts.ts'
import { parseCodexModels } from './vendors/codex.ts'
import { copilotHeaders } from './vendors/copilot.ts'
import { fetchGoogleCodeAssist } from './vendors/google-code-assist.ts'
import { workBuddyCredential } from './vendors/workbuddy-credential.ts'
import { workBuddyChatBody, workBuddyModels } from './vendors/workbuddy-models.ts'

afterEach(() => void vi.useRealTimers())

const back = 'http://localhost:1455/auth/callback'
test.each([
  [` ${back}?code=c&state=s `, true],
  [`${back}?code=c`, false],
  [`${back}?code=c&state=s&error=no`, false],
  ['http://localhost:1455/other?code=c&state=s', false],
  ['code=c', true],
  ['code=c&state=other', false],
  ['c#s', true],
  ['c#other', false],
  ['c', true],
  ['', false],
])('“%s” is a sign-in’s code: %s', (text, taken) => {
  const parse = () => parsePastedAuthorization(text, back, 's')
  if (taken) expect(parse()).toBe('c')
  else expect(parse).toThrow('OAuth 登录失败')
})

test.each([
  'https://evil.test/v1/messages',
  'https://api.test/v10/messages',
  'http://api.test/v1/messages',
  'https://api.test/v1/../x',
])('a reference key sends nothing to %s', async address => {
  const send = vi.fn<ModelFetch>()
  const accounts = { referencedAccount: async () => ({ apiUrl: 'https://api.test/v1' }) }
  const { fetch } = createAccountRequests(accounts as unknown as ModelAccounts, send)
  await expect(fetch(new URL(address), { headers: { 'x-api-key': 'quor-oauth:model:a' } })).rejects.toThrow(
    '不匹配',
  )
  expect(send).not.toHaveBeenCalled()
})

test('a device code is asked after more slowly when told to, and only for the vendor’s own pages', async () => {
  vi.useFakeTimers({ now: 0 })
  const device = {
    device_code: 'd',
    user_code: 'u',
    expires_in: 600,
    verification_uri: 'https://x.ai/device',
  }
  const callbacks = { signal: new AbortController().signal, notify: vi.fn(), prompt: vi.fn() }
  const replies = [
    device,
    { error: 'slow_down' },
    { error: 'slow_down', interval: 30 },
    { access_token: 'a', refresh_token: 'r' },
  ]
  const times: number[] = []
  const login = loginWithDeviceCode(callbacks, async () => {
    const reply = replies[times.push(Date.now() / 1000) - 1]!
    return Response.json(reply, { status: 'error' in reply ? 400 : 200 })
  })
  await vi.advanceTimersByTimeAsync(60_000)
  expect(await login).toMatchObject({ access: 'a', expires: (45 + 3600 - 300) * 1000 })
  expect(times).toEqual([0, 5, 15, 45])
  const elsewhere = async () => Response.json({ ...device, verification_uri: 'https://x.ai.test/' })
  await expect(loginWithDeviceCode(callbacks, elsewhere)).rejects.toThrow('OAuth 登录失败')
})

test('vendors’ efforts become thinking levels', () => {
  const thinking = {
    reasoning: true,
    reasoningEfforts: ['off', 'low', 'high'],
    thinkingLevelMap: {
      off: 'none',
      minimal: null,
      low: 'low',
      medium: null,
      high: 'high',
      xhigh: null,
      max: null,
    },
  }
  const codex = { data: [{ id: 'm', supported_reasoning_levels: ['none', 'low', { effort: 'high' }] }] }
  expect(parseCodexModels(codex, [])).toMatchObject([thinking])
  const reasoning = { supportedEfforts: ['high', 'low'], canDisableThinking: true }
  const models = [{ id: 'm', reasoning }, { id: 'off', disabled: true }, { id: 'theirs' }]
  expect(workBuddyModels({ models, agents: [{ name: 'cli', models: ['m', 'off'] }] })).toMatchObject([
    thinking,
  ])
})

test.each([
  ['codex', 'gpt-5.6-luna', []],
  ['kimi-coding', 'k3', [false]],
  ['workbuddy-cn', 'm', [false]],
  ['google-gemini-cli', 'm', [undefined]],
] as const)('a model of %s that its account no longer lists', async (oauthProvider, id, availability) => {
  const { models } = await restoreOAuthProvider(
    { apiUrl: '', apiKey: '', oauthProvider, models: [{ id, label: id, available: undefined }] },
    [],
  )
  expect(models.map(({ available }) => available)).toEqual(availability)
})

test.each([
  [{ messages: [{ role: 'user' }] }, { 'x-initiator': 'user' }],
  [{ input: [{ type: 'function_call_output' }] }, { 'x-initiator': 'agent' }],
  [
    { messages: [{ role: 'user', content: [{ type: 'tool_result', content: [{ type: 'image' }] }] }] },
    { 'x-initiator': 'agent', 'copilot-vision-request': 'true' },
  ],
])('Copilot hears who asks in %j', (body, headers) => expect(copilotHeaders(body, [])).toEqual(headers))

test('events of Code Assist lose their envelope, however they are cut', async () => {
  const pieces = [': hello\n\ndata: {"response":\r\nda', 'ta: {"a":1}}\r\n\r', '\ndata: {"b":2}']
  const reply = await fetchGoogleCodeAssist(
    new URL('https://assist.test/v1internal/models/m:streamGenerateContent'),
    { method: 'POST', body: '{}' },
    'project',
    async () => new Response(new Blob(pieces).stream()),
  )
  expect(await reply.text()).toBe('data: {"a":1}\n\ndata: {"b":2}\n\n')
})

test('WorkBuddy’s tokens: their time in any form, and no account of the other region', () => {
  vi.useFakeTimers({ now: 2e12 })
  const read = (data: object) =>
    workBuddyCredential(
      { accessToken: 'a', ...data },
      { region: 'workbuddy-cn', globalOrigin: 'https://www.global.test' },
    )
  const jwt = `a.${btoa('{"exp":2000000100}')}.c`
  const forms = [
    { expiresAt: 2e9 + 100 },
    { expireTime: 2e12 + 100_000 },
    { expiresAt: 1, accessToken: jwt },
    { expiresIn: 100 },
  ]
  expect(forms.map(data => read(data).expires)).toEqual(Array(4).fill(2e12 + 100_000))
  expect(() => read({ domain: 'EU.global.test' })).toThrow('OAuth 登录失败')
})

test('a chat request is brought to what WorkBuddy takes', () => {
  const shaped = (body: object) =>
    workBuddyChatBody(new URL('https://b.test/v2/chat/completions'), {
      method: 'POST',
      body: JSON.stringify({ stream: true, messages: [], ...body }),
    })
  const tools = ['a', 'b'].map(name => ({ function: { name } }))
  expect(shaped({ tools, tool_choice: tools[1] })).toMatchObject({
    tools: [tools[1]],
    tool_choice: 'required',
    messages: [{ role: 'system' }],
  })
  expect(shaped({ tools, tool_choice: 'none', messages: [{ role: 'developer' }] })).toEqual({
    stream: true,
    messages: [{ role: 'system' }],
  })
  expect(() => shaped({ stream: false })).toThrow('无法连接')
})
