/*
 * Tests the account routes from outside: a real runtime talks to a test cloud, and the tests send
 * it requests as the page would. The cloud serves the whole file while the runtime is started anew
 * for each test, so what a test changes at the cloud can still be there for the next. Two shared
 * switches, lost and gate, act inside the runtime's fetch to imitate a broken connection and a
 * late answer.
 */
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { startTestRuntime } from '#runtime/start-test-runtime'
import { type TestCloud, startTestCloud } from '#tools/local-cloud/testing'

let cloud: TestCloud
/**
 * Outlives the runtime of a single test, so a test that sets it must set it back.
 */
let lost = false
/** What answers to the ledger wait for. */
let gate: Promise<unknown> = Promise.resolve()
let runtime: Awaited<ReturnType<typeof startTestRuntime>>
beforeAll(async () => {
  vi.stubEnv('QUOR_ALLOW_INSECURE_CLOUD_ORIGIN', '1')
  cloud = await startTestCloud()
})
// The optional call covers a cloud that failed to start, when the variable is still undefined.
afterAll(() => cloud?.stop())
beforeEach(async () => {
  const requestFetch: typeof fetch = async (...request) => {
    // A local port where nothing is expected to listen gives a genuine connection error, of the
    // kind that nameLostConnection has to recognise.
    const reply = await (lost ? fetch('http://127.0.0.1:1/') : fetch(...request))
    // The cloud has already answered here. Holding the reply back lets a change of account fall
    // between request and result.
    if (reply.url.endsWith('/ledger')) await gate
    return reply
  }
  runtime = await startTestRuntime({ origin: cloud.origin, requestFetch })
})
afterEach(() => runtime.stop())

/**
 * Parses every reply as JSON, so files have to be fetched with runtime.request directly, as the
 * picture below is.
 */
async function ask(method: 'GET' | 'POST' | 'PUT' | 'DELETE', path: string, body?: unknown) {
  const reply = await runtime.request(path, {
    method,
    headers: { origin: runtime.address, 'x-quorvex-workspace': '1' },
    body: body === undefined ? undefined : JSON.stringify(body),
  })
  return { status: reply.status, body: await reply.json() }
}
const signIn = (email = 'ann@example.com') =>
  ask('POST', '/api/imagine/email/verify-code', { email, code: '123456' })

test('signed out, the page finds a local session and the public configuration', async () => {
  const { body } = await ask('GET', '/api/imagine/session?fresh=1')
  expect(body.session).toMatchObject({ csrf: expect.any(String), user: { id: 'local' } })
  expect((await ask('GET', '/api/imagine/config')).body).toMatchObject({
    session: null,
    registrationEnabled: true,
    textModels: expect.arrayContaining([expect.objectContaining({ id: 'gpt-6.1-sol' })]),
  })
  // Configuration is forwarded anonymously while nobody is signed in; the ledger is not.
  expect((await ask('GET', '/api/imagine/ledger')).status).toBe(401)
})

test('a user signs in, renames, changes the password and can go on working', async () => {
  expect(
    await ask('POST', '/api/imagine/email/verify-code', { email: 'ann@example.com', code: '1' }),
  ).toEqual({
    status: 422,
    body: { error: '验证码错误或已过期' },
  })
  expect((await signIn()).status).toBe(200)
  const status = await ask('GET', '/api/desktop/status')
  expect(status.body.cloud).toMatchObject({ state: 'online', account: { email: 'ann@example.com' } })

  await ask('POST', '/api/imagine/profile', { name: '安' })
  await ask('POST', '/api/imagine/password', { currentPassword: '', newPassword: 'a new password' })
  // Comes after the change of password, so it succeeds only if the runtime goes on with the
  // session which that change returned.
  const thread = await ask('POST', '/api/imagine/feedback', {
    title: '标题',
    body: '正文',
    category: 'bug',
    context: { appVersion: '1', platform: 'linux', os: 'Linux', locale: 'en' },
    attachments: [{ name: 'a.png', mime: 'image/png', data: 'iVBORw0KGgo=' }],
  })
  expect(thread.status).toBe(200)
  const [file] = thread.body.files
  const picture = await runtime.request(`/api/imagine/feedback/${thread.body.id}/attachments/${file.id}`)
  expect(picture.headers.get('content-type')).toBe('image/png')
  // Twelve Base64 characters with one padding sign hold 12 / 4 * 3 - 1 = 8 bytes.
  expect((await picture.arrayBuffer()).byteLength).toBe(8)

  expect((await ask('GET', '/api/imagine/session')).body.session.user.name).toBe('安')
  expect((await ask('POST', '/api/desktop/logout', {})).status).toBe(200)
  expect(
    (await ask('POST', '/api/desktop/login', { email: 'ann@example.com', password: 'a new password' }))
      .status,
  ).toBe(200)
})

test('points that change elsewhere are noticed without being asked for', async () => {
  await signIn()
  const points = async () => (await ask('GET', '/api/desktop/status')).body.cloud.account.points
  const before = await points()
  await cloud.control('credits', { email: 'ann@example.com', text: '50' })
  // The status route starts a refresh but answers without waiting for it, so the first poll may
  // still show the old number.
  await expect.poll(points).toBe(before + 50)
})

test('a session that the service ended signs the page out once, then counts as signed out', async () => {
  await signIn('bob@example.com')
  await cloud.control('expire', { email: 'bob@example.com' })
  // With fresh, the route waits for the refresh and answers 401 if an account was known and the
  // refresh fails. After that no account is left, the same check is passed over, and the local
  // user is returned.
  expect(await ask('GET', '/api/imagine/session?fresh=1')).toEqual({
    status: 401,
    body: { error: '登录已过期，请重新登录' },
  })
  expect((await ask('GET', '/api/imagine/session?fresh=1')).body.session.user.id).toBe('local')
})

test('an answer that comes after a change of account is ignored', async () => {
  await signIn()
  // Deliberately not awaited: the ledger's answer waits for this sign-in, and by then the account
  // is no longer the one the request began with.
  gate = signIn('bob@example.com')
  expect(await ask('GET', '/api/imagine/ledger')).toEqual({
    status: 409,
    body: { error: '账号已切换，这次结果已忽略' },
  })
})

test('without a connection the user is told so, and stays signed in', async () => {
  await signIn()
  lost = true
  expect(await ask('GET', '/api/imagine/ledger')).toEqual({
    status: 503,
    body: { error: '暂时连接不上Quorvex，请检查网络后重试' },
  })
  lost = false
  // Works without another sign-in, which shows that the lost connection left the session alone.
  expect((await ask('GET', '/api/imagine/ledger')).status).toBe(200)
})

test('the page’s settings come back as they were stored', async () => {
  expect((await ask('GET', '/api/imagine/app-settings')).body).toEqual({ ok: true, settings: null })
  const settings = { ui: { theme: 'dark' } }
  await ask('PUT', '/api/imagine/app-settings', { settings })
  expect((await ask('GET', '/api/imagine/app-settings')).body).toEqual({ ok: true, settings })
})
