/*
 * Starts the app anew for each test and checks what survives restarts, reloads, second windows and
 * failed requests: the look, the language, the view of the canvas and the lists the page fetches.
 * Each test has its own desk, and what one start stores there is found by the next start in the
 * same test. The look is read in two places, on the page's root element and in the settings the
 * main process keeps. The second follows the first with a delay, hence the polling.
 */
import { globSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page, Target } from 'puppeteer-core'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { SUPPORTED_LANGUAGES } from '#contracts/i18n/languages'
import { openTestDesk, type TestDesk } from '#tests/support/app'
import { control } from '#tests/support/control'
import { pressKeys } from '#tests/support/press-keys'
import { builtPage } from '#tools/setup/page-build'

let desk: TestDesk
beforeEach(async () => {
  desk = await openTestDesk()
})
afterEach(() => desk[Symbol.asyncDispose]())

/**
 * The language given here is only the system's; one chosen in the settings wins over it at the
 * next start.
 */
const start = (language = 'en') =>
  desk.start({ settings: { page: '/' }, watchesRequests: true, env: { LANGUAGE: language } })

const scheme = (page: Page) => page.evaluate(() => document.documentElement.dataset.clientScheme)
const direction = (page: Page) => page.evaluate(() => document.documentElement.dir)
/** The look as the main process keeps it. */
const keptLook = (page: Page) =>
  page.evaluate(async () => {
    const reply = await fetch('/api/imagine/app-settings', { headers: { 'x-quorvex-workspace': '1' } })
    return (await reply.json()).settings?.ui
  })
const choose = (page: Page, role: string, text: string) => control(page, text, role).click()

/** The settings open on their appearance. */
const openSettings = (page: Page, name: '设置' | 'Settings') => choose(page, 'button', name)

/** By its place in the list, since its name follows the language. */
const showSection = (page: Page, place: number) =>
  page.locator(`.settings nav > :first-child button:nth-of-type(${place})`).click()

/** Chooses it, and goes back to the appearance. */
async function chooseLanguage(page: Page, name: string) {
  // The second section holds the languages and the first the appearance.
  await showSection(page, 2)
  await choose(page, 'radio', name)
  await showSection(page, 1)
  await page.locator('.theme-choices').wait()
}

/** A second window, as links into the app open it. */
async function openPreview(page: Page) {
  // `void` keeps the opened window from becoming the result, which `evaluate` would try to send
  // back.
  await page.evaluate(() => void open('/?library=1'))
  const opened = (other: Target) => other.type() === 'page' && other.url().endsWith('/?library=1')
  // Windows that are already open are looked at as well, so it doesn't matter if the preview comes
  // before the wait begins.
  const target = await page.browser().waitForTarget(opened)
  const preview = (await target.page())!
  await preview.locator('button').wait()
  return preview
}

/** Every background that the page shows while it loads, and its first words if they are Chinese. */
function watchPaint(page: Page) {
  // Takes effect from the next document on, ahead of the page's own scripts, so it must be called
  // before the reload it is to watch.
  return page.evaluateOnNewDocument(() => {
    const painted = new Set<string>()
    const look = () => {
      if (document.body) painted.add(getComputedStyle(document.body).backgroundColor)
      // Without a body, `exec` gets undefined and searches the word "undefined", which has no
      // Chinese character, so nothing is added.
      const [chinese] = /\p{Script=Han}+/u.exec(document.body?.innerText) ?? []
      if (chinese) painted.add(chinese)
      // Looks again before each frame, so colours that last only a moment are caught too.
      requestAnimationFrame(look)
    }
    look()
    Object.assign(window, { painted })
  })
}

