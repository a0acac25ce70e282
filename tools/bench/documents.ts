/*
 * Times the document panel in a browser: its tree and filter, the search through files, quick
 * open, and the editing of long texts. Each comparison opens a desk of its own, puts files into
 * the project, opens the app anew and then acts by keyboard and mouse until an awaited element or
 * frame appears. The small case runs before the large one, because files are added and not removed
 * in between.
 */
import type { Comparison } from './comparison.ts'
import { openCanvasDesk } from '#tests/support/canvas-desk'

type Desk = Awaited<ReturnType<typeof openCanvasDesk>>

/**
 * The clock runs in Node, so the trips to the browser count on both sides of a ratio. If the work
 * fails, the error passes through and there is no time.
 */
async function timed(work: () => Promise<unknown>) {
  const start = performance.now()
  await work()
  return performance.now() - start
}

/** Fills the project up to a number of files, and opens it anew. */
async function fill({ ask, open }: Desk, from: number, to: number, name: string, content: object) {
  // The upper number is left out: 0 to 999 makes `0.md` to `998.md`, and the next call can go on
  // from 999.
  for (let number = from; number < to; number++)
    await ask('PUT', `files?exclusive=1&path=${number}${name}`, content)
  await open()
}

async function showDocuments({ page }: Desk) {
  await page.click('.panel-switcher > :last-child')
  await page.waitForSelector('[role=treeitem]')
}

/** Opening the tree and filtering it, and searching its files. */
export async function compareDocumentTree(): Promise<Comparison[]> {
  const app = await openCanvasDesk('?canvas&lang=en')
  await using _ = app.desk
  const { page, press } = app
  page.setDefaultTimeout(120_000)
  // The name `0.md` has no 7 in it, so its row has to vanish once the filter works.
  const useTree = () =>
    timed(async () => {
      await showDocuments(app)
      await page.type('.file-tree input', '7')
      await page.waitForSelector('[role=treeitem][title="0.md"]', { hidden: true })
    })

  await fill(app, 0, 999, '.md', { text: 'A fox' })
  const small = await useTree()
  await page.focus('[role=treeitem]')
  await press('Control', 'Shift', 'F')
  const searching = await timed(async () => {
    // The files say "A fox", so no hit can end the wait early; the message that the search has
    // finished does.
    await page.keyboard.type('hare\n')
    await page.waitForSelector('::-p-text(Search finished)')
  })
  // The base reads the same 999 files one by one from within the page. Without `no-store` the
  // browser's cache could answer instead of the server. The count has to follow the one given to
  // `fill`.
  const fetching = await timed(() =>
    page.evaluate(async () => {
      for (let number = 0; number < 999; number++)
        await (await fetch(`/api/imagine/workspace/files?path=${number}.md`, { cache: 'no-store' })).text()
    }),
  )
  await fill(app, 999, 9999, '.md', { text: 'A fox' })
  return [
    {
      name: 'the tree and its filter, 10,000 / 1,000 files',
      unit: 'ms',
      ours: await useTree(),
      bare: small,
      goal: 'at most 12',
    },
    { name: 'searching 1,000 files', unit: 'ms', ours: searching, bare: fetching, goal: 'at most 2' },
  ]
}

export async function compareDocumentQuickOpen(): Promise<Comparison> {
  const app = await openCanvasDesk()
  await using _ = app.desk
  const data = { outputs: { text: { dataType: 'STRING', value: 'A fox' } } }
  const nodes = [{ id: 'text', type: 'remote-note', position: { x: 0, y: 0 }, data }]
  async function withCanvases(from: number, to: number) {
    await fill(app, from, to, '.json', { quorvexCanvas: true, nodes, edges: [] })
    await showDocuments(app)
    // Measured from the keys to the first option in the list, with the tree already shown.
    return timed(() => app.press('Control', 'p').then(() => app.page.waitForSelector('[role=option]')))
  }
  // This has to come first: the second call adds 180 canvases to these 20.
  const bare = await withCanvases(0, 20)
  return {
    name: 'quick open, 200 / 20 canvases',
    unit: 'ms',
    bare,
    ours: await withCanvases(20, 200),
    goal: 'at most 12',
  }
}

/** Plain texts and ten times as long ones: what is done to them, until the next frame is drawn. */
export async function compareDocumentTexts(): Promise<Comparison[]> {
  const app = await openCanvasDesk('?canvas&lang=en')
  await using _ = app.desk
  const { page, press, store } = app
  // The timeout set within a frame's callback runs as a task after it, when the frame has had its
  // turn to be painted.
  const drawn = () => page.evaluate(() => new Promise(done => requestAnimationFrame(() => setTimeout(done))))
  const view = '.ext-view[data-active]'

  async function open(lines: number) {
    // A line has 59 bytes, so 8,500 lines make about 0.5 MB and 85,000 about 5 MB.
    const line = 'The fox runs along the river, and the hare looks after it.\n'
    await store(`${lines}.txt`, 'text/plain', Buffer.from(line.repeat(lines)))
    await app.open()
    await showDocuments(app)
    const opening = await timed(async () => {
      await page.locator(`[role=treeitem][title="${lines}.txt"]`).click({ count: 2 })
      // The label carries the number of lines, so a text opened earlier in the same desk can't be
      // taken for this one.
      await page.waitForSelector(`${view} [role=textbox][aria-label="${lines}.txt"]`)
      await drawn()
    })
    await page.click(`${view} [role=textbox]`)
    return opening
  }
  async function write(lines: number) {
    const opening = await open(lines)
    // The first letter stays out of the time, so the 16 that follow meet a text that is already
    // being edited.
    await page.keyboard.type('a')
    const keys = await timed(() => page.keyboard.type('fox in the night').then(drawn))
    return { opening, keys }
  }
  async function replace(lines: number) {
    await open(lines)
    await press('Control', 'h')
    await page.type(`${view} [aria-label="Find text"]`, 'fox')
    await page.type(`${view} [aria-label="Replace with"]`, 'wolf')
    // The button is looked up before the clock starts. Each line holds "fox" once, so its press
    // replaces as many words as there are lines.
    const button = await page.waitForSelector(`${view} ::-p-aria([name="Replace all"])`)
    return timed(() => button!.click().then(drawn))
  }

  const [short, long] = [await write(8_500), await write(85_000)]
  const shared = { unit: 'ms', goal: 'at most 12' }
  return [
    { name: 'A text of 5 MB is opened, or of 0.5', bare: short.opening, ours: long.opening, ...shared },
    { name: '16 letters in a text of 5 MB, or of 0.5', bare: short.keys, ours: long.keys, ...shared },
    {
      name: '"Replace all" on 20,000 lines, or on 2,000',
      bare: await replace(2_000),
      ours: await replace(20_000),
      ...shared,
    },
  ]
}
