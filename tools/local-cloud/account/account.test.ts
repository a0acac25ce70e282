/*
 * Exercises the account and feedback endpoints over HTTP against one cloud, started once and
 * shared by the tests. Its data stays from test to test, so each uses addresses of its own, and
 * the first restarts it midway, so they can't run at the same time. Requests through `user` belong
 * to a session, while `post` asks as a stranger.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { askCloud, signIn, startTestCloud, type TestCloud } from '#tools/local-cloud/testing'

let cloud: TestCloud
beforeAll(async () => void (cloud = await startTestCloud()))
afterAll(() => cloud.stop())

const post = (path: string, body: object) => askCloud(cloud, `/api/imagine/${path}`, body)

test('an account keeps its workspace, its password and its port over a restart', async () => {
  const user = await signIn(cloud, 'ann@example.com')
  const { origin } = cloud
  const changed = await user.ask('POST', '/api/imagine/password', { newPassword: 'correct horse' })
  // The password change gave the session a new token, so the next request, still made with the old
  // state, is refused with 403. The name therefore stays as it was, which the last comparison
  // relies on.
  expect(changed.session.csrf).not.toBe(user.session.csrf)
  expect((await user.ask('POST', '/api/imagine/profile', { name: 'Ann' })).httpStatus).toBe(403)

  await cloud.crashAndRestart()
  expect(cloud.origin).toBe(origin)
  // The capitals are deliberate: the address is lowercased on input and must find the same
  // account.
  const login = (password: string) => post('login-password', { email: 'Ann@Example.com', password })
  expect((await login('wrong')).status).toBe(401)
  const reply = await login('correct horse')
  expect(reply.headers.getSetCookie()[0]).toMatch(/^quor_session=\w+;/)
  const { session } = (await reply.json()) as typeof user
  expect(session.user).toEqual({ ...user.session.user, hasPassword: true })
})

// The reset row has the right code and a password of just 8 characters, so it gets as far as the
// missing account. Logout is refused because it isn't open to strangers.
test.each([
  ['email/verify-code', { email: 'bob@example.com', code: '000000' }, 422, '验证码错误或已过期'],
  ['email/request-code', { email: 'nobody' }, 422, '请输入有效的邮箱地址'],
  [
    'password/reset',
    { email: 'ghost@example.com', code: '123456', password: '12345678' },
    404,
    '该邮箱尚未注册',
  ],
  ['logout', {}, 401, '登录已过期，请重新登录'],
])('%s with %j is refused', async (path, body, status, error) => {
  const reply = await post(path, body)
  expect([reply.status, await reply.json()]).toEqual([status, { error }])
})

test('a session that ended elsewhere is gone; one that was moved shows the other account', async () => {
  const user = await signIn(cloud, 'cat@example.com')
  const email = async () => (await user.ask('GET', '/api/imagine/session')).session?.user.email
  await cloud.control('switch', { email: 'cat@example.com', to: 'dog@example.com' })
  expect(await email()).toBe('dog@example.com')
  await cloud.control('expire', { email: 'dog@example.com' })
  // The session route still answers a stranger, with a null session; the ledger route below
  // refuses with 401.
  expect(await email()).toBeUndefined()
  expect((await user.ask('GET', '/api/imagine/ledger')).httpStatus).toBe(401)
})

test('feedback is answered after a while, counts as unread until opened, and can be deleted', async () => {
  const user = await signIn(cloud, 'eve@example.com')
  const context = { appVersion: '1.0.0', platform: 'linux', os: 'linux', locale: 'zh-CN' }
  const attachments = [{ name: 'dot.png', mime: 'image/png', data: Buffer.from('dot').toString('base64') }]
  const thread = await user.ask('POST', '/api/imagine/feedback', {
    ...{ title: 'Hello', body: 'It works', category: 'question', context, attachments },
  })
  const path = `/api/imagine/feedback/${thread.id}`
  const file = await user.send('GET', `${path}/attachments/${thread.files[0].id}`)
  expect(await file.text()).toBe('dot')

  const list = () => user.ask('GET', '/api/imagine/feedback?status=open')
  // The answer falls due 3 seconds after creation, so nothing is unread yet.
  expect(await list()).toMatchObject({ unread: 0, items: [{ comments: 0 }] })
  // Listing is itself what writes a due answer, so polling makes it appear. The poll's timeout
  // must exceed those 3 seconds.
  await expect.poll(list, { interval: 200 }).toMatchObject({ unread: 1, items: [{ comments: 1 }] })
  expect((await user.ask('GET', path)).thread).toMatchObject([{ author: 'admin' }])
  expect((await list()).unread).toBe(0)

  const stranger = await signIn(cloud, 'mallory@example.com')
  // Another user's thread looks the same as a missing one.
  expect((await stranger.ask('GET', path)).httpStatus).toBe(404)
  expect(await user.ask('DELETE', path)).toMatchObject({ ok: true })
  expect((await list()).items).toEqual([])
})
