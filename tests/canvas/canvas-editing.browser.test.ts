/*
 * Drives the canvas in a real page with mouse and keys, then checks what lies on it or in the
 * project's files. One desk is opened for all tests and a project begun before each, so a test
 * that switches a setting on the shared page switches it back. The usual path is to show a canvas,
 * act, and poll `look` until the page has caught up. `look` gives one string per node, with name,
 * x, y, width and height in canvas units, and last the number of wires. So an expected length is
 * the number of nodes plus one, and an empty canvas is `[0]`.
 */
import { afterAll, beforeEach, expect, test } from 'vitest'
import type { CanvasDocument } from '#creative-core/canvas-document'
import { openCanvasDesk, text, three, wire } from '#tests/support/canvas-desk'
import { control } from '#tests/support/control'

const { desk, page, ask, beginProject, show, press, look, settled, drag } = await openCanvasDesk()
beforeEach(beginProject)
afterAll(() => desk[Symbol.asyncDispose]())

/**
 * The rectangle has to begin on bare canvas, or the drag would move a node instead of selecting.
 * It reaches far enough right to take in the third node of `three`; the grouping test stops at x
 * 700 to leave that one out.
 */
const selectAll = () => drag([60, 120], [1300, 800])

/** Changes that are each one step to undo, and how many wires there are then. They begin with all nodes selected. */
const changes: [string, number, () => Promise<unknown>][] = [
  ['grouping', 2, () => press('Control', 'KeyG')],
  ['duplicating, with the wires among the copies', 4, () => press('Control', 'KeyD')],
  ['deleting', 0, () => press('Backspace')],
  ['arranging in a grid', 2, () => page.locator('::-p-aria(宫格排列)').click()],
  ['moving all nodes', 2, () => drag([470, 239], [530, 309])],
  [
    'copies dragged off with Alt',
    2,
    async () => {
      await page.keyboard.down('Alt')
      await drag([470, 239], [530, 409])
      await page.keyboard.up('Alt')
    },
  ],
  ['arranging the canvas', 2, () => press('Alt', 'Shift', 'KeyF')],
]

// The changes share one canvas, so each round has to end with an undo that restores `before`;
// otherwise the next change would begin from the wrong state.
test('each change is one step to undo and to redo', async () => {
  await show('steps.json', three)
  const before = await look()
  for (const [name, wires, change] of changes) {
    await selectAll()
    await change()
    // Waiting for any difference comes first, as reading at once could still find the old state.
    // The first difference may be only part of the change, so the state to compare with after redo
    // is read through `settled`.
    await expect.poll(look, { message: name }).not.toEqual(before)
    const after = await settled(look)
    // The last entry is the number of wires: `three` has 2, duplicating adds 2 among the copies
    // and makes 4, while copies dragged off with Alt bring none and leave 2.
    expect(after.at(-1), name).toBe(wires)
    await press('Control', 'KeyZ')
    await expect.poll(look, { message: `undo ${name}` }).toEqual(before)
    await press('Control', 'Shift', 'KeyZ')
    await expect.poll(look, { message: `redo ${name}` }).toEqual(after)
    await press('Control', 'KeyZ')
    await expect.poll(look, { message: `undo ${name}` }).toEqual(before)
  }
})

test('on a canvas that snaps, nodes come back to their own places', async () => {
  // These positions are deliberately odd, so that a node put back by way of the grid would show up
  // with other numbers.
  await show('snapping.json', { nodes: [text('a', 5, 7), text('b', 501, 3)] })
  const before = await look()
  await control(page, '网格吸附').click()
  await selectAll()
  await press('Backspace')
  await expect.poll(look).toEqual([0])
  await press('Control', 'KeyZ')
  // The length only tells that both nodes are back. Their places are compared after that, once
  // they have settled, since a late snap would otherwise go unseen.
  await expect.poll(look).toHaveLength(3)
  expect(await settled(look)).toEqual(before)
  // The same button switches snapping off again, as the tests that follow use the same page.
  await control(page, '网格吸附').click()
})

