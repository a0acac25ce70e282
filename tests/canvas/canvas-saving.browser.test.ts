/*
 * Checks that edits to a canvas outlast what may come between them and the disk: a quick change of
 * tabs, a failing server, a ruined file, leaving, a reload, a second tab, closing and a crash. The
 * first tests share one desk and build on each other, as two.json is opened once and edited in
 * several of them, so their order matters. The test with two tabs runs a server and a browser of
 * its own. Edits go in through the page, and what was kept is read from the server's files, from
 * the page, or from a newly started app.
 */
import type { Page } from 'puppeteer-core'
import { afterAll, expect, test, vi } from 'vitest'
import type { CanvasDocument } from '#creative-core/canvas-document'
import { startTestRuntime } from '#runtime/start-test-runtime'
import { launchBrowser } from '#tests/support/browser'
import { openCanvasDesk, text } from '#tests/support/canvas-desk'
import { control } from '#tests/support/control'
import { leadTo } from '#tests/support/lead-to'
import { builtPage } from '#tools/setup/page-build'

const { desk, page, ask, show, drag } = await openCanvasDesk()
afterAll(() => desk[Symbol.asyncDispose]())

/** Edits here are to nodes' names, which the canvas's own file holds. */
const field = (id: string) => `.canvas:not([inert]) [data-id="${id}"] .node-title` as const
const textOf = (on: Page, id: string) => on.$eval(field(id), ({ textContent }) => textContent.trim())
const openTab = (name: string) => control(page, name, 'tab').click()
const notices = (on: Page) => on.$$eval('.fx-notice', all => all.map(({ textContent }) => textContent))

/**
 * Works by events inside the page and not by mouse and keyboard, so that two tabs can be edited at
 * the same time although one of them is in the background.
 */
async function type(on: Page, id: string, words: string) {
  await expect.poll(() => on.$(field(id))).not.toBeNull()
  await on.$eval(
    field(id),
    async (title, words) => {
      const head = title.closest('.node-head')!
      title.dispatchEvent(new MouseEvent('dblclick', { bubbles: true }))
      // Gives the page a turn to put the input in place of the title before it is looked for.
      await new Promise(resolve => setTimeout(resolve))
      const input = Object.assign(head.querySelector('input')!, { value: words })
      input.dispatchEvent(new Event('input'))
      input.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter' }))
    },
    words,
  )
}

/**
 * Clicking the empty board near the right edge makes Tab open the menu of new nodes. If a node or
 * panel still lay there, the click would go to that instead.
 */
async function addText(on: Page) {
  // beside the last one and its panel, once the view has moved to show these
  await on.waitForFunction(() => document.elementFromPoint(innerWidth - 10, 300)?.matches('.vue-flow__pane'))
  await on.mouse.click(await on.evaluate(() => innerWidth - 10), 300)
  await on.keyboard.press('Tab')
  await control(on, '文本', 'menuitem').click()
  await on.waitForSelector('.selected .text-body')
}

/**
 * Reads the names from the file on the server, so a match means that the edit has been saved and
 * not just drawn.
 */
async function stored(path: string) {
  const { nodes } = await ask<CanvasDocument>('GET', `files?path=${path}`)
  return nodes.map(({ data }) => data!.label)
}

async function revisionOf(path: string) {
  const { entries } = await ask<{ entries: { path: string; revision: string }[] }>('GET', 'files')
  return entries.find(entry => entry.path === path)!.revision
}

/** What becomes of the page's next saves. */
const saves = (how: 'slow' | 'failing' | 'fine') =>
  page.evaluate(how => {
    const own = window as { send?: typeof fetch }
    // The page's own fetch is kept at the first call. Later calls wrap that one again and not each
    // other, so “fine” really ends a slowdown or failure set before.
    const send = (own.send ??= window.fetch)
    window.fetch = async (address, init) => {
      // Reading the body as text works whatever kind it is. Requests that don't mention saveCanvas
      // go out untouched, so the rest of the page keeps its connection.
      if (!(await new Response(init?.body).text()).includes('saveCanvas')) return send(address, init)
      if (how === 'failing') throw new TypeError('Failed to fetch')
      if (how === 'slow') await new Promise(resolve => setTimeout(resolve, 1000))
      return send(address, init)
    }
  }, how)

test('canvases that are left while they save keep their edits', async () => {
  await show('one.json', { nodes: [text('a', 0, 0)] })
  await show('two.json', { nodes: [text('b', 0, 0)] })
  await saves('slow')
  // The save takes at least a second and the tab is changed right after the edit, so the canvas is
  // left before its file has the new name.
  await type(page, 'b', 'left at once')
  await openTab('one')
  await type(page, 'a', 'left as well')
  await openTab('two')
  // Read once, without polling: the page has to show its own edit whatever the file holds by now.
  expect(await textOf(page, 'b')).toBe('left at once')
  await expect.poll(() => stored('two.json')).toEqual(['left at once'])
  await expect.poll(() => stored('one.json')).toEqual(['left as well'])
})

