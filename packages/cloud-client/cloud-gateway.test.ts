/*
 * Runs `CloudGateway` against a real HTTP server on this machine, with a variable standing in for
 * the credential file. Each test writes answers by path, signs in through the gateway, and then
 * compares errors, account state, the stored text and the requests that arrived. Answers, requests
 * and disk are shared by the whole file, so they are reset before each test. Promises that hold
 * back an answer fix the order in which overlapping requests finish.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { openServer } from '#tests/support/open-server'
import { CloudGateway, type CloudGatewayOptions } from './cloud-gateway.ts'
import type { CredentialFile } from './session-writer.ts'

/**
 * A string `body` is sent as it stands, which allows broken JSON and HTML; anything else is
 * serialized. `cookie` is just the value, and `wait` holds the reply back until it resolves.
 */
type Answer = { status?: number; body?: unknown; cookie?: string; wait?: Promise<void> }
type Seen = { path: string; headers: IncomingMessage['headers'] }

/** A cloud whose answers each test writes down, by path. */
let answers: Record<string, Answer>
let seen: Seen[]
const server = createServer(async (request: IncomingMessage, response: ServerResponse) => {
  const path = request.url ?? ''
  // Noted before the wait, so a test can tell that a request has arrived while its answer is still
  // held.
  seen.push({ path, headers: request.headers })
  const {
    status = 200,
    body = {},
    cookie,
    wait,
  } = answers[path] ?? { status: 404, body: { error: '没有这条' } }
  await wait
  response.writeHead(status, cookie ? { 'set-cookie': `quor_session=${cookie}; Path=/` } : {})
  response.end(typeof body === 'string' ? body : JSON.stringify(body))
})

/**
 * Null means that there is no credential file.
 */
let disk: string | null
/**
 * Encryption leaves the text readable here, so tests can look for an account or a cookie in
 * `disk`.
 */
const storage: CredentialFile = {
  exists: () => disk !== null,
  restore: async () => ({ result: disk ?? '', shouldReEncrypt: false }),
  encrypt: async text => Buffer.from(text),
  commit: bytes => void (disk = Buffer.from(bytes).toString()),
  committed: () => {},
  discard: () => {},
  clear: () => void (disk = null),
}

const session = (id: string) => ({ session: { csrf: `csrf-${id}`, user: { workspaceKey: id } } })
/**
 * Set by the first `beforeEach`; `gateway` reads it when called, so it can be used only once a
 * test is running.
 */
let origin: string
const gateway = (options: Partial<CloudGatewayOptions> = {}) =>
  new CloudGateway({ storage, origin, ...options })
const signedIn = async (options?: Partial<CloudGatewayOptions>) => {
  const cloud = gateway(options)
  await cloud.login({ email: 'a@b.c', password: 'right' })
  return cloud
}

beforeEach(async () => {
  // The test server speaks plain HTTP, which the gateway's constructor refuses without this
  // permission.
  vi.stubEnv('QUOR_ALLOW_INSECURE_CLOUD_ORIGIN', '1')
  disk = null
  seen = []
  answers = {
    '/api/imagine/login-password': { body: session('ann'), cookie: 'one' },
    '/api/imagine/logout': {},
    '/api/thing': { body: { thing: 1 } },
  }
  // One server serves the whole file: later tests find the origin set and don't open another.
  origin ||= await openServer(server)
  // Vitest runs a function returned from `beforeEach` as the cleanup after that test.
  return () => vi.unstubAllEnvs()
})
afterAll(() => server.closeAllConnections())

test('a sign-in is sent along, kept on disk and taken up at the next start', async () => {
  const cloud = await signedIn()
  // The revision goes from 0 to 1 because a sign-in raises it once, when it begins.
  expect(cloud).toMatchObject({ account: 'ann', status: 'online', authRevision: 1 })
  cloud.setLanguage('ja-JP,en;q=0.5')
  await cloud.json('/api/thing', { method: 'POST', body: {} })
  expect(seen.at(-1)?.headers).toMatchObject({
    cookie: 'quor_session=one',
    'x-csrf-token': 'csrf-ann',
    'accept-language': 'ja-JP',
    origin,
  })
  // A second gateway on the same storage plays the next start. It takes the account from disk, and
  // the last one refuses the record because its origin differs.
  const next = gateway()
  expect(await next.restore()).toBe(true)
  expect(next.account).toBe('ann')
  expect(await gateway({ origin: 'https://elsewhere.test' }).restore()).toBe(false)
})