/** As the system's keys do it, the clipboard comes with an event. They may be held for a moment. */
async function paste([x, y]: [number, number]) {
  // The pointer goes first because pasted nodes land where it is.
  await page.mouse.move(x, y)
  await page.keyboard.down('Control')
  // Runs three times without a release between, so the second and third count as repeats of a held
  // key. The `Paste` command makes the browser fire its own paste event, which a bare key press
  // from here would not. Nodes must come only once for all three, whereas words in a field come
  // three times.
  for (let times = 3; times--;) await page.keyboard.down('KeyV', { commands: ['Paste'] })
  await page.keyboard.up('KeyV')
  await page.keyboard.up('Control')
}

const copied = () => page.evaluate(() => window.quorDesktop!.readClipboardText())
/**
 * Returns only when the clipboard's text has changed, so a paste that follows can't get the
 * previous copy. This relies on every copy writing a text unlike the one before, even for the same
 * nodes.
 */
async function copyAll() {
  const before = await copied()
  await selectAll()
  await press('Control', 'KeyC')
  await expect.poll(copied).not.toBe(before)
}

test('copied nodes go to other canvases, under the pointer, and keep the wires between them', async () => {
  await show('source.json', three)
  // `toJSON` makes a plain object of the rectangle; the numbers of a `DOMRect` are getters and
  // would be lost on the way out of the page.
  const wire = await page.$eval('.canvas-edge', wire => wire.getBoundingClientRect().toJSON() as DOMRect)
  const places = [
    [640, 700],
    [wire.x + wire.width / 2, wire.y + wire.height / 2],
  ] as const
  const isMarked = () => page.evaluate(() => !getSelection()!.isCollapsed) // that would be copied in place of nodes
  // A double click makes the browser mark words nearby. Neither on bare canvas nor on the middle
  // of a wire may that happen, and Escape closes what the click opened before the next one.
  for (const [x, y] of places) {
    await page.mouse.click(x, y, { count: 2 })
    await press('Escape')
    expect(await isMarked()).toBe(false)
  }
  // The other way round: text that is already marked, in the tabs or in a node, must be let go by
  // a click on a node's title, or the next copy would take the text.
  for (const words of ['[role=tablist]', '[data-id=a] .content']) {
    await page.$eval(words, element => getSelection()!.selectAllChildren(element))
    expect(await isMarked()).toBe(true)
    await page.click('[data-id=a] .node-title')
    expect(await isMarked()).toBe(false)
  }
  await copyAll()
  const empty = { quorvexCanvas: true, nodes: [], edges: [], viewport: { x: 0, y: 0, zoom: 1 } }
  await ask('PUT', 'files?exclusive=1&path=empty.json', empty)
  await show('target.json', { nodes: [text('here', 0, 0)] })
  // All copies move by the same amount and so keep their distances: `a` lands at 200 504, `b` 500
  // to its right, `c` 1200 to its right and 100 lower. The final 2 are the wires among the copies.
  await paste([300, 500])
  await expect
    .poll(look)
    .toEqual(['a 200 504 350 162', 'b 700 504 350 162', 'c 1400 604 350 162', 'here 0 0 350 162', 2])

  await control(page, 'empty', 'tab').click() // the browser takes it for the place of the caret
  await expect.poll(look).toEqual([0])
  // Takes the focus from the tab as well, so that the paste has no focused element to go to and
  // the canvas must still get it.
  await page.evaluate(() => (document.activeElement as HTMLElement).blur())
  await paste([300, 700])
  await expect.poll(look).toHaveLength(4)
})

