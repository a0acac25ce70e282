/*
 * Drives one running app through its browser page, signed in as one account, and checks what its
 * pages show against what the service itself answers. The tests share `desk`, `app` and `page` and
 * run in order, so account, pictures and projects stay as the test before left them. Helpers
 * either act on the page by accessible name or send requests from inside it, which then carry its
 * session. The last test closes the app and starts another on the same desk, so nothing that needs
 * `page` can follow it.
 */
import { randomUUID } from 'node:crypto'
import type { Page, Target } from 'puppeteer-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { control } from '#tests/support/control'
import { askCloud, signIn } from '#tools/local-cloud/testing'
import { expectAccessible } from '#tests/support/accessibility'
import { openTestDesk, type TestApp, type TestDesk } from '#tests/support/app'

const EMAIL = 'ann@example.test'
const settings = { page: '/?lang=en' }

let desk: TestDesk
let app: TestApp
let page: Page
beforeAll(async () => {
  desk = await openTestDesk()
  app = await desk.start({ settings })
  page = app.page
  await app.signIn(EMAIL)
  await shown(page, '2,000 credits')
})
afterAll(() => desk[Symbol.asyncDispose]())

/**
 * The default for `on` is evaluated at each call, so it finds the page that `beforeAll` has
 * assigned by then.
 */
const press = (role: string, name: string, on = page) => control(on, name, role).click()
const fill = (name: string, text: string) => page.locator(`::-p-aria([name="${name}"])`).fill(text)
const textOf = (on: Page) => on.evaluate(() => document.body.innerText)
const shown = (on: Page, text: string) => on.locator(`::-p-text(${text})`).wait()

/** A request as the page makes it, with the token of its account. */
const ask = (method: string, path: string, body?: object) =>
  page.evaluate(
    async (how, address, content) => {
      // The session is fetched anew for each request, so the token also fits after a test has
      // changed the account.
      const { session } = await (await fetch('/api/imagine/session')).json()
      const headers = { 'content-type': 'application/json', 'x-csrf-token': session.csrf }
      const reply = await fetch(address, { method: how, headers, body: content })
      // The body is parsed whatever the status: a refused request doesn't reject here, it shows in
      // what the caller reads from the reply.
      return reply.json()
    },
    method,
    path,
    body && JSON.stringify(body),
  )

function order(prompt: string) {
  const requestId = randomUUID()
  // A new id for each call keeps two orders with the same prompt apart. The directory comes back
  // in the address of the picture, where the first test looks for it.
  const names = { requestId, idempotencyKey: requestId, async: true, outputDirectory: 'pictures' }
  const picture = { providerId: 'quorvex', model: 'gpt-image-2', prompt, size: '256x256', count: 1 }
  return ask('POST', '/api/imagine/generate', { ...picture, ...names })
}

const pictures = async (): Promise<{ path: string }[]> =>
  (await ask('GET', '/api/imagine/workspace/files?project=default')).entries.filter(
    ({ mime }: { mime: string }) => mime.startsWith('image/'),
  )

test('a running generation ticks on its card, opens from there and turns into its picture', async () => {
  await order('!slow 6\nA lighthouse')
  await press('button', 'History')
  // "12 seconds so far" gives 12 and "1 second so far" gives 1. Without such a text it is 0, so
  // polling goes on instead of failing.
  const waited = async () => Number(/(\d+) seconds? so far/.exec(await textOf(page))?.[1] ?? 0)
  await expect.poll(waited).toBeGreaterThan(0)
  // A second, higher reading shows that the count moves; a fixed number above zero would pass the
  // first poll alone.
  const before = await waited()
  await expect.poll(waited).toBeGreaterThan(before)

  await page.locator('.generation-card').click()
  await page.locator('[role=dialog] [role=progressbar]').wait()
  await page.locator('[role=dialog] img.media-view[src*="pictures"]').wait()
  await press('button', 'Close details')
  await expectAccessible(page)
})

test('balance, ledger and its table are those of the service', async () => {
  const { items, summary } = await (await signIn(desk.cloud, EMAIL)).ask('GET', '/api/imagine/ledger')
  // The balance is the sum of the ledger: entries of 2000 and -30 would make 1970, and the button
  // below would have to read "1,970 credits".
  const balance = items.reduce((sum: number, { delta }: { delta: number }) => sum + delta, 0)
  // The export is caught where the page turns its file into an address, so this has to be in place
  // before the button is pressed. The real function still runs, and the export goes its usual way.
  await page.evaluate(() => {
    const make = URL.createObjectURL
    URL.createObjectURL = file => {
      void (file as Blob).text().then(text => Object.assign(window, { csv: text }))
      return make(file)
    }
  })
  await press('button', `${balance.toLocaleString('en')} credits`)
  await shown(page, balance.toLocaleString('en'))
  // Without removing the commas, `parseFloat` would read "1,970" as 1.
  const figures = await page.$$eval('.figure-row dd', all =>
    all.map(({ textContent }) => parseFloat(textContent.replaceAll(',', ''))),
  )
  expect(figures.slice(0, 2)).toEqual([summary.spent, summary.gained])
  const rows = await page.$$eval('.ledger-day li > .credit-amount', all =>
    all.map(({ textContent }) => parseFloat(textContent.replaceAll(',', ''))),
  )
  expect(rows).toEqual(items.map(({ delta }: { delta: number }) => delta))

  await press('button', 'Export CSV')
  const csv = await page.waitForFunction(() => (window as unknown as { csv?: string }).csv)
  // A line such as "a","b","c","-30","e" splits into pieces of which the fourth is -30, free of
  // quotes because it is an inner column. The heading line is dropped below.
  const amounts = ((await csv.jsonValue()) as string).split('\n').map(line => line.split('","')[3])
  expect(amounts.slice(1)).toEqual(items.map(({ delta }: { delta: number }) => String(delta)))
  await expectAccessible(page)
})