test('a look chosen just before the window closes is there at the next start, from the first paint', async () => {
  const app = await start('zh_CN')
  await openSettings(app.page, '设置')
  await chooseLanguage(app.page, 'English')
  await choose(app.page, 'button', 'Light')
  await expect.poll(() => scheme(app.page)).toBe('light')
  // Waits until Light is stored, so that Dark is the only choice still under way when the window
  // closes.
  await expect.poll(() => keptLook(app.page)).toMatchObject({ theme: 'light' })
  // Both happen in one call inside the page; two calls from here would leave time between them for
  // the choice to be stored.
  await app.page.$eval('.theme-choices ::-p-text(Dark)', dark => {
    dark.closest('button')!.click()
    void window.quorDesktop!.close()
  })
  expect(await app.exited).toBe(0)

  // The system is Chinese again, so a lost choice of English would show as Chinese words.
  const next = await start('zh_CN')
  expect(await scheme(next.page)).toBe('dark')
  await watchPaint(next.page)
  await next.page.evaluate(() => void window.quorDesktop!.reload())
  await next.page.waitForNavigation()
  await next.page.locator('.studio').wait()
  const painted = await next.page.evaluate(() => [...(window as unknown as { painted: Set<string> }).painted])
  // The loop below would pass on an empty set without having checked anything.
  expect(painted.length).toBeGreaterThan(0)
  // Each channel may have two digits at most, so `rgb(20, 20, 22)` passes. `rgb(255, 255, 255)`,
  // the transparent `rgba(0, 0, 0, 0)` and a Chinese word all fail, which checks colour and
  // language at once.
  for (const color of painted) expect(color).toMatch(/^rgb\(\d\d?, \d\d?, \d\d?\)$/)
  expect(await next.quit()).toBe(0)
})

test('a look that the full disk refused is there at the next start, and is stored then', async () => {
  const app = await start()
  await openSettings(app.page, 'Settings')
  await app.page.evaluate(() => {
    const send = window.fetch
    // Refuses what is written and lets reads through, so the page works on while its choice can't
    // be stored.
    window.fetch = async (address, init) =>
      init?.method === 'PUT' ? new Response('{}', { status: 507 }) : send(address, init)
  })
  await choose(app.page, 'button', 'Light')
  expect(await app.quit()).toBe(0)

  const next = await start()
  // The refusal lived in the window that has closed, so this start can store what the last one
  // could not.
  await expect.poll(() => keptLook(next.page)).toMatchObject({ theme: 'light' })
  expect(await scheme(next.page)).toBe('light')
})

test('where a view stood outlives the storage of the page, as after a crash or under another port', async () => {
  const app = await desk.start({ settings: { page: '/?canvas' } })
  const ready = () => app.page.waitForSelector('[data-canvas-ready]')
  // The first number of the matrix is the horizontal scale, which is 1 for a view that hasn't been
  // zoomed.
  const zoom = () =>
    app.page.$eval(
      '.canvas .vue-flow__transformationpane',
      pane => new DOMMatrix(getComputedStyle(pane).transform).a,
    )
  // The copy that the main process keeps, as one text in which a number can be searched for by its
  // first characters.
  const copied = () =>
    app.page.evaluate(async () => JSON.stringify(await (await fetch('/api/imagine/page-memory')).json()))
  await ready()
  expect(await zoom()).toBe(1)
  await pressKeys(app.page, 'Control', 'Minus')
  await expect.poll(zoom).toBeLessThan(0.9)
  // the view glides: what is copied is where it came to rest
  await expect.poll(async () => (await copied()).includes(String(await zoom()).slice(0, 6))).toBe(true)
  // Read only after the copy agrees with the view; taken during the glide, it would be a zoom that
  // nobody left.
  const left = await zoom()
  await Promise.all([
    app.page.waitForNavigation(),
    app.page.evaluate(() => {
      // With the page's own storage empty, the zoom can come back only from the copy.
      localStorage.clear()
      location.reload()
    }),
  ])
  await ready()
  await expect.poll(zoom).toBeCloseTo(left)
  expect(await app.quit()).toBe(0)
})