test('who pastes copied nodes in a field goes on writing there', async () => {
  const picture = { id: 'b', type: 'remote-imageGenerationNode', position: { x: 500, y: 0 }, data: {} }
  await show('field.json', { nodes: [text('a', 0, 0), picture, text('c', 1000, 0)] })
  // The click on bare canvas drops what was chosen or being edited, so that the title click leaves
  // exactly one node to copy.
  const copy = async (id: string) => {
    const before = await copied()
    await page.mouse.click(1200, 700)
    await page.click(`[data-id=${id}] .node-title`)
    await press('Control', 'KeyC')
    await expect.poll(copied).not.toBe(before)
  }
  const written = () => page.evaluate(() => document.activeElement!.textContent)
  const words = await page.$eval('[data-id=a] .content', ({ textContent }) => textContent!.trim())
  await copy('a')
  await page.click('[data-id=c] .content', { count: 2 })
  await page.waitForSelector('[data-id=c] [role=textbox]:focus')
  // Marks the words in the field, not the nodes, so that typing replaces them.
  await press('Control', 'KeyA')
  await page.keyboard.type('See ')
  await paste([300, 500])
  await expect.poll(written).toBe(`See ${words.repeat(3)}`) // words repeat while the keys are held
  await press('Escape')

  // This node has no words to give, so pasting it adds a node to the canvas even though the caret
  // is in a field.
  await copy('b')
  await page.click('[data-id=c] .content', { count: 2 })
  await page.waitForSelector('[data-id=c] [role=textbox]:focus')
  await press('Control', 'KeyA')
  await page.keyboard.type('See')
  await paste([300, 500])
  // Three nodes, one copy and the wire count. The held keys gave one copy, not three.
  await expect.poll(look).toHaveLength(5)
  // The keys after the paste must still reach the field. Backspace takes the surplus `k`; if the
  // focus had gone to the canvas, it would delete the pasted node instead.
  await page.keyboard.type(' herek')
  await press('Backspace')
  expect(await written()).toBe('See here')
})

test('what is pasted stays chosen, also while the copy or a new text is still being made', async () => {
  await show('hasty.json', { nodes: [text('a', 0, 0), text('b', 500, 0)] })
  await selectAll()
  await press('Control', 'KeyC')
  // Pasted without waiting for the clipboard, unlike after `copyAll`, so that the copy may still
  // be under way.
  await paste([300, 500])
  await expect.poll(look).toHaveLength(5)

  /** A text offers this once it won't open its editor any more. */
  const hints = async () => (await page.$$('.vue-flow__node ::-p-text(自己编写内容)')).length
  async function addText(x: number, y: number) {
    await page.mouse.click(x, y, { count: 2 })
    await control(page, '文本', 'menuitem').click()
  }
  await addText(1200, 300)
  await paste([300, 700])
  // Wait until the new text is finished, since that is when it could take the selection from the
  // two nodes pasted after it.
  await expect.poll(hints).toBe(1)
  expect(await page.$$('.vue-flow__node.selected')).toHaveLength(2)

  const answer = await page.evaluateHandle(() => {
    const { fetch } = window
    const { promise, resolve } = Promise.withResolvers<void>()
    // Requests made from now on wait for `promise` and then go through the original `fetch`. The
    // function returned below puts that original back and lets the waiting ones go.
    window.fetch = (...request) => promise.then(() => fetch(...request)) // the text has no file until then
    return () => ((window.fetch = fetch), resolve())
  })
  await addText(900, 450)
  // Selects everything while the new text still waits for its file. When the answer comes, the
  // selection must not shrink to the new text, hence the check that no node is unselected.
  await press('Control', 'KeyA')
  await answer.evaluate(answer => answer())
  await expect.poll(hints).toBe(2)
  expect(await page.$$('.vue-flow__node:not(.selected)')).toEqual([])
})

test.each([
  ['onto another canvas', [['goal', 2, 500]], 'a 200 504 350 162'],
  [
    'where they are wanted last',
    [
      ['goal', 2, 500],
      ['start', 3, 700],
    ],
    'a 200 904 350 162',
  ],
] as const)('nodes that are still being copied can be pasted %s', async (_where, pastes, pasted) => {
  // `goal` has one node and `start` two, which is why the cases expect lengths of 2 and 3 once the
  // tab is shown.
  await show('goal.json', { nodes: [text('here', 0, 0)] })
  await copyAll() // nothing of this is wanted any more
  await show('start.json', { nodes: [text('a', 0, 0), text('b', 500, 0)] })
  const letGo = await page.evaluateHandle(async () => {
    const opening = indexedDB.open('quorvex.nodeClipboard')
    await new Promise(resolve => (opening.onsuccess = resolve))
    const store = opening.result.transaction('nodes', 'readwrite').objectStore('nodes')
    let held = true
    // A transaction closes by itself once it has no request open, so each answer asks again to
    // keep it alive. Being `readwrite`, it holds back any other write to this store. When `held`
    // turns false, no new request follows and the waiting write goes ahead.
    const hold = () => held && (store.get(0).onsuccess = hold) // who writes waits until this ends
    hold()
    return () => (held = false)
  })
  await selectAll()
  await press('Control', 'KeyC')
  for (const [name, shown, y] of pastes) {
    await control(page, name, 'tab').click()
    await expect.poll(look).toHaveLength(shown)
    // The view is at half size, so 200 pixels further down are 400 canvas units: y 500 gives a top
    // of 504 and y 700 one of 904. The second case thus shows that the later paste counts.
    await paste([300, y])
  }
  await letGo.evaluate(letGo => letGo())
  await expect.poll(look).toContain(pasted)
})