// The two cases meet different guards. Asked before the sign-in, the request holds revision 1 and
// finds 2. Asked during it, the request already holds revision 2, so only the comparison of
// accounts, ann against bob, can drop the answer.
test.each(['before', 'during'])(
  'an answer to what was asked %s a change of account is dropped',
  async when => {
    const cloud = await signedIn()
    const [slow, signIn] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
    answers['/api/thing'] = { body: { thing: 'ann’s' }, wait: slow.promise }
    answers['/api/imagine/login-password'] = { body: session('bob'), cookie: 'two', wait: signIn.promise }
    const change = when === 'during' && cloud.login({})
    const late = cloud.json('/api/thing')
    // The request has to be at the server before the account changes; its answer is let go only
    // after the change.
    await expect.poll(() => seen.map(({ path }) => path)).toContain('/api/thing')
    signIn.resolve()
    await (change || cloud.login({}))
    slow.resolve()
    const error = await late.catch((reason: unknown) => reason)
    expect(error).toMatchObject({ message: '账号已切换，这次结果已忽略' })
    // after a submission, a status would read as the cloud’s refusal
    expect(error).not.toHaveProperty('status')
    expect(cloud.account).toBe('bob')
  },
)

test('a 401 signs out, on disk too; one for an older cookie does not', async () => {
  const cloud = await signedIn()
  const slow = Promise.withResolvers<void>()
  answers['/api/old'] = { status: 401, wait: slow.promise }
  const late = cloud.json('/api/old')
  // The cookie goes from `one` to `rotated` while `/api/old` still waits. Its 401 then speaks of a
  // cookie no longer in use: the caller gets the error, but the session stays.
  answers['/api/thing'] = { cookie: 'rotated' }
  await cloud.json('/api/thing')
  slow.resolve()
  await expect(late).rejects.toMatchObject({ status: 401 })
  expect(cloud.account).toBe('ann')

  answers['/api/thing'] = { status: 401, body: { error: '过期' } }
  await expect(cloud.json('/api/thing')).rejects.toMatchObject({
    status: 401,
    message: '登录已过期，请重新登录',
  })
  expect(cloud).toMatchObject({ account: '', status: 'login-required', authenticationExpired: true })
  expect(disk).toBeNull()
})

test('a switch waits for the page to save, and leaves the old account when that fails', async () => {
  let save: () => Promise<void> = async () => {}
  // `save` is looked up at each switch, so the first sign-in passes with the empty version and the
  // next one meets the failing version set below.
  const cloud = await signedIn({ changeSession: apply => save().then(apply) })
  answers['/api/imagine/login-password'] = { body: session('bob'), cookie: 'two' }
  save = async () => {
    // While the window saves, the switch counts as under way, and signed-in requests are turned
    // away with 409 before they reach the network.
    await expect(cloud.request('/api/thing')).rejects.toMatchObject({ status: 409 })
    throw new Error('not saved')
  }
  await expect(cloud.login({})).rejects.toThrow('not saved')
  // `apply` never ran, so memory and disk still hold ann, and the failed switch no longer counts
  // as running.
  expect(cloud).toMatchObject({ account: 'ann', sessionChanging: false })
  expect(disk).toContain('ann')
})

test('a session that ends while the page can’t save leaves it its account, and signing in again goes on there', async () => {
  let canSave = true
  const changes: boolean[] = []
  const onSessionChange = vi.fn()
  const cloud = await signedIn({
    onSessionChange,
    async changeSession(apply, lapsed) {
      changes.push(lapsed)
      if (!canSave) throw new Error('not saved')
      apply()
    },
  })
  canSave = false
  answers['/api/thing'] = { status: 401, body: { error: '过期' } }
  await expect(cloud.json('/api/thing')).rejects.toMatchObject({ status: 401 })
  // The request doesn't wait for the session to be cleared, so the test polls until the failed
  // switch is over.
  await expect.poll(() => cloud.sessionChanging).toBe(false)
  expect(cloud.view()).toMatchObject({ account: { workspaceKey: 'ann' }, expired: true })
  // The stored session goes before the window is asked to save, so it is gone from disk even
  // though the page keeps its account.
  expect([cloud.signedIn, disk]).toEqual([false, null])

  // somebody else gets the page only once it has saved
  answers['/api/imagine/login-password'] = { body: session('bob'), cookie: 'two' }
  await expect(cloud.login({})).rejects.toThrow('not saved')
  expect(cloud.view()).toMatchObject({ account: { workspaceKey: 'ann' }, expired: true })

  answers['/api/imagine/login-password'] = { body: session('ann'), cookie: 'three' }
  answers['/api/thing'] = { body: { thing: 1 } }
  // The same account signing in again skips `changeSession`, which is why this succeeds while
  // `canSave` is still false.
  await cloud.login({})
  expect(cloud.view()).toMatchObject({ account: { workspaceKey: 'ann' }, expired: false })
  expect(await cloud.json('/api/thing')).toEqual({ thing: 1 })
  expect(disk).toContain('three')
  // The entries are ann's sign-in, the lapse after the 401 and bob's failed attempt; ann's return
  // adds none. `onSessionChange` ran just for the first, since the next two never applied and the
  // return goes on with the same page.
  expect(changes).toEqual([false, true, false])
  expect(onSessionChange).toHaveBeenCalledOnce()
})

