/*
 * Shows canvases in a real browser page that never reports idle time, so nodes far from the view
 * stay without bodies until something needs them. The setup stores pictures, sound and texts, and
 * replaces the page's timers and fetch before its own scripts run. The tests then act by keyboard,
 * by mouse and by agent calls, and compare which nodes still lack a body, how large everything is
 * and what was saved. They share one desk with its stored files, while the canvas files are shown
 * anew by the tests that use them.
 */
import { readFileSync } from 'node:fs'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { JsonRecord } from '#contracts/json'
import type { CanvasDocument, CanvasNode } from '#creative-core/canvas-document'
import { makeMedia } from '#media-core/testing/media'
import { text, wire } from '#tests/support/canvas-desk'
import { openMediaDesk, type MediaDesk } from '#tests/support/media-desk'

let app: MediaDesk

// The ids used further down depend on these names: a text node reads assets/<id>/content.md, and
// the media nodes give the file names as their addresses.
beforeAll(async () => {
  app = await openMediaDesk()
  // The media file is made at its place in the desk, read back from there and then stored under
  // the same name with its type.
  const make = async (name: string, type: string, source: string, options: string[] = []) =>
    app.store(name, type, readFileSync(makeMedia(app.at(name), source, options)))
  await make('shore.png', 'image/png', 'testsrc2=s=640x360', ['-frames:v', '1'])
  await make('waves.mp4', 'video/mp4', 'testsrc2=s=640x360:d=1')
  await make('wind.mp3', 'audio/mpeg', 'sine=d=2')
  await app.store('assets/note/content.md', 'text/plain', Buffer.from('A fox at dusk'))
  // The repeated text has 1500 characters, so the node that shows it grows much taller than one
  // with the single line of 'note'.
  await app.store('assets/tale/content.md', 'text/plain', Buffer.from('A fox at dusk. '.repeat(100)))
  // This runs in every new document ahead of the app's scripts, so the app finds the replaced
  // functions from its first call on.
  await app.page.evaluateOnNewDocument(() => {
    // the page never has time: bodies come only where somebody needs them
    window.requestIdleCallback = () => 0
    // a canvas has been left for long after a moment
    const wait = window.setTimeout.bind(window)
    // Only a delay of exactly 300000 ms is cut, to 300 ms. Other delays pass unchanged, so the
    // rest of the page keeps its usual timing.
    const soon = (run: () => void, time?: number) => wait(run, time === 300_000 ? 300 : time)
    window.setTimeout = soon as typeof setTimeout
    // long texts are read late
    const { promise, resolve } = Promise.withResolvers<void>()
    const ask = window.fetch.bind(window)
    // The flag is looked up at each request, so tests that don't set it read 'tale' at once. After
    // the promise is resolved, later reads in the same document no longer wait.
    const patient: typeof fetch = async (address, options) => {
      if (localStorage.slow && String(address).includes('tale')) await promise
      return ask(address, options)
    }
    // The resolver becomes a global of the page, because the tests release the text from outside
    // by evaluating 'readTale()'.
    Object.assign(window, { fetch: patient, readTale: resolve })
  })
})
// The desk is still undefined when opening it failed; the optional call then keeps that first
// error from being followed by a second one.
afterAll(() => app?.[Symbol.asyncDispose]())

/**
 * It is added to x only. A node given as [400, 0] stands at x 30400, far outside a view that
 * starts near the origin.
 */
const FAR = 30_000
const port = (id: string, type: string, dataType: string, label: string) => ({ id, type, dataType, label })
/**
 * Builds a media node that already has its result. The kind is used three times: 'image' gives the
 * type remote-imageNode, the output key 'image' and the data type 'IMAGE'. For audio the spread of
 * false adds nothing, so a sound has no pixel size.
 */