test("a group's buttons can be pressed where its own nodes fill the view", async () => {
  // At four times the size a node of 350 by 162 covers 1400 by 648 pixels, and only 20 pixels lie
  // between the two, so the group's buttons have no free space of their own.
  await show('full.json', { viewport: { x: 0, y: 0, zoom: 4 }, nodes: [text('a', 5, 5), text('b', 5, 172)] })
  await press('Control', 'KeyA')
  await press('Control', 'KeyG')
  await expect.poll(look).toHaveLength(4)
  // The click goes to a point on the screen. If a member covered the button, the member would get
  // it and the group would stay.
  await control(page, '解组').click()
  await expect.poll(look).toHaveLength(3)
})

test("who pastes by other keys doesn't by the system's", async () => {
  await show('keys.json', { nodes: [text('a', 0, 0)] })
  await copyAll()
  // Replaces the whole `general` part and keeps the other settings. The event is sent by hand
  // because a browser doesn't tell the window that wrote to the storage.
  const setKeys = (canvasShortcuts: object) =>
    page.evaluate(
      general => {
        const settings = JSON.parse(localStorage['quorvex.canvas.settings'] ?? '{}')
        localStorage['quorvex.canvas.settings'] = JSON.stringify({ ...settings, general })
        window.dispatchEvent(new StorageEvent('storage', { key: 'quorvex.canvas.settings' })) // as from another window
      },
      { canvasShortcuts },
    )
  await setKeys({ paste: 'Ctrl+KeyP' })
  await paste([300, 500])
  // The pointer moves 400 pixels between the two attempts, which is 800 canvas units, so a copy at
  // x 1000 can only come from the new keys. The length of 3 then rules out another one from the
  // old keys.
  await page.mouse.move(700, 500)
  await press('Control', 'KeyP')
  await expect.poll(look).toContain('a 1000 504 350 162')
  expect(await settled(look)).toHaveLength(3)
  // The storage outlives this test, and the others paste with the usual keys.
  await setKeys({})
})

test('plain texts go to another project, and nodes with files of their own stay', async () => {
  const { project } = await ask<{ project: { id: string } }>('POST', 'projects', {
    name: crypto.randomUUID(),
  })
  await show('texts.json', three)
  await copyAll()
  await show('empty.json', { nodes: [text('here', 0, 0)] }, project.id)
  await paste([300, 500])
  await expect.poll(look).toHaveLength(5)

  await show('linked.json', { nodes: [text('linked', 0, 0, '![](assets/x.png)')] })
  await copyAll()
  await show('refusing.json', { nodes: [text('here', 0, 0)] }, project.id)
  await paste([300, 500])
  // The message is awaited first, so the canvas is looked at after the paste has been refused and
  // not merely before it has arrived.
  await page.waitForSelector('.el-message ::-p-text(此节点引用工作区文件，不能跨项目粘贴)')
  expect(await look()).toHaveLength(2)
})

/** In which groups nodes lie, as the file has it: a group by what is directly in it. */
async function groups(path: string) {
  const { nodes } = await ask<CanvasDocument>('GET', `files?path=${path}`)
  // Starts from `''`, which stands for the canvas itself, and descends through `parentNode`. Ids
  // of groups are left out because they aren't known beforehand. Sorting after the mapping makes
  // the order in the file irrelevant: an outer group holding `c` and a group of `b` and `a` gives
  // `((ab)c)`.
  const inside = (id: string): string =>
    nodes
      .filter(({ parentNode }) => (parentNode ?? '') === id)
      .map(node => (node.type === 'canvasGroup' ? `(${inside(node.id)})` : node.id))
      .sort()
      .join('')
  return inside('')
}