test('session checks at the same time share one request, which ends when all have left', async () => {
  const cloud = await signedIn()
  const slow = Promise.withResolvers<void>()
  answers['/api/imagine/session'] = { body: session('ann'), wait: slow.promise }
  const impatient = new AbortController()
  const checks = [cloud.refresh({ signal: impatient.signal }), cloud.refresh(), cloud.refresh()]
  // Only the first caller leaves. The other two keep the shared request alive, so the held answer
  // still reaches them.
  impatient.abort()
  await expect(checks[0]).rejects.toThrow()
  slow.resolve()
  expect(await checks[1]).toMatchObject({ user: { workspaceKey: 'ann' } })
  expect(seen.filter(({ path }) => path === '/api/imagine/session')).toHaveLength(1)

  // A null session is an answer, not an error: `refresh` clears the account before it returns
  // null.
  answers['/api/imagine/session'] = { body: { session: null } }
  expect(await cloud.refresh()).toBeNull()
  expect(cloud.account).toBe('')
})

test('a sign-out can’t be undone by a write that was queued before it', async () => {
  const cloud = await signedIn()
  cloud.session = { ...cloud.session!, csrf: 'new' }
  // Not awaited, because `logout` must raise the revision while this write is still pending. The
  // write then resolves as `superseded` instead of failing.
  const queued = cloud.persist()
  await cloud.logout()
  expect(await queued).toBe('superseded')
  expect(disk).toBeNull()
})

// A blank `error` gives way to `message`, and one that isn't text to a general sentence.
// `activeRequestId` is kept even when null. Both unreadable replies with status 200 become 502,
// but JSON that breaks off gets other words than a page, as the operation may have gone through.
test.each([
  [
    { status: 402, body: { error: ' ', message: '积分不足' } },
    { status: 402, message: '积分不足' },
  ],
  [
    { status: 409, body: { error: 'x', activeRequestId: null } },
    { status: 409, activeRequestId: null },
  ],
  [
    { status: 500, body: { error: ['list'] } },
    { status: 500, message: '请求失败，请稍后重试' },
  ],
  [
    { status: 200, body: '{"requestId":' },
    { status: 502, message: '返回内容无法识别，请稍后查看操作结果。' },
  ],
  [
    { status: 200, body: '<html>' },
    { status: 502, message: '服务暂时不可用，请稍后重试' },
  ],
])('reply %j becomes an error', async (answer, error) => {
  const cloud = await signedIn()
  answers['/api/thing'] = answer
  await expect(cloud.json('/api/thing')).rejects.toMatchObject(error)
})

/**
 * Besides HTML, plain text and an empty body, these include valid JSON that is no object: a list,
 * a string and null.
 */
const pages = ['<!doctype html><title>Forbidden</title>', 'Unauthorized', '', '[]', '"no"', 'null']

test('only the cloud’s own JSON refuses anything or ends the session, not what something on the way answers', async () => {
  const cloud = await signedIn()
  // A 401 with such a body makes the gateway ask for the session; this answer confirms ann, so she
  // stays signed in.
  answers['/api/imagine/session'] = { body: session('ann') }
  for (const status of [400, 401, 402, 403, 404, 409, 410, 422, 429, 451, 500, 502, 503, 504])
    for (const body of pages) {
      answers['/api/thing'] = { status, body }
      const error = { status: 502, message: '服务暂时不可用，请稍后重试' }
      await expect(cloud.json('/api/thing')).rejects.toMatchObject(error)
      // Status and body stand on both sides so that a failure names the pair, out of 84, that
      // caused it.
      expect([status, body, cloud.account]).toEqual([status, body, 'ann'])
    }
  answers['/api/thing'] = { status: 401, body: { error: '登录已过期，请重新登录' } }
  await expect(cloud.json('/api/thing')).rejects.toMatchObject({ status: 401 })
  expect(cloud.account).toBe('')
})