const filled = (
  id: string,
  kind: string,
  [x, y]: [number, number],
  file: string,
  mimeType: string,
  ports: object[],
) => ({
  id,
  type: `remote-${kind}Node`,
  position: { x: FAR + x, y },
  data: {
    label: id,
    handles: ports,
    outputs: { [kind]: { dataType: kind.toUpperCase(), value: { url: file, mimeType } } },
    ...(kind !== 'audio' && { mediaPixels: { width: 640, height: 360 } }),
  },
})
/**
 * The node carries only the path of its text, so the text has to be fetched before the node can
 * show it or be measured with it.
 */
const stored = (id: string, x: number, y: number) => ({
  id,
  type: 'remote-textNode',
  position: { x: FAR + x, y },
  data: { label: id, textPath: `assets/${id}/content.md` },
})
/**
 * Only 'near' is at the origin; the other four are moved out by FAR. The second wire names its
 * source handle, since the port of 'waves' has the id 'video'.
 */
const canvas = {
  nodes: [
    text('near', 0, 0),
    stored('note', 0, 0),
    filled('shore', 'image', [400, 0], 'shore.png', 'image/png', [
      port('in', 'target', 'IMAGE', '来源图片'),
      port('image', 'source', 'IMAGE', '图片输出'),
    ]),
    filled('waves', 'video', [0, 400], 'waves.mp4', 'video/mp4', [
      port('video', 'source', 'VIDEO', '视频输出'),
    ]),
    filled('wind', 'audio', [700, 400], 'wind.mp3', 'audio/mpeg', [
      port('audio', 'source', 'AUDIO', '音频输出'),
    ]),
  ],
  edges: [wire('near', 'note'), { ...wire('waves', 'note'), sourceHandle: 'video' }],
}
/** Nodes that have no body now. */
const late = (canvas = ':not([inert])') =>
  app.page.$$eval(`.canvas${canvas} .vue-flow__node:has(.late-node)`, all =>
    all.map(node => node.getAttribute('data-id')),
  )
/**
 * Takes a print of the layout: one entry for each node with its size, then one for each wire with
 * its path. Fractions in the paths are rounded, so 12.4 becomes 12 and a shift below a pixel
 * doesn't count as a move. The offset sizes are free of the canvas zoom, so a print can be
 * compared across views.
 */
const boxes = () =>
  app.page.evaluate(() => [
    ...[...document.querySelectorAll<HTMLElement>('.canvas:not([inert]) .vue-flow__node')].map(
      ({ dataset, offsetWidth, offsetHeight }) => [dataset.id, offsetWidth, offsetHeight].join(' '),
    ),
    ...[...document.querySelectorAll('.canvas:not([inert]) .canvas-edge')].map(wire =>
      wire.getAttribute('d')!.replace(/\d+\.\d+/g, place => String(Math.round(Number(place)))),
    ),
  ])

test('nodes far from the view do without bodies until it gets there, and nothing moves then', async () => {
  await app.show('late.json', canvas)
  expect(await late()).toEqual(['note', 'shore', 'waves', 'wind'])
  const before = await app.settled(boxes)
  // Five nodes and two wires. Without this count, two empty prints would also be equal at the end.
  expect(before).toHaveLength(7)

  // The search takes the view to 'wind'. The other three stand within 700 by 400 of it, so all
  // four are expected to get their bodies.
  await app.press('Control', 'KeyF')
  await app.page.waitForSelector('[type=search]:focus')
  await app.page.keyboard.type('wind')
  await app.press('ArrowDown')
  await app.press('Enter')
  await expect.poll(() => late()).toEqual([])
  expect(await app.settled(boxes)).toEqual(before)
})

