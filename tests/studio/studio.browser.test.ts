/*
 * Walks one app through signing in and out, projects, the canvas and expired sessions, with a
 * local cloud that the tests can steer from outside. The tests share a desk, an app and a page,
 * and each begins where the last one ended; `goOn` brings back a signed-in account if there is
 * none, and a failure replaces the whole desk. Save handlers registered in the page stand for open
 * work, and show whether the app waits for it or stays when it can't be saved. What the page says
 * is often checked against the server's status or the cloud's count of orders.
 */
import type { Page } from 'puppeteer-core'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { expectAccessible } from '#tests/support/accessibility'
import { openTestDesk, type TestApp, type TestDesk } from '#tests/support/app'
import { control } from '#tests/support/control'
import { requestAsPage } from '#tests/support/page-requests'
import { drawPicture, graphInFront, pictureNode } from '#tests/support/picture-desk'
import { controlCloud } from '#tools/local-cloud/testing'

let desk: TestDesk
let app: TestApp
let page: Page
/**
 * There is no desk at the first call, hence the `?.`; after a failure, the old one is given up
 * before the next opens. All three shared variables are replaced, so the helpers work on the new
 * page without further ado.
 */
async function begin() {
  await desk?.[Symbol.asyncDispose]()
  desk = await openTestDesk()
  app = await desk.start({ settings: { page: '/?lang=en' } })
  page = app.page
  await page.setViewport({ width: 1280, height: 800 })
}
beforeAll(begin)
// each test goes on where the last one ended, but after a failure
afterEach(({ task }) => (task.result?.state === 'fail' ? begin() : undefined))
afterAll(() => desk[Symbol.asyncDispose]())

const press = (role: string, name: string) => control(page, name, role).click()
const fill = (name: string, text: string) => page.locator(`input[name=${name}]`).fill(text)
/**
 * Polls the text of the whole page, so it doesn't matter which element holds it, only that it
 * appears in time.
 */
const shown = (text: string) =>
  expect.poll(() => page.evaluate(() => document.body.innerText)).toContain(text)
const names = () => page.$$eval('.project-card strong', all => all.map(({ textContent }) => textContent))
const signedInAs = () =>
  page.evaluate(async () => (await (await fetch('/api/desktop/status')).json()).cloud.account?.email)

/** After a failure, nobody is signed in any more. */
async function goOn() {
  if (await signedInAs()) return
  await app.signIn('ann@example.test')
  // Waiting for the navigation has to begin before the reload does, or a quick one would be
  // missed. The reload isn't awaited in the page, whose context ends with it.
  await Promise.all([page.waitForNavigation(), page.evaluate(() => void window.quorDesktop!.reload())])
}

async function signOut() {
  // A panel still closing from signing in would get in the way of the one opened next.
  await page.waitForSelector('.account-panel', { hidden: true })
  await page.evaluate(() => void dispatchEvent(new Event('quor-desktop-account')))
  await press('button', 'Sign out')
  await shown('Sign in')
}

/**
 * Waits for both the ready mark and the end of the opening view, so that the next step meets the
 * canvas itself.
 */
async function canvasOpens() {
  await page.locator('[data-canvas-ready=true]').wait()
  await page.waitForSelector('.canvas-opening', { hidden: true })
}

test('an account changes only for the right code, and after the open work is saved', async () => {
  await press('button', 'Sign in')
  await page.evaluate(() => {
    // The handler takes its time and only then notes who is signed in. If the app changed the
    // account without waiting for it, the note would name the new account instead of the old one.
    // It is kept in `localStorage`, where the test can read it afterwards.
    window.quorDesktop!.registerSaveHandler(async () => {
      await new Promise(resolve => setTimeout(resolve, 300))
      const { cloud } = await (await fetch('/api/desktop/status')).json()
      localStorage.savedAs = cloud.account?.email ?? 'nobody'
    })
  })
  const savedAs = () => page.evaluate(() => localStorage.savedAs)

  // Above 0, the video has at least its metadata, so the clip really came and not just an empty
  // element.
  const clip = () => page.$eval('.account-panel video', video => video.readyState)
  await expect.poll(clip).toBeGreaterThan(0) // the local cloud draws it first
  await fill('email', 'ann@example.test')
  await press('button', 'Send code')
  await shown('Send again in')
  await fill('code', '654321')
  await page.keyboard.press('Enter')
  await page.locator('.el-message--error').wait()
  expect(await signedInAs()).toBeUndefined()
  // The field has to drop the letter and the space, leaving 1234567, and keep six digits: 123456,
  // the code that signs in throughout these tests.
  await fill('code', '12a34 567')
  await page.keyboard.press('Enter')
  await shown('2,000 credits')
  // The save ran while nobody was signed in yet, that is before the account changed.
  expect(await savedAs()).toBe('nobody')

  await signOut()
  expect(await savedAs()).toBe('ann@example.test')
})