test('nodes are grouped, groups too, and nodes leave a group when they are dragged out of it', async () => {
  await show('groups.json', three)
  const places = await look()
  await drag([60, 120], [700, 800])
  await press('Control', 'KeyG')
  await expect.poll(() => groups('groups.json')).toBe('(ab)c')
  await selectAll()
  await press('Control', 'KeyG')
  await expect.poll(() => groups('groups.json')).toBe('((ab)c)')
  // Nodes keep their places on the canvas while groups close around them with 24 at the sides and
  // below and 40 above. `a` and `b` span 850 by 162, which makes 898 by 226; the outer group
  // starts another 24 and 40 further out.
  expect(await look()).toEqual([...places.slice(0, 3), '分组 -24 -40 898 226', '分组 -48 -80 1622 366', 2])

  // Drops the selection, or the drag would take everything along instead of `b` alone.
  await page.mouse.click(1300, 800)
  await drag([470, 239], [470, 639])
  await expect.poll(() => groups('groups.json')).toBe('((a)c)b')
  expect(await look()).toContain('分组 -24 -40 398 226') // closes around what is left
  await press('Control', 'KeyZ')
  await expect.poll(() => groups('groups.json')).toBe('((ab)c)')
})

const windowLosesFocus = () => page.evaluate(() => window.dispatchEvent(new Event('blur')))

test('a drag ends with the focus of the window, and is one step to undo', async () => {
  const group = {
    id: 'g',
    type: 'canvasGroup',
    position: { x: 400, y: 300 },
    style: { width: '800px', height: '400px' },
    data: { label: 'g' },
  }
  const member = { ...text('m', 200, 100), parentNode: 'g' }
  await show('blur.json', { nodes: [text('a', 0, 0), group, member] })
  const before = await look()
  // Dragging 60 pixels at half size moves the group's corner by 120 units, from 400 300 to 520
  // 420. The opposite corner stays, so 800 by 400 shrinks to 680 by 280, and the member keeps its
  // place on the canvas.
  const gestures = [
    { what: '.vue-flow__node[data-id=a] .node-title', moved: ['a 90 90 350 162', ...before.slice(1)] },
    { what: '[aria-label=调整分组左上角]', moved: [before[0], 'g 520 420 680 280', ...before.slice(2)] },
  ]
  for (const { what, moved } of gestures) {
    const { x, y, width, height } = (await (await page.$(what))!.boundingBox())!
    // Grips at most 12 pixels from the left edge, or in the middle of something narrower than 24,
    // so one rule serves both a wide title and a small handle.
    const [left, top] = [x + Math.min(width, 24) / 2, y + height / 2]
    // With `false` the button stays down, so the window loses focus in the middle of the drag.
    await drag([left, top], [left + 60, top + 60], false)
    await windowLosesFocus()
    // The button is still down here, but this way to 700 700 must no longer move anything.
    await page.mouse.move(700, 700, { steps: 3 })
    await page.mouse.up()
    await expect.poll(look).toEqual(moved)
    await press('Control', 'KeyZ')
    await expect.poll(look).toEqual(before)
  }
})

test('a view that moves has nothing laid out anew', async () => {
  await show('pan.json', three)
  await page.mouse.move(700, 700)
  const layouts = async () => (await page.metrics()).LayoutCount!
  const turns = 20
  // One turn before counting, so that what is laid out only at the start of a movement isn't
  // counted.
  await page.mouse.wheel({ deltaX: 10 })
  const before = await layouts()
  for (let turn = 0; turn < turns; turn++) {
    await page.mouse.wheel({ deltaX: 10 })
    // Lets a frame pass after each turn. Without it several turns could share one frame, and a
    // layout on every movement might stay below the limit.
    await page.evaluate(() => new Promise(requestAnimationFrame))
  }
  expect((await layouts()) - before).toBeLessThan(turns) // whatever else is new on the page has a few
})