test.each(pages)(
  'a service that says no more than %j with its 401 ends the session with the second',
  async body => {
    const refused = { status: 401, body }
    // Sign-in still works, while the request, the question that follows a doubtful 401 and the
    // sign-out are all refused alike.
    answers['/api/thing'] = answers['/api/imagine/session'] = answers['/api/imagine/logout'] = refused
    for (const ask of [
      (cloud: CloudGateway) => cloud.json('/api/thing'),
      (cloud: CloudGateway) => cloud.refresh(),
    ]) {
      const cloud = await signedIn()
      seen = []
      await expect(Promise.all([ask(cloud), ask(cloud)])).rejects.toMatchObject({ status: 401 })
      await expect.poll(() => cloud.view()).toMatchObject({ account: null, expired: true })
      expect(disk).toBeNull()
      // Two calls to `/api/thing` may take three requests, since both share one second question.
      // Two refreshes share their first request as well.
      expect(seen.length).toBeLessThan(4)
    }
    const cloud = await signedIn()
    // `logout` takes a 401 as being signed out already, so it resolves instead of failing.
    await cloud.logout()
    expect([cloud.account, disk]).toEqual(['', null])

    const other = await signedIn()
    // The second question can also settle the doubt with a null session; that ends the session
    // just as another 401 does.
    answers['/api/imagine/session'] = { body: { session: null } }
    await expect(other.json('/api/thing')).rejects.toMatchObject({ status: 401 })
    expect(other.account).toBe('')
  },
)

// On these routes the bare status is believed, whatever the body. The same 404 and 410 from
// `/api/thing` become 502 in the test further up.
test.each([
  ['POST', '/api/imagine/desktop/references/a.png', 404],
  ['GET', '/api/imagine/generation/one', 410],
])('%s %s needs no words with its %i', async (method, path, status) => {
  const cloud = await signedIn()
  for (const body of pages) {
    answers[path] = { status, body }
    await expect(cloud.json(path, { method })).rejects.toMatchObject({ status })
  }
})

test('null stands for what is absent, but not in a price quote', async () => {
  const cloud = await signedIn()
  const quote = { points: 4, until: null }
  answers['/api/thing'] = { body: { summary: null, items: [null, { reason: null, delta: -4 }], quote } }
  // Null members are dropped, but a null in a list stays and keeps the positions of the others.
  // `toStrictEqual` matters here: `toEqual` would also accept a key left behind as undefined.
  expect(await cloud.json('/api/thing')).toStrictEqual({ items: [null, { delta: -4 }], quote })
})

test('an answer without an end is broken off', async () => {
  const endless = async () => {
    const piece = new Uint8Array(1024 * 1024).fill(32)
    // `pull` adds a piece whenever the reader wants more and never closes the stream, so the
    // reading side has to give up by itself.
    return new Response(new ReadableStream({ pull: stream => stream.enqueue(piece) }))
  }
  await expect(
    gateway({ requestFetch: endless }).json('/api/thing', { anonymous: true }),
  ).rejects.toMatchObject({
    status: 502,
  })
})

test('the window that saves before an ended session goes may wait for the answer that has ended it', async () => {
  let ending: Promise<unknown> = Promise.resolve()
  // The switch waits for the very request that caused it. If that request waited for the switch in
  // turn, neither would finish. It applies on either outcome, because `ending` rejects.
  const cloud = await signedIn({ changeSession: apply => ending.then(apply, apply) })
  answers['/api/thing'] = { status: 401, body: { error: '登录已过期，请重新登录' } }
  ending = cloud.json('/api/thing')
  await expect(ending).rejects.toMatchObject({ status: 401 })
  await expect.poll(() => cloud.account).toBe('')
})

// In order: plain HTTP to another host despite the permission, plain HTTP to this machine without
// it, a user name in the address, and a scheme other than HTTP.
test.each([
  ['http://example.test', '1'],
  ['http://127.0.0.1:1', ''],
  ['https://user@example.test', '1'],
  ['ftp://127.0.0.1', '1'],
])('the service address %s is refused (insecure allowed: %j)', (address, allowed) => {
  vi.stubEnv('QUOR_ALLOW_INSECURE_CLOUD_ORIGIN', allowed)
  expect(() => gateway({ origin: address })).toThrow('服务地址不安全')
})

test('nothing leaves for another origin or an unlisted file', async () => {
  const cloud = await signedIn()
  const before = seen.length
  // The third path starts under `/api/` but resolves to `/secret`, so a check of its prefix alone
  // wouldn't catch it.
  for (const path of ['https://evil.test/api/x', '//evil.test/api/x', '/api/../secret', '/images']) {
    await expect(cloud.request(path)).rejects.toThrow('请求地址无效')
  }
  for (const path of ['/api/thing', '/showcase/../api/thing', '/landing/film-a/b.webp']) {
    await expect(cloud.publicFile(path)).rejects.toThrow('灵感库文件地址无效')
  }
  // The count hasn't moved since the sign-in: each refusal came before anything was sent to this
  // server.
  expect(seen).toHaveLength(before)
})