test('agents, copies, deletion, undo and the palette find nodes that have no body yet as they find others', async () => {
  await app.show('asked.json', canvas)
  const call = app.conversation('asked.json')
  const { nodeTools } = await call('getNodeTools', { nodeIds: ['waves'], limit: 50 })
  expect(nodeTools.map(({ name }: { name: string }) => name)).toEqual(
    expect.arrayContaining(['node:processVideo', 'node:captureVideoFrame', 'node:controlPlayback']),
  )
  const read = { nodeId: 'note', name: 'node:getText', args: { offset: 0, limit: 100 } }
  expect(await call('nodeTools', read)).toMatchObject({ text: 'A fox at dusk' })
  // 'waves' and 'note' have bodies by now because the calls above asked for them. The two that
  // nobody asked about still do without.
  expect(await late()).toEqual(['shore', 'wind'])

  const { rootIds } = await call('duplicateNodes', { nodeIds: ['shore'] })
  const output = { image: { value: { mimeType: 'image/png' } } }
  const outputsOf = async (id: string) =>
    (await call('getCanvasNodes', { nodeIds: [id], fields: ['outputs'] })).nodes[0].outputs
  expect(await outputsOf(rootIds[0])).toMatchObject(output)

  await call('deleteNodes', { nodeIds: ['wind'] })
  // 'wind' is off the list because it was deleted, 'shore' because it was copied. The copy has a
  // body too, or its id would stand here.
  expect(await late()).toEqual([])
  await call('undoCanvas')
  // 'wind' had no body when it was deleted, and its output must still come back whole with the
  // undo.
  expect(await outputsOf('wind')).toMatchObject({ audio: { value: { url: 'wind.mp3' } } })

  // A fresh file starts again with bodyless nodes. The tool waited for below cuts sound at
  // silences, and 'wind' is the only sound on the canvas.
  await app.show('palette.json', canvas)
  await app.click('全部功能')
  await app.page.waitForSelector('.tool-palette button[title=按静音切分]:enabled')
})

test('a canvas that was left for long gives up bodies; it comes back whole, with its undo and what was open', async () => {
  // Brings the far nodes into view: 'note' goes from 30000 to 500 and 'wind' from 30700 to 1200.
  // At zoom 0.3 with an offset of 100, 'wind' then shows at 460.
  const nodes = canvas.nodes.map(node => ({
    ...node,
    position: node.id === 'near' ? node.position : { ...node.position, x: node.position.x - FAR + 500 },
  }))
  // This canvas is opened first, so that 'left' is the one in front and there is another tab to
  // turn to.
  await app.show('other.json', { nodes: [text('b', 0, 0)] })
  await app.show('left.json', { ...canvas, nodes, viewport: { x: 100, y: 200, zoom: 0.3 } })
  const call = app.conversation('left.json')
  // Leaves one step in the undo history, which has to outlast the time in the background.
  await call('renameNodes', { renames: [{ nodeId: 'shore', label: 'coast' }] })
  // Moves the one-second video to its middle, a state that lives in the player and would be lost
  // with the body.
  await call('nodeTools', {
    nodeId: 'waves',
    name: 'node:controlPlayback',
    args: { action: 'seek', time: 0.5 },
  })
  const before = await app.settled(boxes)

  const tab = (name: string) => app.page.locator(`[role=tab] ::-p-text(${name})`).click()
  await tab('other')
  const behind = () => late('[inert]')
  // The shortened timer must run out first, hence the poll. The list may hold more nodes than
  // these three.
  await expect.poll(behind).toEqual(expect.arrayContaining(['note', 'shore', 'wind']))
  expect(await behind()).not.toContain('waves') // it stands where the user has left it

  await tab('left')
  await app.page.waitForSelector('.canvas:not([inert]) [data-id=shore] img')
  expect(await late()).toEqual([])
  expect(await app.settled(boxes)).toEqual(before)
  // The undo takes back the rename, so the title changes from 'coast' to 'shore'.
  await app.press('Control', 'KeyZ')
  await app.page.waitForSelector('[data-id=shore] .node-title ::-p-text(shore)')
})