test('a dragged node lies above all others, and a dragged group still below its members', async () => {
  await show('above.json', { nodes: [text('a', 0, 0), text('b', 0, 250), text('m', 600, 100)] })
  await page.click('[data-id=m] .node-title')
  await press('Control', 'KeyG')
  const group = '.vue-flow__node-canvasGroup'
  await page.waitForSelector(group)
  // `a` comes before `b` in the canvas and would normally lie beneath it; 130 pixels are 260
  // units, enough to bring it over `b` at 250. The group moves with `m` and must not cover it.
  const gestures = [
    { dragged: '[data-id=a]', by: 130, over: 'b', above: 'a' },
    { dragged: group, by: 40, over: 'm', above: 'm' },
  ]
  for (const { dragged, by, over, above } of gestures) {
    const { x, y } = (await (await page.$(`${dragged} .node-title`))!.boundingBox())!
    await drag([x + 5, y + 5], [x + 5, y + 5 + by], false)
    // Asks the page which node is topmost at the middle of `over`. This happens before the button
    // is released, since the order during the drag is what counts.
    const seen = await page.evaluate(id => {
      const { x, y, width, height } = document.querySelector(`[data-id=${id}]`)!.getBoundingClientRect()
      const top = document.elementFromPoint(x + width / 2, y + height / 2)
      return top?.closest<HTMLElement>('.vue-flow__node')?.dataset.id
    }, over)
    await page.mouse.up()
    expect(seen).toBe(above)
  }
})

test('a copy that is dragged off a chosen node lies above it and its panel, and is chosen then', async () => {
  await show('copy-above.json', { nodes: [text('a', 0, 0)] })
  const { x, y } = (await (await page.$('[data-id=a] .node-title'))!.boundingBox())!
  await page.mouse.click(x + 5, y + 5)
  await page.waitForSelector('[data-id=a].selected')
  await page.keyboard.down('Alt')
  await drag([x + 5, y + 5], [x + 85, y + 125], false)
  // Alt is released before the mouse button, so the copy has to remain a copy while the drag is
  // still going on.
  await page.keyboard.up('Alt')
  const copy = (await page.waitForSelector('.vue-flow__node.selected:not([data-id=a])'))!
  const isOnTop = () =>
    copy.evaluate(node => {
      const { x, y, width, height } = node.getBoundingClientRect()
      return node.contains(document.elementFromPoint(x + width / 2, y + height / 2))
    })
  await expect.poll(isOnTop).toBe(true)
  await page.mouse.up()
  await settled(look)
  // Checked again after the release, as the order on top could have held only for the drag.
  expect(await isOnTop()).toBe(true)
})

test('all selected nodes are joined to another one at once, and to a new one', async () => {
  await show('joined.json', { nodes: [text('a', 0, 0), text('b', 0, 400), text('c', 1200, 100)] })
  const before = await look()
  // The first point lies on `c`, so no node is added; the second is bare canvas, where a menu
  // offers a new node and makes it 4. Either way `a` and `b` get one wire each, and a single undo
  // must take back both wires and the new node.
  for (const [x, y, nodes] of [
    [900, 320, 3],
    [700, 600, 4],
  ] as const) {
    await drag([60, 120], [500, 800])
    const handle = (await (await page.waitForSelector('[aria-label=连接选中节点]'))!.boundingBox())!
    await drag([handle.x + 8, handle.y + 8], [x, y])
    if (nodes === 4) await control(page, '文本', 'menuitem').click()
    await expect.poll(async () => (await look()).at(-1)).toBe(2)
    expect(await look()).toHaveLength(nodes + 1)
    await press('Control', 'KeyZ')
    await expect.poll(look).toEqual(before)
  }
})

test.each(['文本', '图片', '视频'])(
  'undo in the field of a new node (%s) takes the node back, unless somebody has written there',
  async kind => {
    await show('new.json', { nodes: [text('a', 0, 0)] })
    const before = await look()
    async function add() {
      await page.mouse.click(900, 600, { count: 2 })
      await control(page, kind, 'menuitem').click()
      return (await page.waitForSelector('.vue-flow__node .ProseMirror-focused'))!
    }
    await add()
    // Nothing has been written yet, so undo removes the node although the focus is in its field.
    await press('Control', 'KeyZ')
    await expect.poll(look).toEqual(before)

    const field = await add()
    const written = () => field.evaluate(({ textContent }) => textContent)
    await page.keyboard.type('fox')
    await press('Control', 'KeyZ')
    // The first undo has already emptied the field. This second one must not go on to remove the
    // node, or the redo below would have no field to bring `fox` back to.
    await press('Control', 'KeyZ')
    expect(await written()).toBe('')
    await press('Control', 'Shift', 'KeyZ')
    expect(await written()).toBe('fox')
  },
)