test('with a new nickname and password the account works on', async () => {
  await press('button', 'ann')
  await fill('Nickname', 'Ann of the Lake')
  await press('button', 'Save nickname')
  await press('button', 'Ann of the Lake')
  await press('button', 'Set a password')
  await fill('Password', 'correct horse')
  await press('button', 'Set a password')
  // This field is the sign that the password has been set; the requests below must not overtake
  // it.
  await page.locator('[aria-label="Current password"]').wait()
  expect(await ask('POST', '/api/imagine/workspace/projects', { name: 'After' })).toHaveProperty('project.id')
  const credentials = { email: EMAIL, password: 'correct horse' }
  // This asks the cloud directly, so the new password and nickname are proven without the page's
  // own session.
  const direct = await askCloud(desk.cloud, '/api/imagine/login-password', credentials)
  expect((await direct.json()).session.user.name).toBe('Ann of the Lake')
})

test('feedback goes out with a pasted picture, and its answer is there to read', async () => {
  await press('button', 'Feedback')
  await press('button', 'New feedback')
  await fill('Title', 'No sound')
  await fill('Description', 'The clip is silent.')
  // A drawn canvas gives a real PNG, 40 pixels wide, and that width is what the sent picture is
  // checked for below.
  await page.evaluate(async () => {
    const drawing = Object.assign(document.createElement('canvas'), { width: 40, height: 30 })
    const picture = await new Promise<Blob | null>(done => drawing.toBlob(done))
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File([picture!], 'shot.png', { type: 'image/png' }))
    document.dispatchEvent(new ClipboardEvent('paste', { clipboardData, cancelable: true }))
  })
  await page.locator('img[alt="shot.png"]').wait()
  await press('button', 'Submit feedback')
  const sent = await page.waitForSelector('.thread-post a > img')
  // An image that hasn't loaded yet has a natural width of 0, hence the polling.
  await expect.poll(() => sent!.evaluate(image => (image as HTMLImageElement).naturalWidth)).toBe(40)

  await new Promise(resolve => setTimeout(resolve, 3100)) // the team takes its time
  await press('button', 'Back to the list')
  await page.locator('.feedback-list .live-dot').wait()
  await page.locator('.feedback-list__open').click()
  await page.locator('.thread-post.is-team').wait()
})

test('an asset renamed in one window has its new name in the other', async () => {
  await page.evaluate(() => void open(location.href))
  // A new window may not be at its address yet, so the target counts only once its URL equals that
  // of the first page.
  const opened = (target: Target) =>
    target.type() === 'page' && target !== page.target() && target.url() === page.url()
  const other = (await (await page.browser().waitForTarget(opened)).page())!
  for (const window of [page, other]) await press('button', 'Asset library', window)
  // The other window must list the asset before it is renamed; otherwise it could simply load the
  // new name, and no update would be tested.
  await other.locator('.asset-card').wait()

  await page.locator('.asset-card').click({ button: 'right' })
  await press('menuitem', 'Rename')
  // Nothing is clicked or selected first: the name field has to take the keys by itself. The
  // ending stays, so the windows show "Lighthouse at dawn.png".
  await page.keyboard.type('Lighthouse at dawn')
  await page.keyboard.press('Enter')
  for (const window of [page, other]) await shown(window, 'Lighthouse at dawn.png')
  await other.close()
  await expectAccessible(page)
})

test('a character goes, and its picture stays', async () => {
  const before = await pictures()
  const mia = { id: 'mia', name: 'Mia', images: before.slice(0, 1) }
  await ask('PUT', '/api/imagine/workspace/files?exclusive=1&path=assets/characters.json', {
    version: 1,
    items: [mia],
  })
  await press('button', 'Characters')
  await page.locator('.character-card > .card').click()
  await press('button', 'Delete character')
  await press('button', 'Delete')
  await shown(page, 'No characters yet')
  // Whole entries are compared, in their order, so the picture used by the character may be
  // neither gone nor changed.
  expect(await pictures()).toEqual(before)
})

test('settings are in force at once, and at the next start', async () => {
  await press('button', 'Settings')
  await press('button', 'Dark')
  await press('button', 'Shortcuts')
  await press('button', 'Shortcut for Group Ctrl G / Alt G')
  await page.keyboard.press('F7')
  await press('button', 'Node types')
  // Focus and the space bar, not a click, so the switch is also proven to work by keyboard.
  await (await page.waitForSelector('[aria-label="Enable Director stage"]'))!.focus()
  await page.keyboard.press('Space')
  const scheme = (on: Page) => on.evaluate(() => document.documentElement.dataset.clientScheme)
  expect(await scheme(page)).toBe('dark')
  await page.keyboard.press('Escape')
  expect(await page.$('.settings')).toBeNull()
  // `void` keeps the call from waiting for an answer out of a page that is about to close.
  await page.evaluate(() => void window.quorDesktop!.close())
  expect(await app.exited).toBe(0)

  // `page` still means the closed window, so every helper from here on is given `next`.
  const next = (await desk.start({ settings })).page
  await press('button', 'Settings', next)
  expect(await scheme(next)).toBe('dark')
  await press('button', 'Shortcuts', next)
  await shown(next, 'F7')
  await press('button', 'Node types', next)
  await next.waitForSelector('[aria-label="Enable Director stage"][aria-checked=false]')
})