test('a code also sets a new password, which then works alone', async () => {
  await goOn()
  await signOut()
  await press('button', 'Sign in')
  await press('button', 'Password')
  await press('button', 'Forgot your password?')
  await fill('email', 'ann@example.test')
  await fill('code', '123456')
  await fill('password', 'correct horse')
  await page.keyboard.press('Enter')
  await shown('2,000 credits')
  // Signing out once more makes sure that the password alone, without a code, brings the account
  // back.
  await signOut()
  await press('button', 'Sign in')
  await press('button', 'Password')
  await fill('email', 'ann@example.test')
  await fill('password', 'correct horse')
  await page.keyboard.press('Enter')
  await shown('2,000 credits')
  expect(await signedInAs()).toBe('ann@example.test')
})

test('a project is made, left only when it is saved, renamed, found, sorted and deleted', async () => {
  await goOn()
  await press('button', 'New canvas Start a fresh project')
  await canvasOpens()
  await page.evaluate(() => {
    // Registering returns the function that takes the handler away again. It can't be handed out
    // of the page, so it is kept on `window` until the test calls it.
    const failing = window.quorDesktop!.registerSaveHandler(() => Promise.reject(new Error('Disk full')))
    Object.assign(window, { failing })
  })
  await press('button', 'Quorvex · Home')
  await shown("couldn't be saved")
  // Home was pressed, but the canvas must still be open, as its work couldn't be saved.
  expect(await page.$('[data-canvas-ready=true]')).not.toBeNull()
  await page.evaluate(() => (window as unknown as { failing: () => void }).failing())
  await press('button', 'Quorvex · Home')
  await press('button', 'Projects')
  await expect.poll(names).toEqual(['Untitled'])

  await press('button', 'More actions for Untitled')
  await press('menuitem', 'Rename')
  await page.keyboard.type('Zebra')
  await page.keyboard.press('Enter')
  await expect.poll(names).toEqual(['Zebra'])
  await press('button', 'New canvas')
  await canvasOpens()
  const name = await page.waitForSelector('[aria-label="Project name"]')
  await name!.focus()
  // The editing command selects the old name whatever the platform's own shortcut for it is.
  await page.keyboard.press('KeyA', { commands: ['SelectAll'] })
  await page.keyboard.type('Zebra')
  await page.keyboard.press('Enter')
  await expect.poll(() => name!.evaluate(field => (field as HTMLInputElement).value)).toBe('Untitled') // it is taken
  await press('button', 'Quorvex · Home')
  await press('button', 'Projects')
  // The project opened last comes first. Opening Zebra below must therefore turn the list round.
  await expect.poll(names).toEqual(['Untitled', 'Zebra'])
  await page.locator('.project-card__open ::-p-text(Zebra)').click()
  await canvasOpens()
  await press('button', 'Quorvex · Home')
  await press('button', 'Projects')
  await expect.poll(names).toEqual(['Zebra', 'Untitled'])
  await press('button', 'Sort: Last opened')
  await press('option', 'Name')
  // By name, the order differs again from the one before, so the choice is seen to take effect.
  await expect.poll(names).toEqual(['Untitled', 'Zebra'])
  await page.locator('input[placeholder="Search projects"]').fill('zeb')
  await expect.poll(names).toEqual(['Zebra'])

  const workspace = '/api/imagine/workspace/'
  const { projects } = JSON.parse(String(await requestAsPage(page, 'GET', `${workspace}projects`)))
  // Each project gets a character of its own: deleting Zebra has to take Mara away and leave Otto.
  for (const [project, character] of [
    ['Zebra', 'Mara'],
    ['Untitled', 'Otto'],
  ]) {
    const { id } = projects.find(({ name }: { name: string }) => name === project)
    const items = [{ id: character, name: character, images: [{ path: 'https://example.test/a.png' }] }]
    const file = { type: 'application/json', bytes: JSON.stringify({ version: 1, items }) }
    const characters = `${workspace}files?exclusive=1&path=assets/characters.json&project=${id}`
    await requestAsPage(page, 'PUT', characters, file)
  }
  await press('button', 'Home')
  await shown('Mara')
  await press('button', 'More actions for Zebra')
  await press('menuitem', 'Delete project')
  await page.waitForSelector('[role=alertdialog] ::-p-text(Mara)') // other projects lose her, too
  await press('button', 'Delete project')
  await page.waitForSelector('::-p-text(Mara)', { hidden: true })
  await shown('Otto')
  // Collects the values of all keys with this prefix and skips the others. Only "default" may be
  // left, so the deleted project is no longer remembered as one to open.
  const lastOpened = await page.evaluate(() =>
    Object.keys(localStorage).flatMap(key => (key.startsWith('quorvex.project.') ? localStorage[key] : [])),
  )
  expect(lastOpened).toEqual(['default'])
  await press('button', 'History')
  await control(page, 'Project: Untitled').wait() // and not one in which nothing was ever made
})

