/*
 * Takes model accounts through their whole life: sign-in at a test vendor, storage, use by a text
 * provider, renewal and removal. The path is start, poll until there is an address, browse it,
 * poll to the end, then save the account as the provider "mine" and generate with it. Cloud,
 * vendors and runtime are separate servers, and the runtime can be restarted over the same
 * directory to show what was stored. What the app answers or logs gathers in told, and after each
 * test that and the files on disk are searched for the mark of the vendors' tokens.
 */
import { once } from 'node:events'
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import type { ModelOAuthFlowState, PublicModelAccount } from '#contracts/models/model-sign-in'
import { startTestRuntime } from '#runtime/start-test-runtime'
import {
  COPILOT_MODELS,
  signInSettings,
  type SignInVendors,
  startSignInVendors,
  TOKEN_MARK,
} from '#tests/support/sign-in-vendors'
import { vendorToken } from '#tests/support/text-vendor'
import { throughVendors } from '#tests/support/through-vendors'
import { startTestCloud, type TestCloud } from '#tools/local-cloud/testing'

/**
 * Kept before any stubbing, so that each test wraps the real fetch and not the stub of the test
 * before.
 */
const plainFetch = fetch
const SIGN_IN_AGAIN = '模型账号验证未通过，请检查设置或重新登录。'
const FAILED = 'OAuth 登录失败，请重试'

let cloud: TestCloud
let vendors: SignInVendors
let runtime: Awaited<ReturnType<typeof startTestRuntime>>
let directory: string
/** All that the app has answered or logged. */
let told: unknown[]