test('settings that can’t be read at the start aren’t written over: what is changed meanwhile joins them', async () => {
  const { page, quit } = await start()
  await openSettings(page, 'Settings')
  await page.locator('.theme-choices').wait()
  await page.evaluate(async () => {
    // Stored behind the page's back, with a font scale that it never chose; that value shows later
    // whether the settings were joined or replaced.
    const settings = { changedAt: 1, ui: { language: 'en', fontScale: 110 }, stores: { prompts: ['mine'] } }
    const headers = { 'x-quorvex-workspace': '1', 'content-type': 'application/json' }
    await fetch('/api/imagine/app-settings', { method: 'PUT', headers, body: JSON.stringify({ settings }) })
  })
  await page.evaluateOnNewDocument(() => {
    const { fetch } = window
    // The first request for the settings takes this from 1 to 0 and is rejected; the next one
    // finds 0 and goes through. Other addresses don't use it up, since the count is reached only
    // after the address matches.
    let refusals = 1
    window.fetch = (input, init) =>
      String(input).includes('app-settings') && refusals-- > 0
        ? Promise.reject(new TypeError('Failed to fetch'))
        : fetch(input, init)
  })
  await Promise.all([
    page.waitForNavigation(),
    page.evaluate(() => {
      // Otherwise the page might know the settings from its own storage and not need the read that
      // fails.
      localStorage.clear()
      location.reload()
    }),
  ])
  await openSettings(page, 'Settings')
  await choose(page, 'button', 'Dark')
  await expect.poll(() => keptLook(page)).toMatchObject({ theme: 'dark' })
  // Both values come from the write before the reload, so the choice of Dark has been added to
  // them.
  expect(await keptLook(page)).toMatchObject({ language: 'en', fontScale: 110 })
  expect(await quit()).toBe(0)
})

test('a setting changed in one window shows in the other, and is written once', async () => {
  const app = await start()
  await openSettings(app.page, 'Settings')
  const other = await openPreview(app.page)
  await chooseLanguage(app.page, 'العربية')
  // Arabic turns the page from right to left, so the direction shows that the language has reached
  // the other window.
  await expect.poll(() => direction(other)).toBe('rtl')
  await expect.poll(() => keptLook(app.page)).toMatchObject({ language: 'ar' })
  await chooseLanguage(app.page, 'English')
  await expect.poll(() => direction(other)).toBe('ltr')
  // The changes of language must be stored before the counting of writes begins, or a late one
  // would be counted with them.
  await expect.poll(() => keptLook(app.page)).toMatchObject({ language: 'en' })

  const writes: string[] = []
  // Both windows are listened to, since an echo would come from the one where nothing was pressed.
  for (const page of [app.page, other]) {
    page.on('request', request => {
      if (request.method() === 'PUT') writes.push(request.postData()!)
    })
  }
  // The three presses come in one go and end where they are meant to stay, on Light.
  await app.page.$$eval('.theme-choices button', themes => {
    for (const name of ['Light', 'Dark', 'Light']) themes.find(one => one.textContent.includes(name))!.click()
  })
  await expect.poll(() => scheme(other)).toBe('light')
  await expect.poll(() => writes).not.toEqual([])
  await sleep(600) // in which the other window would echo it
  // A list must match in its length too, so a second write fails here even if it holds the same
  // look.
  expect(writes.map(body => JSON.parse(body).settings.ui)).toMatchObject([{ language: 'en', theme: 'light' }])
  expect(await app.quit()).toBe(0)
})

test('the page shows the account that the window signs in to, and the window goes on', async () => {
  const app = await start()
  const signedIn = await app.page.evaluate(async () => {
    const reply = await fetch('/api/imagine/email/verify-code', {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ email: 'ann@example.com', code: '123456' }),
    })
    return { status: reply.status, pending: window.quorDesktop!.getSessionTransition() }
  })
  expect(signedIn.status).toBe(200)
  // The change of account has to be over before the settings are used; null means that none is
  // under way.
  await expect.poll(() => app.page.evaluate(() => window.quorDesktop!.getSessionTransition())).toBeNull()
  await openSettings(app.page, 'Settings')
  await choose(app.page, 'button', 'Dark')
  expect(await scheme(app.page)).toBe('dark')
  expect(await app.quit()).toBe(0)
})