test('whoever needs a text that is still to be read waits for it: an order, and a new place for nodes', async () => {
  await app.signIn()
  await app.open() // the page has first to take over the account's last canvas
  await app.page.evaluate(() => void (localStorage.slow = 'yes'))
  const picture = {
    id: 'new',
    type: 'remote-imageGenerationNode',
    position: { x: 500, y: 0 },
    data: { label: 'new', prompt: 'Paint it' },
  }
  const nodes = [text('near', 0, 0), picture, stored('tale', 0, 0), stored('note', 0, 300)]
  // Starts the call without awaiting it, because a call that waits for the text can't end before
  // readTale() runs. The race gives a call that doesn't wait the time to answer too early, until
  // the layout has come to rest. Only then is the text released and the answer returned.
  const whileUnread = async (name: string, args: JsonRecord) => {
    await app.show('unread.json', { nodes, edges: [wire('tale', 'new')] })
    const call = app.conversation('unread.json')
    const answer = call(name, args)
    await Promise.race([answer, app.settled(boxes)])
    await app.page.evaluate('readTale()')
    return answer
  }

  await whileUnread('nodeTools', { nodeId: 'new', name: 'node:generateImage', args: {} })
  const history = () =>
    app.page.evaluate(async () => (await fetch('/api/imagine/history?project=default')).text())
  // The node's own prompt is 'Paint it', and only 'tale' is wired to it. These words can therefore
  // reach the order only from the text that was still unread.
  await expect.poll(history).toContain('A fox at dusk')

  const moved = await whileUnread('arrangeNodes', { nodeIds: ['tale', 'note'], mode: 'vertical' })
  const [tale, note] = moved.nodes.map(({ position }: CanvasNode) => position.y)
  // The two are placed 300 apart at first. A gap above 480 shows that the height of the long text
  // counted, not that of a node still without it.
  expect(note - tale).toBeGreaterThan(480)

  await app.conversation('unread.json')('moveNodes', {
    moves: [{ nodeId: 'note', position: { x: 0, y: 300 } }],
  })
  await app.page.waitForSelector('[data-id=note] .node-title')

  // what was chosen at the press is framed, also when the user has turned to another node by then
  await app.show('unread.json', { nodes, edges: [wire('tale', 'new')] })
  await app.conversation('unread.json')('selectNodes', { nodeIds: ['tale', 'note'] })
  await app.press('Control', 'KeyG')
  await app.page.click('[data-id=near] .node-title')
  // The first click must have taken effect before the next, or the selection might go straight
  // from the pair to 'new'.
  await app.page.waitForSelector('[data-id=near].selected')
  await app.page.click('[data-id=new] .node-title')
  await app.page.waitForSelector('.notice ::-p-text(正在加载…)') // why it can't be ordered yet
  await app.page.evaluate('readTale()')
  await app.page.waitForSelector('.send-button:enabled')
  // Reads the saved file, not the page: nodes with a parent are those that were put in a frame.
  const framed = async () => {
    const { nodes } = await app.ask<CanvasDocument>('GET', 'files?path=unread.json')
    return nodes.filter(({ parentNode }) => parentNode).map(({ id }) => id)
  }
  await expect.poll(framed).toEqual(['tale', 'note'])
  // who wants to write in a text, but has gone on to another node by then, keeps the keyboard there
  await app.show('unread.json', {
    nodes: [stored('tale', 0, 0), stored('note', 500, 0)],
    viewport: { x: 300 - FAR, y: 200, zoom: 1 },
  })
  // The viewport moves x by 300 - 30000, so 'tale' stands at 300 and 'note' at 800, both in view.
  // The double click asks to write while the text is still held back.
  await app.page.locator('[data-id=tale] .text-body').click({ count: 2 })
  await app.page.click('[data-id=note] .node-title')
  await app.page.waitForSelector('[data-id=note].selected')
  await app.page.evaluate('readTale()')
  await app.page.waitForSelector('[data-id=tale] ::-p-text(A fox)')
  // The text has to be there before this check, since an editor could not have opened earlier and
  // the check would pass too soon.
  expect(await app.page.$('[data-id=tale] [contenteditable=true]')).toBeNull()
})