test('a server that fails for a while is told, and then has everything', async () => {
  // two.json is still the open canvas from the test before, so nothing is shown anew here.
  await saves('failing')
  await type(page, 'b', 'kept meanwhile')
  await expect.poll(() => notices(page)).toEqual([expect.stringContaining('正在自动重试')])
  // No further edit is made: the retry has to bring the earlier one, and the notice has to go by
  // itself.
  await saves('fine')
  await expect.poll(() => stored('two.json')).toEqual(['kept meanwhile'])
  await expect.poll(() => notices(page)).toEqual([])
})

test('a canvas whose file others have ruined goes on in a copy, and the file can be deleted', async () => {
  await show('ruined.json', { nodes: [text('r', 0, 0)] })
  // The revision is asked for at each attempt, because a save by the page in between changes it
  // and a write with the old one would be refused.
  const ruin = async () =>
    ask('PUT', `files?path=ruined.json&revision=${await revisionOf('ruined.json')}`, { quorvexCanvas: true })
  await vi.waitFor(ruin, 30_000) // the page may be saving what it has just opened
  await type(page, 'r', 'written on')
  // The refresh finds a file that is no canvas any more, while the page still holds “written on”;
  // that edit has to go on in the copy.
  await control(page, '刷新画布').click()
  const title = '.canvas:not([inert]) .node-title'
  await page.locator('.el-message ::-p-text(已损坏)').wait()
  await expect.poll(() => page.$eval(title, ({ textContent }) => textContent.trim())).toBe('written on')
  // Has what is pending stored now, before the ruined file is deleted below.
  await page.evaluate(() => window.quorDesktop!.flushSave())

  await page.locator('::-p-aria([role="tab"][name="ruined"])').click({ button: 'right' })
  await control(page, '删除画布', 'menuitem').click()
  await control(page, '删除', 'button', '[role=alertdialog]').click()
  await expect.poll(() => page.$('::-p-aria([role="tab"][name="ruined"])')).toBeNull()
})

test('the canvas is left only when it is saved, however slowly', async () => {
  await leadTo(page, '/')
  const press = (name: string) => control(page, name).click()
  // Waits until the opening cover is gone as well as for the canvas, because the cover would catch
  // the clicks that follow.
  const openProject = async () => {
    await page.locator('.project-card__open').click()
    await page.waitForSelector('.canvas-opening', { hidden: true })
    await page.waitForSelector('[data-canvas-ready]')
  }
  await openProject()
  await openTab('two')
  // With saves failing, going home asks first, and the test chooses to stay. With slow ones it
  // leaves without a question, and the name has to be there on return.
  await saves('failing')
  await type(page, 'b', 'left for home')
  await press('返回主界面')
  await press('留在项目')
  await saves('slow')
  await press('返回主界面')
  await openProject()
  expect(await textOf(page, 'b')).toBe('left for home')
})

test('a reload in the middle of a drag keeps what was moved', async () => {
  await show('moved.json', { nodes: [text('c', 0, 0)] })
  const place = () =>
    page.$eval('[data-id=c]', node => Math.round(new DOMMatrix(getComputedStyle(node).transform).e))
  const { x, y } = (await (await page.$('[data-id=c] .node-title'))!.boundingBox())!
  // The last argument leaves the mouse button down, so the reload comes before the drop that would
  // normally end the move.
  await drag([x + 5, y + 5], [x + 105, y + 105], false)
  const moved = await place()
  expect(moved).toBeGreaterThan(100)
  // The wait begins before the reload is asked for, as the navigation could otherwise be over
  // before anyone waits for it.
  const loaded = page.waitForNavigation()
  await page.evaluate(() => void window.quorDesktop!.reload())
  await loaded
  // The button is released after the new page has loaded, so this can't be what saved the move.
  await page.mouse.up()
  await page.waitForSelector('[data-id=c]')
  expect(await place()).toBe(moved)
})

/** The server without its window, and a plain browser. */
async function openTabs() {
  // If a later step of the start throws, the stack stops what is already running. Once everything
  // is up, move hands it over to the returned object, and from there the browser is closed before
  // the server, in reverse order of their start.
  await using opened = new AsyncDisposableStack()
  const runtime = opened.adopt(
    await startTestRuntime({ webRoot: builtPage(), requestFetch: async () => Response.json({}) }),
    ({ stop }) => stop(),
  )
  const browser = opened.use(await launchBrowser())
  // The plain browser has no window of the app to let it in, so it gets the server's token as a
  // cookie.
  await browser.setCookie({ name: 'quor_desktop', value: runtime.token, domain: '127.0.0.1' })
  const running = opened.move()
  async function nodesOf(path: string) {
    const { body } = await runtime.ask('GET', `/api/imagine/workspace/files?path=${path}`)
    return (body as CanvasDocument).nodes
  }
  return {
    async open() {
      const tab = await browser.newPage()
      await tab.goto(`${runtime.address}?canvas&lang=zh-CN`)
      await tab.waitForSelector('[data-canvas-ready]')
      return tab
    },
    storedNodes: () => nodesOf('画布1.json'),
    /** The nodes of each canvas that keeps edits after a conflict. */
    async keptNodes() {
      const { body } = await runtime.ask('GET', '/api/imagine/workspace/files')
      const { entries } = body as { entries: { path: string }[] }
      const kept = entries.filter(({ path }) => path.includes('本页保留'))
      return Promise.all(kept.map(({ path }) => nodesOf(path)))
    },
    [Symbol.asyncDispose]: () => running.disposeAsync(),
  }
}