test('a collapsed group hides what lies in it until it is expanded, or until that is undone', async () => {
  const parentNode = 'g'
  const group = { id: 'g', type: 'canvasGroup', position: { x: 0, y: 0 }, data: { label: 'g' } }
  const style = { width: '900px', height: '400px' }
  await show('collapsed.json', {
    nodes: [{ ...group, style }, { ...text('a', 30, 60), parentNode }, text('b', 1000, 0)],
  })
  const all = await look()
  // A spot inside the group but clear of its member, so that the group itself is chosen and offers
  // its buttons.
  await page.mouse.click(300, 420)
  await page.locator('::-p-aria(收起分组)').click()
  // Only the member is gone from the list; the group is still reported with its old place and
  // size.
  await expect.poll(look).toEqual([all[1], all[2], 0])
  await press('Control', 'KeyZ')
  await expect.poll(look).toEqual(all)
})

test('400 nodes are arranged without touching each other', async () => {
  const nodes = Array.from({ length: 400 }, (_, index) => text(`n${index}`, index, index))
  // Every wire leads to a later node, so there are no circles, and the furthest possible target is
  // 299 + 1 + 89 = 389, which exists. Index 13, for example, gives 14 + 91 % 90 = 15.
  const edges = nodes.slice(0, 300).map(({ id }, index) => wire(id, `n${index + 1 + ((index * 7) % 90)}`))
  await show('many.json', { nodes, edges })
  await press('Alt', 'Shift', 'KeyF')
  const touching = () =>
    page.$$eval('.vue-flow__node', all => {
      const boxes = all.map(node => node.getBoundingClientRect())
      // Strict comparisons, so boxes that merely share an edge don't count. Each box is compared
      // only with those after it, which covers every pair once.
      const touches = (one: DOMRect, other: DOMRect) =>
        one.left < other.right && other.left < one.right && one.top < other.bottom && other.top < one.bottom
      return boxes.filter((box, index) => boxes.slice(index + 1).some(other => touches(box, other))).length
    })
  await expect.poll(touching).toBe(0)
})

test('a copied canvas has nodes of its own, wired as before', async () => {
  await show('original.json', three)
  await page.locator('[role=tab][aria-selected=true]').click({ button: 'right' })
  await control(page, '复制画布', 'menuitem').click()
  const tab = () => page.$eval('[role=tab][aria-selected=true]', ({ textContent }) => textContent?.trim())
  await expect.poll(tab).toBe('original 副本')
  const path = encodeURIComponent('original 副本.json')
  const { nodes, edges } = await ask<CanvasDocument>('GET', `files?path=${path}`)
  // Relies on the copy keeping the order of the nodes; the wires are then checked against the new
  // ids rather than the old ones.
  const [a, b, c] = nodes.map(({ id }) => id)
  expect(edges.map(({ source, target }) => [source, target])).toEqual([
    [a, b],
    [b, c],
  ])
  expect([a, b, c]).not.toContain('a')
})

test('files of a deleted canvas go with it, but for those that another one uses or can still be pasted', async () => {
  const files = ['assets/used/a.json', 'assets/copied/a.json', 'assets/unused/a.json']
  for (const path of files) await ask('PUT', `files?exclusive=1&path=${path}`, {})
  // This link from another canvas is what has to keep `assets/used/a.json`.
  await show('staying.json', { nodes: [text('linking', 0, 0, '[a](../used/a.json)')] })
  await show('going.json', { nodes: [text('copied', 0, 0)] })
  // Copied while the canvas holds this one node, so that of the three shown next only `copied` can
  // still be pasted.
  await copyAll()
  await show('going.json', { nodes: ['used', 'copied', 'unused'].map((id, at) => text(id, 500 * at, 0)) })
  await page.locator('[role=tab][aria-selected=true]').click({ button: 'right' })
  await control(page, '删除画布', 'menuitem').click()
  await control(page, '删除').click()
  const left = async () => {
    const { entries } = await ask<{ entries: { path: string }[] }>('GET', 'files')
    // Includes the canvas file itself, so the expected result, the first two of `files`, also says
    // that `going.json` is gone.
    return [...files, 'going.json'].filter(path => entries.some(entry => entry.path === path))
  }
  await expect.poll(left).toEqual(files.slice(0, 2))
})