test('a page in Tamil waits for all of its texts, and fetches no others but the English', async () => {
  const { page, quit } = await desk.start({ settings: { page: '/?lang=ta' }, watchesRequests: true })
  const tables = globSync('assets/ta-*.js', { cwd: builtPage() })
  // Tamil has several files of texts; the one with this key holds the names in the rail that is
  // waited for below.
  const studioTexts = tables.find(file =>
    readFileSync(join(builtPage(), file), 'utf8').includes('desktop.nav'),
  )!
  await page.setCacheEnabled(false)
  await page.setRequestInterception(true)
  page.on('request', async request => {
    // Holds back just this file, so a page that didn't wait for it would appear first and be found
    // out.
    if (request.url().endsWith(studioTexts)) await sleep(500) // a slow disk
    await request.continue()
  })
  await page.evaluateOnNewDocument(() => {
    const files = () => performance.getEntriesByType('resource').map(({ name }) => name)
    const observer = new MutationObserver(() => {
      // Whatever stands in the root beside the opening screen counts as the first sight of the
      // page.
      if (!document.querySelector('#root > :not(.opening)')) return
      observer.disconnect()
      // The browser lists a file once it has been fetched, so this list, made at first sight,
      // tells what the page had waited for.
      Object.assign(window, { files, filesAtFirst: files() })
    })
    observer.observe(document, { childList: true, subtree: true })
  })
  await page.evaluate(() => void window.quorDesktop!.reload())
  await page.waitForNavigation()
  await page.locator('.edge-rail ::-p-text(முகப்பு)').wait()
  const { first, all } = await page.evaluate(() => {
    const { files, filesAtFirst } = window as unknown as { files: () => string[]; filesAtFirst: string[] }
    return { first: filesAtFirst, all: files() }
  })
  expect(first).toContainEqual(expect.stringContaining(studioTexts))
  // Takes the name before the eight characters of the hash: `/assets/ta-Ab12Cd34.js` gives `ta`.
  // Names that aren't languages are sifted out below.
  const languages = all.flatMap(file => /\/assets\/([a-zA-Z-]+)-[\w-]{8}\.js$/.exec(file)?.[1] ?? [])
  const codes = ['zhTw', ...SUPPORTED_LANGUAGES.map(({ code }) => code as string)]
  // the English comes when it comes
  expect(new Set(languages.filter(name => codes.includes(name) && name !== 'en'))).toEqual(new Set(['ta']))
  expect(await quit()).toBe(0)
})

test('what couldn’t be fetched once is there when it is wanted again: pages of the settings, and the models', async () => {
  const { page, signIn } = await start()
  await signIn()
  let failing: RegExp | undefined
  await page.setRequestInterception(true)
  const failed: string[] = []
  page.on('request', request => {
    // While `failing` is undefined the test gives undefined and every request goes on. With
    // interception on, each request must be continued or aborted, or it would hang.
    if (!failing?.test(request.url())) return request.continue()
    failed.push(request.url())
    return request.abort()
  })

  await openSettings(page, 'Settings')
  // the second one lives on while others are shown
  for (const [name, file, words] of [
    ['Data and storage', /storage-page/, 'Quorvex data folder'],
    ['Instructions and memory', /personalization-page/, 'Used in every project'],
  ] as const) {
    failing = file
    await control(page, name, 'button', '.settings nav').click()
    await page.locator('.settings__content [role=alert]').wait()
    // Lifted before the section is left and opened again, so the second attempt is the one that
    // can succeed.
    failing = undefined
    await control(page, 'Appearance', 'button', '.settings nav').click()
    await control(page, name, 'button', '.settings nav').click()
    await page.locator(`.settings__content ::-p-text(${words})`).wait()
  }

  failing = /media\/models/
  await control(page, 'Close settings').click()
  await page.locator('::-p-text(Start a fresh project)').click()
  await control(page, 'Generate image').click()
  // The last failure is at first still a page of the settings; the poll ends when the models have
  // been asked for and refused.
  await expect.poll(() => failed.at(-1)).toMatch(failing)
  failing = undefined
  await page.locator('.model-picker ::-p-text(gpt-image-2)').wait()
})
