/*
 * Starts the desktop app as real processes and checks how it saves, ends, crashes and starts
 * again. One desk serves nearly all tests, so page storage and sign-in carry over from one to the
 * next; tests that count saves therefore read the count first and compare with it. Apps still
 * running are ended after each test. Questions to the user are answered by the test and recorded,
 * so their number and wording can be checked.
 */
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { openTestDesk, type StartOptions, type TestApp, type TestDesk } from '#tests/support/app'

let desk: TestDesk
beforeAll(async () => {
  desk = await openTestDesk()
})
afterEach(() => desk.endApps())
afterAll(() => desk[Symbol.asyncDispose]())

/** The page's unsaved work: a save handler that keeps what it saves where the next start finds it. */
async function workInPage({ page }: TestApp, save: 'slowly' | 'never' | 'failing') {
  await page.evaluate(how => {
    window.quorDesktop!.registerSaveHandler(async () => {
      if (how === 'failing') throw new Error('Disk full')
      // With 'slowly' the promise resolves after 300 ms. With 'never' nothing calls resolve, so
      // the save stays pending for good.
      await new Promise(resolve => how === 'slowly' && setTimeout(resolve, 300))
      // A missing value counts as 0, so each finished save adds exactly one.
      localStorage.savedWork = String(Number(localStorage.savedWork ?? 0) + 1)
    })
  }, save)
}

const savedWork = ({ page }: TestApp) => page.evaluate(() => Number(localStorage.savedWork ?? 0))
/**
 * The call is not awaited, because the page may be gone before an answer could come back.
 */
const closeWindow = ({ page }: TestApp) => page.evaluate(() => void window.quorDesktop!.close())

test('a reload saves first, and the next start finds the work', async () => {
  const app = await desk.start()
  const before = await savedWork(app)
  await workInPage(app, 'slowly')
  // The wait starts before the reload is asked for, since a navigation that is already over would
  // be missed.
  const loaded = app.page.waitForNavigation()
  await app.page.evaluate(() => void window.quorDesktop!.reload())
  await loaded
  // The save takes 300 ms, so one more in the count shows that the reload waited for it.
  expect(await savedWork(app)).toBe(before + 1)

  // The reload has dropped the handler together with the old page, so it is registered again.
  await workInPage(app, 'slowly')
  await closeWindow(app)
  expect(await app.exited).toBe(0)
  expect(desk.processes()).toEqual([])

  const next = await desk.start()
  expect(await savedWork(next)).toBe(before + 2)
  expect(await next.quit()).toBe(0)
})

// Only a page that never answers has little time: one that is still starting can take long to fail.
test.each([
  ['fails to save', 30_000, '请查看当前画布或文档的保存状态，保存完成后重试。'],
  ['never saves', 300, '保存等待超时，已取消退出。当前窗口仍可继续使用，请确认画布保存状态后重试。'],
  ['hangs', 300, '保存等待超时，已取消退出。当前窗口仍可继续使用，请确认画布保存状态后重试。'],
] as const)(
  'a window whose page %s stays open, until the user gives it up',
  async (what, saveTimeoutMs, message) => {
    // The answers are used up in order: 0 keeps the window open, 1 gives up the unsaved work.
    const choices = [0, 1]
    const ask = async () => choices.shift()!
    const app = await desk.start({ settings: { saveTimeoutMs }, answers: { ask } })
    await app.page.evaluate(() => {
      document.documentElement.lang = 'zh-CN'
    })
    if (what !== 'hangs') await workInPage(app, what === 'never saves' ? 'never' : 'failing')
    else
      await app.page.evaluate(
        () =>
          void setTimeout(() => {
            // Blocks the page's thread for good. It runs from a timer so that the evaluate call
            // can return first.
            for (;;);
          }),
      )
    const asked = { name: 'ask', args: [expect.objectContaining({ message })] }
    // This quit is answered with 0 and the app stays, so its end is not awaited here.
    void app.quit()
    await expect.poll(() => app.asked).toEqual([asked])
    expect(desk.processes()).not.toEqual([])
    expect(await app.quit()).toBe(0)
    // Each attempt to quit asks once, with the same message, and nothing else is shown.
    expect(app.asked).toEqual([asked, asked])
    expect(desk.processes()).toEqual([])
  },
)

test('a page that crashes is loaded again, and when it does so again the user is asked', async () => {
  const app = await desk.start({ answers: { ask: async () => 1 } })
  // The navigation rejects because the page dies under it, and that is what is wanted here.
  const crash = () => app.page.goto('chrome://crash').catch(() => {})
  const loads = () => app.page.evaluate(() => document.readyState === 'complete' && !!window.quorDesktop)
  await crash()
  // While the page is down the evaluation itself can fail. That counts as not loaded, and the poll
  // goes on.
  await expect.poll(() => loads().catch(() => false)).toBe(true)
  expect(app.asked).toEqual([])
  await crash()
  // The question after the second crash is answered with 1, and the app ends without an error
  // code.
  expect(await app.exited).toBe(0)
  expect(app.asked).toMatchObject([{ name: 'ask' }])
  expect(app.log().match(/应用子进程退出/g)).toHaveLength(2)
})