test('two tabs on one canvas: other nodes are joined, and of two edits to one name both are kept', async () => {
  await using tabs = await openTabs()
  const one = await tabs.open()
  await addText(one)
  await addText(one)
  // A text node counts as stored here once it has a path for its text. The second tab opens after
  // that, so both begin with the same two nodes.
  const bound = { data: { textPath: expect.any(String) } }
  await expect.poll(tabs.storedNodes).toMatchObject([bound, bound])
  const [first, second] = (await tabs.storedNodes()).map(({ id }) => id) as [string, string]
  const two = await tabs.open()
  const texts = (tab: Page) => Promise.all([first, second].map(id => textOf(tab, id)))

  await Promise.all([type(one, first, 'one'), type(two, second, 'two')])
  // Whichever tab saves second should get the other's name along with its own, and which one that
  // is isn't fixed; so one tab with both names is enough here. The other catches up when it is
  // brought to the front.
  await expect.poll(async () => [await texts(one), await texts(two)]).toContainEqual(['one', 'two'])
  await one.bringToFront()
  await expect.poll(() => texts(one)).toEqual(['one', 'two'])
  await two.bringToFront()
  await expect.poll(() => texts(two)).toEqual(['one', 'two'])

  await Promise.all([type(one, first, 'mine'), type(two, first, 'yours')])
  const told = async () => (await Promise.all([one, two].map(notices))).flat()
  await expect.poll(told).toEqual([expect.stringContaining('画布已在其他页面更新')])
  // Both tabs renamed the same node and either save may have come first. The tab with the notice
  // is the one that was refused; its name is the lost one, to be found in the copy.
  const [refused, accepted] = (await notices(one)).length ? [one, two] : [two, one]
  const [lost, won] = [(await texts(refused))[0], (await texts(accepted))[0]]
  await refused.bringToFront()
  await addText(refused)
  await refused.keyboard.type('a fox')
  const typed = { data: { textSnapshot: 'a fox' } }
  // The refused tab goes on working before it refreshes. The copy therefore has three nodes, the
  // third with the text that was typed after the conflict.
  await expect.poll(tabs.keptNodes).toMatchObject([[{}, {}, typed]]) // also for whoever never refreshes
  // The notice's button takes up the other tab's version: the winning name, and without the third
  // node, which lives on in the copy.
  await refused.locator('.fx-notice button').click()
  await expect.poll(() => texts(refused)).toEqual([won, 'two'])
  await refused.locator('::-p-text(本页保留)').click()
  await expect
    .poll(() =>
      refused.$$eval('.canvas:not([inert]) .node-title', all =>
        all.map(({ textContent }) => textContent.trim()),
      ),
    )
    .toEqual([lost, 'two', expect.any(String)])
  // The edits after the conflict went into the same copy; they didn't make a new one each.
  expect(await tabs.keptNodes()).toHaveLength(1)
})

test('an edit and a saved prompt are there again when the window closes at once, or the app crashes two seconds later', async () => {
  await show('last.json', { nodes: [text('d', 0, 0)] })
  // A given userData starts the app with another folder for the browser's own data, while the
  // project's files stay the same.
  const start = async (userData?: string) => {
    const app = await desk.start({ userData, settings: { page: '/?canvas' } })
    await control(app.page, 'last', 'tab').click()
    await app.page.waitForSelector(field('d'))
    return app
  }
  await type(page, 'd', 'typed and closed')
  await page.evaluate(() => void window.quorDesktop!.close())
  // The next start has to wait until the old processes are gone, or it could meet an app that is
  // still saving.
  await expect.poll(desk.processes).toEqual([])

  const second = await start()
  expect(await textOf(second.page, 'd')).toBe('typed and closed')
  await type(second.page, 'd', 'typed and crashed')
  await second.page.locator(field('d')).click()
  await control(second.page, '保存为预设提示词').click()
  // This is the time that an edit and a prompt may take to reach the disk. Killing the main
  // process afterwards leaves no chance to save on the way out.
  await new Promise(resolve => setTimeout(resolve, 2000))
  second.kill('main')
  await second.exited
  await expect.poll(desk.processes).toEqual([])

  // With fresh browser storage, the name and the prompt can't come from what the page remembered;
  // they have to come from the files.
  const third = await start('without the page’s own storage')
  expect(await textOf(third.page, 'd')).toBe('typed and crashed')
  await third.page.locator(field('d')).click()
  await control(third.page, '预设提示词').click()
  await control(third.page, '我的提示词库', 'tab').click()
  await third.page.locator('.presets ::-p-text(typed and crashed)').wait()
})