test('who leaves while a picture waits for another is asked by any way out, and pays nothing for it', async () => {
  await goOn()
  await press('button', 'Quorvex · Home')
  await press('button', 'New canvas Start a fresh project')
  await canvasOpens()
  const { projects } = JSON.parse(String(await requestAsPage(page, 'GET', '/api/imagine/workspace/projects')))
  // Newest first, so the first entry is the canvas just made, whatever projects earlier tests have
  // left.
  const [{ id }] = projects.toSorted((one: { createdAt: string }, other: { createdAt: string }) =>
    other.createdAt.localeCompare(one.createdAt),
  )
  const scene = { type: 'image/png', bytes: drawPicture('testsrc2=s=64x48') }
  const address = `/api/imagine/workspace/files?exclusive=1&path=scene.png&project=${id}`
  // The file has to be in the project before nodes that name it are added.
  await requestAsPage(page, 'PUT', address, scene)
  const maker = (name: string, x: number, prompt: string) => {
    const node = pictureNode(name, x, 0, 'scene.png', 'remote-imageGenerationNode')
    return { ...node, data: { ...node.data, prompt } }
  }
  await (
    await graphInFront(page)
  ).evaluate(
    (graph, nodes) => {
      graph.addNodes(nodes)
      // The wire makes the poster depend on the picture of the fox, so it can't be ordered until
      // that one is done.
      const ends = { source: 'fox', sourceHandle: 'image', target: 'poster', targetHandle: 'in' }
      graph.addEdges([{ id: 'wire', ...ends }])
      graph.addSelectedNodes(graph.nodes.value)
    },
    [maker('fox', 0, '!held\nA fox'), maker('poster', 500, 'A poster')],
  )
  const orders = async () => (await controlCloud(desk.cloud, 'orders')).orders.length
  // Earlier tests may have placed orders too, so only the difference counts: one for the fox, none
  // for the poster.
  const before = await orders()
  await press('button', 'Generate all')
  await press('button', 'Generate')
  await expect.poll(orders).toBe(before + 1)

  for (const way of ['Account', 'Quorvex · Home', 'Back to home']) {
    await press('button', way)
    await shown("“poster” still waits for “fox”. If you leave, it isn't made and costs nothing.")
    await press('button', 'Stay')
    // The dialog must be gone before the next way out is tried, or the press could meet the old
    // question.
    await page.waitForSelector('[role=alertdialog]', { hidden: true })
  }
  await press('button', 'Account')
  await press('button', 'Leave')
  await page.waitForSelector('[data-canvas-ready]', { hidden: true })
  // The fox is finished only after the canvas is closed: its picture still reaches the history,
  // and the poster still isn't ordered.
  await controlCloud(desk.cloud, 'letGo')
  await press('button', 'History')
  await shown('A fox')
  expect(await orders()).toBe(before + 1)
})