test('a second start brings the first window forward and ends', async () => {
  const app = await desk.start()
  const session = await app.page.createCDPSession()
  const state = async () => (await session.send('Browser.getWindowForTarget')).bounds.windowState
  // The window is minimized first, so that coming forward shows as a change back to normal.
  await app.page.evaluate(() => window.quorDesktop!.minimize())
  await expect.poll(state).toBe('minimized')
  const second = await desk.start()
  expect(await second.exited).toBe(0)
  expect(second.log()).toBe('')
  await expect.poll(state).toBe('normal')
  expect(await app.quit()).toBe(0)
})

test('another build keeps out of a data directory in use', async () => {
  const app = await desk.start()
  // The same desk with another user data folder. Unlike a plain second start, which ends with 0,
  // this one shows an error and ends with 1.
  const other = await desk.start({ userData: 'other' })
  expect(await other.exited).toBe(1)
  expect(other.asked).toMatchObject([{ name: 'showError' }])
  // Any count will do: what matters is that the first app's page still answers.
  expect(await savedWork(app)).toBeGreaterThanOrEqual(0)
  expect(await app.quit()).toBe(0)
})

test.each(['browser', 'main'] as const)(
  'when its %s process is killed, nothing of the app stays',
  async part => {
    const app = await desk.start()
    // Page storage belongs to an origin, so a next start at another port would not find the saved
    // work. The address must stay the same even after a kill.
    const origin = app.page.url()
    app.kill(part)
    await app.exited
    await expect.poll(() => desk.processes()).toEqual([])
    const next = await desk.start()
    expect(next.page.url()).toBe(origin)
    expect(await next.quit()).toBe(0)
  },
)

test('a sign-in saves the page, shows the new account and outlives a crash', async () => {
  const account = ({ page }: TestApp) =>
    page.evaluate(async () => (await (await fetch('/api/desktop/status')).json()).cloud.account)
  const app = await desk.start()
  const before = await savedWork(app)
  await workInPage(app, 'slowly')
  await app.signIn()
  expect(await savedWork(app)).toBe(before + 1)
  // The change of account must be over by now and not still be marked as under way.
  expect(await app.page.evaluate(() => window.quorDesktop!.getSessionTransition())).toBeNull()
  const signedIn = await account(app)
  expect(signedIn).toMatchObject({ email: 'ann@example.test' })

  // The app is killed without a chance to save, so the account must have been on disk already.
  app.kill('main')
  await app.exited
  const next = await desk.start()
  expect(await account(next)).toEqual(signedIn)
  expect(await next.quit()).toBe(0)
})

// Each row gives the name of the case, a piece of the message to expect and the start options. A
// folder name of 300 characters is over the 255 that common file systems allow, and 'xxx' is found
// because the message contains that name.
test.each<[what: string, reason: string, StartOptions]>([
  ['an address that is not safe', 'not secure', { settings: { cloudOrigin: 'http://cloud.example' } }],
  ['a folder that can not be made', 'xxx', { userData: 'x'.repeat(300) }],
  ['a missing browser', 'Chromium', { env: { QUOR_CHROMIUM_PATH: '/nowhere' } }],
])('%s gives an error box and no window', async (_, reason, options) => {
  const app = await desk.start(options)
  expect(await app.exited).toBe(1)
  // The list is compared as a whole, so a second box or a further question would fail the test.
  expect(app.asked).toEqual([
    { name: 'showError', args: [expect.any(String), expect.stringContaining(reason)] },
  ])
  expect(app.log()).toContain('Quorvex启动失败')
})

test('a first start speaks the language of the system, and the next one what the user has chosen since', async () => {
  // A desk of its own, since a language chosen earlier would hide that of the system. It is
  // disposed of when the test ends, also when it fails.
  await using abroad = await openTestDesk()
  // The system's list names several languages in order of preference. The page comes up in the
  // second of them, 'ja'.
  const start = (userData: string) => abroad.start({ userData, env: { LANGUAGE: 'sw:ja_JP:en' } })
  const language = ({ page }: TestApp) => page.evaluate(() => document.documentElement.lang)
  const first = await start('first')
  await expect.poll(() => language(first)).toBe('ja')
  await first.page.evaluate(async () => {
    const headers = { 'content-type': 'application/json', 'x-quorvex-workspace': '1' }
    const body = JSON.stringify({ settings: { ui: { language: 'ko' } } })
    await fetch('/api/imagine/app-settings', { method: 'PUT', headers, body })
  })
  expect(await first.quit()).toBe(0)
  // The user data folder is a new one and the system's list is the same, yet the page speaks
  // Korean. The choice is therefore kept outside that folder.
  const next = await start('next')
  await expect.poll(() => language(next)).toBe('ko')
})