beforeAll(async () => {
  vi.stubEnv('QUOR_ALLOW_INSECURE_CLOUD_ORIGIN', '1')
  // The console is silenced and recorded. Lines can arrive before the first test has set told,
  // hence the optional call.
  for (const level of ['log', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockImplementation((...line) => void told?.push(...line.map(String)))
  cloud = await startTestCloud()
})
afterAll(() => cloud?.stop())
beforeEach(async () => {
  told = []
  directory = await mkdtemp(join(tmpdir(), 'quorvex-sign-in-'))
  vendors = await startSignInVendors()
  // Must come before start, which hands the global fetch of that moment to the runtime.
  vi.stubGlobal('fetch', throughVendors(vendors.origin, plainFetch))
  await start()
})
afterEach(async () => {
  await runtime.stop()
  await vendors.stop()
  // The runtime has stopped, so the files are in their final state. codex.json is left out because
  // a test writes it itself, with an access token in plain text.
  const files = (await readdir(directory, { recursive: true, withFileTypes: true })).filter(
    file => file.isFile() && file.name !== 'codex.json',
  )
  // latin1 turns each byte into one character, so encrypted or binary files can be searched like
  // text.
  for (const { parentPath, name } of files) told.push(await readFile(join(parentPath, name), 'latin1'))
  await rm(directory, { recursive: true })
  expect(JSON.stringify(told).includes(TOKEN_MARK)).toBe(false)
  // These keys name accounts inside the app. A vendor must get the real token in their place.
  expect(JSON.stringify(vendors.requests)).not.toContain('quor-oauth:')
})

const start = async (more: Parameters<typeof startTestRuntime>[0] = {}) =>
  (runtime = await startTestRuntime({
    directory,
    origin: cloud.origin,
    requestFetch: fetch,
    signIn: signInSettings,
    ...more,
  }))
/**
 * Stops the old runtime before the new one opens the same directory. Cloud and vendors keep
 * running, so what the new runtime knows of accounts comes from disk.
 */
const restart = (more?: Parameters<typeof start>[0]) => runtime.stop().then(() => start(more))

async function post(path: string, body: object) {
  const reply = (await runtime.ask('POST', path, body)).body
  told.push(reply)
  return reply
}
const step = (name: string, body: object) => post(`/api/desktop/model-oauth/${name}`, body)
const accountsOf = async (provider: string) => (await step('accounts', { provider })).accounts

/**
 * Polls until the wanted state is reached or the flow is no longer pending, and returns that
 * state. A failed flow therefore comes back too, without an exception, and the caller has to look
 * at it. Prompts that may be left blank are answered with an empty value on the way.
 */
const until = ({ requestId }: ModelOAuthFlowState, reached: (state: ModelOAuthFlowState) => unknown) =>
  vi.waitUntil(
    async () => {
      const state: ModelOAuthFlowState = await step('poll', { requestId })
      if (state.prompt?.message.includes('blank')) await answer(state, '')
      return Boolean(reached(state) || !state.pending) && state
    },
    { timeout: 30_000 },
  )
/**
 * Needs a state that carries a prompt, since the answer is matched to the prompt's id.
 */
const answer = ({ requestId, prompt }: ModelOAuthFlowState, value: string) =>
  step('input', { requestId, promptId: prompt!.id, value })
const begin = async (provider: string, more = {}) =>
  until(await step('start', { provider, ...more }), state => state.verificationUri)
/**
 * The condition is never true, so the wait lasts until the flow itself stops pending. The state is
 * read before the cancel, because a cancelled flow can no longer be polled.
 */
async function end(flow: ModelOAuthFlowState) {
  const state = await until(flow, () => false)
  await step('cancel', flow)
  return state
}
/**
 * For sign-ins that should succeed: a failed one has no account, and the caller would get
 * undefined.
 */
async function signIn(provider: string, more = {}) {
  const flow = await begin(provider, more)
  await vendors.browse(flow.verificationUri!)
  return (await end(flow)).account!
}

/**
 * The account's key takes the place of an API key. The account is spread last, so its own fields
 * win over the id and label given here.
 */
const providerOf = ({ providerKey: apiKey, ...account }: PublicModelAccount) => ({
  id: 'mine',
  label: 'Mine',
  apiKey,
  ...account,
})
const use = (account: PublicModelAccount) => post('/api/imagine/providers', providerOf(account))
const providers = async () => (await runtime.ask('GET', '/api/imagine/providers')).body.providers

/** The last event of a model's answer. */
async function generate(modelId: string) {
  const reply = await runtime.request('/api/ai/generate', {
    method: 'POST',
    headers: { origin: runtime.address, 'x-quorvex-workspace': '1' },
    body: JSON.stringify({
      providerId: 'mine',
      modelId,
      context: { messages: [{ role: 'user', content: 'hi', timestamp: 1 }] },
    }),
  })
  const text = await reply.text()
  // This request does not go through post, so its text has to be recorded here to be part of the
  // token search.
  told.push(text)
  // The piece after the last "data: " is the JSON of the final event. A plain JSON reply has no
  // such mark and is parsed whole.
  return JSON.parse(text.trim().split('data: ').at(-1)!)
}
const answered = {
  type: 'done',
  message: {
    content: expect.arrayContaining([expect.objectContaining({ type: 'toolCall', name: 'lookUp' })]),
  },
}

// Each row holds the vendor, the way of signing in, the host and path that the generation must
// reach, and headers that must go with it. The header check is partial, so others may be sent as
// well.
test.each([
  ['codex', 'browser', 'chatgpt.com/backend-api/codex/responses', { 'chatgpt-account-id': 'account' }],
  ['codex', 'device_code', 'chatgpt.com/backend-api/codex/responses', { 'chatgpt-account-id': 'account' }],
  ['anthropic', 'browser', 'api.anthropic.com/v1/messages', { 'x-app': 'cli' }],
  ['xai', 'browser', 'api.x.ai/v1/responses', {}],
  ['kimi-coding', 'browser', 'api.kimi.com/coding/v1/chat/completions', {}],
  [
    'github-copilot',
    'browser',
    'api.individual.githubcopilot.com/v1/messages',
    { 'x-initiator': 'user', 'copilot-integration-id': 'vscode-chat' },
  ],
  [
    'google-gemini-cli',
    'browser',
    'assist.test/v1internal:streamGenerateContent',
    { 'user-agent': 'GeminiCLI/0.66.0' },
  ],
  [
    'google-antigravity',
    'browser',
    'assist.test/v1internal:streamGenerateContent',
    { 'user-agent': 'antigravity/1.4.6' },
  ],
  [
    'workbuddy-cn',
    'browser',
    'www.buddy-cn.test/v2/chat/completions',
    { 'x-user-id': '7', 'x-product': 'SaaS' },
  ],
  [
    'workbuddy-global',
    'browser',
    'www.buddy-global.test/v2/chat/completions',
    { 'x-domain': 'www.buddy-global.test' },
  ],
])('%s by %s: signed in, renewed, used, and refused in the end', async (vendor, method, address, headers) => {
  vendors.lifetime = 30 // each use begins with a refresh
  const account = await signIn(vendor, { method })
  const modelId = account.models[0]!.id
  // The account can be tried before a provider has been saved with it.
  expect(await post('/api/imagine/providers/test', { ...providerOf(account), modelId })).toEqual({
    ok: true,
    text: 'Hello',
  })
  expect(await use(account)).toMatchObject({ ok: true })
  // The listed provider is posted back as the app gave it, less hasKey, so a page can save what it
  // was shown without breaking the link to the account.
  const { hasKey: _, ...listed } = (await providers())[0]
  expect(await post('/api/imagine/providers', listed)).toMatchObject({ ok: true })

  expect(await generate(modelId)).toMatchObject(answered)
  const sent = vendors.requests.at(-1)!
  expect([sent.host + sent.path, sent.headers]).toMatchObject([address, headers])
  if (vendor === 'github-copilot')
    for (const other of COPILOT_MODELS) expect(await generate(other)).toMatchObject(answered)

  vendors.revoke()
  // The credential can no longer be renewed, so generation ends in one error event. The account
  // stays listed and tied to its provider, marked as needing a new login.
  expect(await generate(modelId)).toEqual({ type: 'error', message: SIGN_IN_AGAIN })
  expect(await accountsOf(vendor)).toMatchObject([
    { needsLogin: true, isDefault: true, providerIds: ['mine'] },
  ])
})

test('a refresh is shared, and counts only for the credential that it renewed', async () => {
  vendors.lifetime = 30
  const account = await signIn('codex')
  const modelId = account.models[0]!.id
  await use(account)
  // The token from the sign-in is still the 30-second one and needs a refresh, while the refreshed
  // one will last an hour.
  vendors.lifetime = 3600
  // Both runs start with the same expiring token. A count of 1 shows that the second used the
  // refresh of the first.
  expect(await Promise.all([generate(modelId), generate(modelId)])).toMatchObject([answered, answered])
  expect(vendors.refreshes).toBe(1)

  vendors.revoke()
  await generate(modelId)
  expect(await accountsOf('codex')).toMatchObject([{ needsLogin: true }])
  vendors.lifetime = 30
  // Signing in with replaceKey renews the account under its old key, so the saved provider works
  // again without being edited.
  expect((await signIn('codex', { replaceKey: account.providerKey })).providerKey).toBe(account.providerKey)
  expect(await generate(modelId)).toMatchObject(answered)
  expect(await accountsOf('codex')).toMatchObject([{ needsLogin: false }])

  // The gate holds a refresh open while the provider and its account are removed. When it then
  // succeeds, its result must not bring the account back.
  const gate = Promise.withResolvers<void>()
  vendors.refreshGate = gate.promise
  const waiting = generate(modelId)
  // The shared refresh was the first, the generation after the new sign-in the second, and this
  // one is the third. Waiting for it makes sure that the removal happens in the middle of the
  // refresh.
  await expect.poll(() => vendors.refreshes).toBe(3)
  await post('/api/imagine/providers', { operation: 'remove', id: 'mine' })
  await step('remove-account', account)
  gate.resolve()
  expect(await waiting).toEqual({ type: 'error', message: SIGN_IN_AGAIN })
  expect(await accountsOf('codex')).toEqual([])
})

test('accounts are named, chosen, measured and removed, and belong to the cloud account that signed in', async () => {
  const signInAs = (email: string) => post('/api/imagine/email/verify-code', { email, code: '123456' })
  await signInAs('ann@example.com')
  // The awaits in the array run in order, so the first account becomes the default and the second
  // does not.
  const [first, second] = [await signIn('codex'), await signIn('codex')]
  await use(second)
  // Labels are cut to 60 characters, not refused: 61 go in and 60 are read back after the restart,
  // along with the measured quota.
  await step('label-account', { ...first, label: 'x'.repeat(61) })
  await step('account-usage', first)
  await restart()
  expect(await accountsOf('codex')).toMatchObject([
    {
      label: 'x'.repeat(60),
      isDefault: true,
      inUse: false,
      quota: { windows: [{ usedPercent: 85 }, { windowSeconds: 604_800 }] },
    },
    { label: 'OpenAI Codex 2', isDefault: false, inUse: true },
  ])
  expect(await step('remove-account', second)).toEqual({ error: '正在被配置使用，不能删除' })
  await step('remove-account', first)
  // Removing the default does not promote the account that stays. The place is free, and the next
  // sign-in takes it.
  await signIn('codex')
  expect(await accountsOf('codex')).toMatchObject([{ isDefault: false }, { isDefault: true }])

  const { models } = await post('/api/imagine/providers/models', providerOf(second))
  expect(models).toMatchObject([{ id: 'gpt-5.6-luna', reasoning: true }, { id: 'brand-new' }])

  await post('/api/imagine/logout', {})
  await signInAs('bob@example.com')
  // The provider is still listed for the other cloud account, but without a key, as the model
  // account behind it belongs to the first.
  expect(await providers()).toMatchObject([{ id: 'mine', hasKey: false }])
  expect((await generate('gpt-5.6-luna')).message).toBe(SIGN_IN_AGAIN)
  for (const name of ['default-account', 'label-account', 'remove-account', 'account-usage'])
    expect(await step(name, second)).toEqual({ error: 'OAuth 账号不存在，请重新登录' })
  // A save made under the second cloud account must not drop the first one's link to its model
  // account, which the last generation checks.
  await post('/api/imagine/providers', {
    id: 'other',
    label: 'Other',
    apiUrl: 'http://localhost',
    apiKey: 'k',
  })

  await post('/api/imagine/logout', {})
  await signInAs('ann@example.com')
  expect(await generate('gpt-5.6-luna')).toMatchObject(answered)
})

test('with its port taken, a sign-in takes the pasted address, but not that of another', async () => {
  // Holds the port that the sign-in would listen on, so the browser's return cannot reach the app
  // and its address has to be pasted.
  const squatter = createServer().listen(1455, '127.0.0.1')
  await once(squatter, 'listening')
  try {
    for (const forged of [true, false]) {
      const flow = await begin('codex')
      const back = (await vendors.approve(flow.verificationUri!))!
      // The forged round changes "state=abc" to "state=xabc". The state then no longer matches the
      // flow, and the sign-in must fail.
      await answer(flow, forged ? back.replace('state=', 'state=x') : back)
      expect((await end(flow)).error).toBe(forged ? FAILED : undefined)
    }
  } finally {
    squatter.close()
  }
})

test('a stranger at the port is turned away, a refusal ends the sign-in, and every end frees the port', async () => {
  // A refused connection becomes the word "closed", so an open and a closed port can be compared
  // in the same way.
  const knock = () =>
    fetch('http://127.0.0.1:1455/auth/callback?state=guess&code=c').then(
      ({ status }) => status,
      () => 'closed',
    )
  let flow = await begin('codex')
  // The wrong state is answered with 400 and leaves the flow alive, since the vendor's own return
  // is still received below.
  expect(await knock()).toBe(400)
  vendors.refusing = true
  expect(await (await vendors.browse(flow.verificationUri!))!.text()).toContain('登录失败')
  expect((await end(flow)).error).toBe(FAILED)
  expect(await knock()).toBe('closed')

  flow = await begin('codex')
  await step('cancel', flow)
  expect(await knock()).toBe('closed')
  expect(await step('poll', flow)).toEqual({ error: 'OAuth 登录已结束，请重试' })

  // Five unfinished sign-ins may wait at once and the sixth is refused. The restart has to end
  // them all, or the port would stay open.
  for (let count = 0; count < 5; count++) await begin('codex')
  expect(await step('start', { provider: 'codex' })).toEqual({ error: '请先取消其他 OAuth 登录' })
  await restart()
  expect(await knock()).toBe('closed')
})

test('Google asks for a project where the account has none', async () => {
  vendors.project = 'my-company'
  // The first name is not accepted and ends the flow. The second has spaces around it, and the
  // request checked below carries the trimmed "my-company".
  for (const named of ['no', ' my-company ']) {
    const flow = await begin('google-gemini-cli')
    await vendors.browse(flow.verificationUri!)
    await answer(await until(flow, ({ prompt }) => prompt), named)
    const { account, error } = await end(flow)
    expect(error).toBe(named === 'no' ? FAILED : undefined)
    // The failed round has no account to use.
    if (!account) continue
    await use(account)
    await generate(account.models[0]!.id)
  }
  expect(vendors.requests.at(-1)!.fields).toMatchObject({
    project: 'my-company',
    request: { contents: [{ role: 'user' }] },
  })

  // Without sign-in settings one vendor is listed as not configured, and starting at another is
  // refused as unsupported.
  await restart({ signIn: undefined })
  expect(await step('accounts', { provider: 'google-gemini-cli' })).toMatchObject({ configured: false })
  expect(await step('start', { provider: 'workbuddy-cn' })).toEqual({ error: 'OAuth 登录方式不受支持' })
})

test('an older Codex file is taken over once, and an unreadable file gives way to the next sign-in', async () => {
  const folder = join(directory, 'oauth')
  const old = {
    id: 'old',
    chatgptAccountId: 'a',
    accessToken: vendorToken,
    refreshToken: 'r',
    email: 'ann@old.test',
  }
  await mkdir(folder, { recursive: true })
  await writeFile(join(folder, 'codex.json'), JSON.stringify({ accounts: [old] }))
  await restart()
  // The key of an account taken over is built from its old id: "old" becomes quor-oauth:codex:old.
  const providerKey = 'quor-oauth:codex:old'
  expect(await accountsOf('codex')).toMatchObject([{ providerKey, label: 'ann@old.test' }])
  const { apiUrl, models } = await signIn('codex', { replaceKey: providerKey })
  await post('/api/imagine/providers', { id: 'mine', label: 'Old', apiUrl, apiKey: providerKey, models })
  expect(await providers()).toMatchObject([{ oauthProvider: 'codex' }])
  expect(await generate(models[0]!.id)).toMatchObject(answered)
  await post('/api/imagine/providers', { operation: 'remove', id: 'mine' })
  await step('remove-account', { providerKey })
  // codex.json is still in the folder, so this restart shows that a removed account is not taken
  // over a second time.
  await restart()
  expect(await accountsOf('codex')).toEqual([])

  await rm(join(folder, 'codex.json'))
  await writeFile(join(folder, 'models.enc'), 'damaged')
  // Models system storage that is present but cannot be used at the moment.
  const locked = { available: async () => false, encrypt: vi.fn(), decrypt: vi.fn() }
  await restart({ credentialProtection: 'system', getSafeStorage: () => locked })
  expect(await step('start', { provider: 'codex' })).toEqual({ error: '系统凭证保护暂不可用' })
  // The refusal comes before anything is written: the damaged file keeps its name and no second
  // file appears.
  expect(await readdir(folder)).toEqual(['models.enc'])
  await restart()
  expect(await step('accounts', { provider: 'codex' })).toEqual({ error: 'OAuth 账号无法读取，请重新登录' })
  // The next sign-in moves the damaged file aside under a name with "unreadable" and starts a new
  // one, so the old bytes are kept.
  await signIn('codex')
  expect(await readdir(folder)).toEqual(['models.enc', expect.stringContaining('unreadable')])
})