test('a ready start puts its prompt on a canvas of its own, once', async () => {
  await goOn()
  await press('button', 'Quorvex · Home')
  await press('button', 'Change outfits Dress a person in any reference outfit')
  await canvasOpens()
  await shown('Starting point')
  await press('button', 'Quorvex · Home')
  await press('button', 'Projects')
  await page.locator('.project-card__open ::-p-text(Change outfits)').click()
  await canvasOpens()
  await shown('Starting point')
  // Opening the project again must not add the prompt a second time.
  expect(await page.$$('.vue-flow__node')).toHaveLength(1)

  await press('button', 'Settings')
  await page.locator('.settings').wait()
  // The canvas stays in the document behind the settings; with `opacityProperty`, a node that is
  // fully transparent counts as not visible.
  const shinesThrough = await page.$eval('.vue-flow__node', node =>
    node.checkVisibility({ opacityProperty: true }),
  )
  expect(shinesThrough).toBe(false)
  await press('button', 'Close settings')
})

test('an expired session is told at once; signing in again reaches nothing behind the dialog, and leads back there', async () => {
  await goOn()
  await controlCloud(desk.cloud, 'expire', { email: 'ann@example.test' })
  await page.evaluate(() => void fetch('/api/imagine/session?fresh=1'))
  await shown('has expired')

  await press('button', 'Change outfits Dress a person in any reference outfit')
  await canvasOpens()
  // The selected node is the bait: a Backspace that got through to the canvas would delete it.
  await page.waitForSelector('.vue-flow__node.selected')
  await page.locator('.fx-notice button').click()
  await fill('email', 'bob@example.test')
  await page.keyboard.press('Enter')
  await shown('Send again in')
  await page.waitForSelector('input[name=code]:focus')
  await expectAccessible(page, '.account-panel')
  // Without the blur, the keys would go to the code field and prove nothing about what lies behind
  // the dialog. After them, the panel must still be at the code, and the node still there.
  await page.evaluate(() => (document.activeElement as HTMLElement).blur())
  await page.keyboard.press('Backspace')
  await page.keyboard.press('Escape')
  await page.locator('.fx-notice button').click()
  await shown('Send again in')
  expect(await page.$$('.vue-flow__node')).toHaveLength(1)

  await fill('code', '123456')
  await page.keyboard.press('Enter')
  await shown('2,000 credits')
  await expect.poll(() => page.evaluate(() => document.body.innerText)).not.toContain('has expired')
  await canvasOpens()
  // Another account has signed in, yet the canvas begun before must open again with its one node.
  await expect.poll(async () => (await page.$$('.vue-flow__node')).length).toBe(1)
  await expectAccessible(page)
})

test('a session that ends while something can’t be saved leaves the page as it is, also when the user signs in again', async () => {
  await goOn()
  const email = await signedInAs()
  // A handle to this very element: if the page were built anew, even with the same content, it
  // would no longer be connected.
  const before = (await page.$('.desktop-frame__page'))!
  await page.evaluate(() => {
    const refuse = () => Promise.reject(new Error('An upload still runs'))
    Object.assign(window, { release: window.quorDesktop!.registerSaveHandler(refuse) })
  })
  await controlCloud(desk.cloud, 'expire', { email })
  // Awaited, so that the expiry is known before the event below makes the page ask.
  await page.evaluate(() => fetch('/api/imagine/session?fresh=1'))
  await page.evaluate(() => void dispatchEvent(new Event('online'))) // the page asks again, as it does by itself
  await shown('has expired')

  await page.locator('.fx-notice button').click()
  await fill('email', email)
  await fill('code', '123456')
  await page.keyboard.press('Enter')
  await page.waitForSelector('.account-panel', { hidden: true })
  await expect.poll(() => page.evaluate(() => document.body.innerText)).not.toContain('has expired')
  expect(await before.evaluate(element => element.isConnected)).toBe(true)
  // The next test signs out on this same page, which a handler that still refuses would prevent.
  await page.evaluate(() => (window as unknown as { release(): void }).release())
})

test('whoever describes a picture before signing in gets there from its prompt', async () => {
  await goOn()
  await signOut()
  await page.evaluate(() => void dispatchEvent(new Event('quor-open-home')))
  await press('button', 'New canvas Start a fresh project')
  await canvasOpens()
  await press('button', 'Generate image')
  await press('button', 'Sign in to choose a model')
  // The panel must come up at the email field by itself, straight from the prompt.
  await page.waitForSelector('.account-panel input[name=email]')
})
