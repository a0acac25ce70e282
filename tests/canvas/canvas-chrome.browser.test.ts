import { globSync, mkdtempSync, readFileSync } from 'node:fs'
import { crc32 } from 'node:zlib'
import { join } from 'node:path'
import type { ElementHandle } from 'puppeteer-core'
import { afterAll, beforeEach, expect, test } from 'vitest'
import { expectAccessible } from '#tests/support/accessibility'
import { openCanvasDesk, text, three } from '#tests/support/canvas-desk'
import { control } from '#tests/support/control'
import { holdWrites } from '#tests/support/hold-writes'

const { desk, page, ask, beginProject, store, open, show, press, look, settled, drag } =
  await openCanvasDesk()
const browser = await page.createCDPSession()
beforeEach(beginProject)
afterAll(() => desk[Symbol.asyncDispose]())

const button = (name: string) => control(page, name)
const choose = (name: string) => control(page, name, 'menuitem').click()
const canvases = () =>
  page.$$eval('[role=tab]', tabs =>
    tabs.map(tab => `${tab.textContent!.trim()}${tab.ariaSelected === 'true' ? '*' : ''}`),
  )
const shown = (...names: string[]) => expect.poll(canvases).toEqual(names)

test('canvases are added under free names, named, switched to and thrown away', async () => {
  const foreign = `files?path=${encodeURIComponent('画布1.json')}`
  await ask('PUT', `${foreign}&exclusive=1`, { mine: true })
  await open()
  await shown('画布2*')

  await button('新增画布').click()
  await page.waitForSelector('[role=tablist] input')
  await page.keyboard.type('Second/act')
  await press('Enter') // no name for a file, so it can be mended
  await page.waitForFunction(() => document.activeElement?.matches('[role=tablist] input'))
  await press('Control', 'KeyA')
  await page.keyboard.type('画布2')
  await press('Enter')
  await page.waitForSelector('::-p-text(已有名为“画布2”的画布)')
  await press('Control', 'KeyA')
  await page.keyboard.type('Second act')
  await press('Enter')
  await shown('画布2', 'Second act*')
  await page.mouse.click(640, 300, { count: 2 })
  await choose('文本')
  await expect.poll(look).toHaveLength(2)

  await page.focus('[role=tab][aria-selected=true]')
  await press('ArrowLeft')
  await press('Enter')
  await shown('画布2*', 'Second act')
  expect(await page.$('[role=tab][aria-selected=true]:focus')).not.toBeNull()
  await expect.poll(look).toEqual([0])
  await page.locator('[role=tab]').click({ button: 'right' })
  await choose('删除画布')
  await button('删除').click()
  await shown('Second act*')
  await expect.poll(look).toHaveLength(2)
  expect(await ask('GET', foreign)).toEqual({ mine: true })
})

/** Somebody else puts a text on the canvas. */
async function writeElsewhere(file: string) {
  const address = `files?path=${file}`
  const { entries } = await ask<{ entries: { path: string; revision: string }[] }>('GET', 'files')
  const { revision } = entries.find(({ path }) => path === file)!
  await ask('PUT', `${address}&revision=${revision}`, {
    ...(await ask<object>('GET', address)),
    nodes: [text('news', 0, 0)],
  })
}

test('Enter that is held on a button says nothing in the field that it opens', async () => {
  await open()
  await (await button('新增画布').waitHandle()).focus()
  await page.keyboard.down('Enter')
  await page.waitForSelector('[role=tablist] input:focus')
  await page.keyboard.down('Enter') // held
  await page.keyboard.up('Enter')
  await page.keyboard.type('Board')
  await press('Enter')
  await shown('画布1', 'Board*')
})

test('a canvas’s name that is refused over news is taken at the second Enter', async () => {
  await open()
  await page.locator('[role=tab]').click({ button: 'right' })
  await choose('重命名')
  await page.waitForSelector('[role=tablist] input:focus')
  await writeElsewhere('画布1.json')
  await page.keyboard.type('Board')
  await press('Enter')
  await page.waitForSelector('.el-message--error')
  await page.waitForSelector('[role=tablist] input:focus')
  await press('Enter')
  await page.waitForSelector('::-p-aria([role="tab"][name="Board"])')
})

test('canvases are kept in folders; a move whose answer is lost is followed, one over news is refused', async () => {
  const listed = () =>
    page.$$eval('.canvas-picker li > :first-child', all => all.map(row => row.textContent.trim()))
  const answer = async (words: string) => {
    await page.waitForSelector('[aria-modal] input:focus')
    await page.keyboard.type(words)
    await press('Enter')
  }
  await open()
  await button('全部画布').click()
  await button('新建文件夹').click()
  await answer('Drafts')
  await button('画布文件夹：Drafts').wait()
  await expectAccessible(page)
  await page.locator('.canvas-picker [aria-label=新增画布]').click()
  await page.waitForSelector('[role=tablist] input')
  await press('Escape')
  await page.locator('[role=tab]').click({ count: 2 })
  await expect.poll(listed).toEqual(['画布1'])

  await button('更多 画布1').click()
  await choose('移动画布')
  await page.waitForSelector('[aria-modal]')
  await writeElsewhere('Drafts/画布1.json')
  await answer('Final')
  await page.waitForSelector('.el-message--error')
  await ask('GET', 'files?path=Drafts/画布1.json')

  await page.evaluate(() => {
    const send = window.fetch
    window.fetch = async (address, init) => {
      const reply = await send(address, init)
      if ((await new Response(init?.body).text()).includes('"rename"')) throw new TypeError('Failed to fetch')
      return reply
    }
  })
  await button('全部画布').click()
  await button('更多 画布1').click()
  await choose('移动画布')
  await answer('Final')
  await page.locator('[aria-label=全部画布]:not([aria-busy])').click()
  await button('画布文件夹：Drafts').click()
  await control(page, 'Final', 'option').click()
  await expect.poll(listed).toEqual(['画布1'])
  await button('更多 画布1').click()
  await choose('移动画布')
  await page.locator('[aria-modal] ::-p-aria(Drafts)').click()
  expect(await page.$eval('[aria-modal] input', input => input.value)).toBe('Drafts')
  await press('Escape')
  expect(await page.$$('[role=tab]')).toHaveLength(2)
})

test('a canvas that is pressed while it is moved opens where it is then', async () => {
  const empty = { quorvexCanvas: true, viewport: { x: 0, y: 0, zoom: 1 }, nodes: [], edges: [] }
  for (const name of ['a', 'b']) await ask('PUT', `files?path=${name}.json&exclusive=1`, empty)
  await open(undefined, 'a.json')
  await shown('a*', 'b')
  const goOn = await holdWrites(page)
  await control(page, 'b', 'tab').click({ button: 'right' })
  await choose('移动画布')
  await page.waitForSelector('[aria-modal] input:focus')
  await page.keyboard.type('Drafts')
  await press('Enter')
  await page.waitForSelector('[aria-modal]', { hidden: true })
  await control(page, 'b', 'tab').click()
  await goOn.evaluate(goOn => goOn())
  await shown('a', 'b*')
  await ask('GET', 'files?path=Drafts/b.json')
})

test('nodes come by double click, by the rail, and where a wire ends', async () => {
  await show('nodes.json', { nodes: [text('a', 0, 0)] })
  await page.mouse.click(640, 150, { count: 2 })
  await choose('文本')
  await page.waitForSelector('.selected .textNodeMarkdown:focus')
  await expect.poll(look).toHaveLength(3)
  await button('添加节点').click()
  await choose('图片')
  await expect.poll(look).toHaveLength(4)

  const port = (await (await page.$('[data-id=a] .node-port.source'))!.boundingBox())!
  await drag([port.x + 3, port.y + 3], [300, 500])
  await choose('文本')
  await expect.poll(look).toContainEqual(expect.stringMatching(/^文本节点 3 200 \d+ 350 /))
  expect((await look()).at(-1)).toBe(1)
})

/** The canvas as the user sees it: its nodes, how they are shown, and the tool in hand. */
const view = async () => [
  ...(await look()),
  await page.$eval('.vue-flow__transformationpane', pane => (pane as HTMLElement).style.transform),
  await page.$eval('.canvas', canvas => canvas.className),
]

/** What keys do, and what the same command does from a menu or a button. All begin with three selected nodes. */
const onSelection = (name: string) => async () => {
  await page.locator('.vue-flow__nodesselection-rect').click({ button: 'right' })
  await choose(name)
}
const inZoomMenu = (name: string) => async () => {
  await page.locator('.view-controls__zoom').click()
  await choose(name)
}
const ways: [Parameters<typeof press>, () => Promise<unknown>][] = [
  [['Control', 'KeyD'], onSelection('创建副本')],
  [['Control', 'KeyG'], onSelection('打组')],
  [['Backspace'], onSelection('删除选中节点（3）')],
  [['Delete'], onSelection('删除选中节点（3）')],
  [['Alt', 'Shift', 'KeyF'], () => button('整理画布').click()],
  [['Control', 'Equal'], inZoomMenu('放大')],
  [['Control', 'Minus'], inZoomMenu('缩小')],
  [['KeyH'], () => button('抓手').click()],
]

test('a command does the same by its keys and by its entry', async () => {
  await show('commands.json', three)
  await button('适合屏幕').click()
  const all = await settled(view)
  for (const [keys, byHand] of ways) {
    const outcomes = []
    for (const way of [() => press(...keys), byHand]) {
      await drag([100, 120], [1300, 700])
      await way()
      await expect.poll(view, { message: keys.join('+') }).not.toEqual(all)
      outcomes.push(await settled(view))
      await press('Control', 'KeyZ')
      await press('KeyV')
      await press('Control', 'Digit0')
      await expect.poll(view, { message: keys.join('+') }).toEqual(all)
    }
    expect(outcomes[0], keys.join('+')).toEqual(outcomes[1])
  }
})

test('a click on one of several selected nodes chooses it; with Shift, it leaves the others', async () => {
  await show('several.json', three)
  const selected = () =>
    page.$$eval('.vue-flow__node.selected', nodes => nodes.map(node => (node as HTMLElement).dataset.id))
  const click = async (id: string) => {
    const { x, y } = (await (await page.$(`[data-id=${id}] .content-card`))!.boundingBox())!
    await page.mouse.click(x + 8, y + 8)
  }
  await drag([100, 120], [1300, 700])
  await page.keyboard.down('Shift')
  await click('a')
  await page.keyboard.up('Shift')
  await expect.poll(selected).toEqual(['b', 'c'])
  await click('c')
  await expect.poll(selected).toEqual(['c'])

  // what lies over other nodes is no node
  const panel = (await (await page.waitForSelector('.node-panel'))!.boundingBox())!
  await page.keyboard.down('Control')
  await page.mouse.click(panel.x + 6, panel.y + 6)
  await click('a')
  await page.keyboard.up('Control')
  await expect.poll(selected).toEqual(['a', 'c'])
})

test('from the port of each of several selected nodes a wire can be drawn, and they are dragged together', async () => {
  await show('selected-wires.json', three)
  await drag([100, 120], [1300, 700])
  const port = async (id: string, side: string): Promise<[number, number]> => {
    const { x, y } = (await (await page.$(`[data-id=${id}] .node-port.${side}`))!.boundingBox())!
    return [x + 3, y + 3]
  }
  const before = await look()
  await drag(await port('a', 'source'), await port('c', 'target'))
  await expect.poll(look).toEqual([...before.slice(0, -1), 3])

  const [x, y] = await port('a', 'source')
  await drag([x - 40, y], [x - 40, y + 60])
  const heights = (all: typeof before) => all.slice(0, -1).map(node => Number(String(node).split(' ')[2]))
  const [a, b, c] = heights(await settled(look))
  expect(a).toBeGreaterThan(50)
  expect([b, c]).toEqual([a, a! + 100])
})

test('by the name of one of several selected nodes all are dragged, and a click on it chooses that one', async () => {
  await show('selected-names.json', three)
  await drag([100, 120], [1300, 700])
  const { x, y } = (await (await page.$('[data-id=b] .node-title'))!.boundingBox())!
  const selected = () =>
    page.$$eval('.vue-flow__node.selected', all => all.map(node => (node as HTMLElement).dataset.id))
  await drag([x + 5, y + 5], [x + 5, y + 65])
  await settled(look)
  expect(await selected()).toEqual(['a', 'b', 'c'])
  await page.mouse.click(x + 5, y + 65)
  await expect.poll(selected).toEqual(['b'])
})

test('an arrangement can be taken back alone, after other changes', async () => {
  await show('arranged.json', three)
  const before = await look()
  await button('整理画布').click()
  await expect.poll(look).not.toEqual(before)
  await page.mouse.click(640, 100)
  await press('Tab')
  await choose('文本')
  await expect.poll(look).toHaveLength(5)
  await button('整理画布').click({ button: 'right' })
  await button('撤销整理').click()
  await expect.poll(look).toEqual(expect.arrayContaining(before))
})

/** A turn of the wheel over a node's corner, which stays under the pointer if the canvas zooms. */
async function turn(deltaY: number, pinch = false) {
  const at = { x: 200, y: 248 } // the window's own row is 48 high
  await browser.send('Input.dispatchMouseEvent', {
    type: 'mouseWheel',
    ...at,
    deltaX: 0,
    deltaY,
    modifiers: pinch ? 2 : 0,
  })
  const [x, y, zoom] = await settled(() =>
    page.$eval('.vue-flow__transformationpane', pane => {
      const { e, f, a } = new DOMMatrix((pane as HTMLElement).style.transform)
      return [Math.round(e), Math.round(f), a]
    }),
  )
  return { x, y, zoom }
}

test('fingers and wheel move and zoom, and the canvas is found again as it was left', async () => {
  await show('gestures.json', three)
  expect(await turn(-50, true)).toEqual({ x: 200, y: 200, zoom: 1 })
  expect(await turn(30)).toEqual({ x: 200, y: 170, zoom: 1 })
  await turn(-2000, true)
  expect((await turn(-2000, true)).zoom).toBe(8)
  await page.keyboard.down('Control')
  expect((await turn(500)).zoom).toBe(4)
  await page.keyboard.up('Control')

  await page.keyboard.down('Space')
  await drag([140, 300], [180, 320])
  await page.keyboard.up('Space')
  const left = await settled(view)
  await open()
  await expect.poll(view).toEqual(left)
})

test('a selection is saved as one archive, with names that are the files’ own, short enough and told apart', async () => {
  const drawing = '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>'
  await store('Studio shoot.svg', 'image/svg+xml', Buffer.from(drawing))
  const value = { url: 'Studio shoot.svg', mimeType: 'image/svg+xml' }
  const data = { label: 'City shoot.svg', outputs: { image: { dataType: 'IMAGE', value } } }
  const replaced = { id: 'c', type: 'remote-imageNode', position: { x: 1000, y: 0 }, data }
  const words = [text('a/b', 0, 0, 'one'), text(`A:b${'b'.repeat(300)}`, 500, 0, 'two')]
  await show('download.json', { nodes: [...words, text('A:b', 0, 450, 'three'), replaced] })
  const downloadPath = mkdtempSync(join(desk.data, 'downloads-'))
  await browser.send('Browser.setDownloadBehavior', { behavior: 'allow', downloadPath })
  await drag([100, 120], [1300, 700])
  await button('批量下载').click()
  const saved = () => globSync(join(downloadPath, '*')).map(file => listArchive(readFileSync(file)))
  const entry = (name: string, content: string) => ({ name, size: content.length, checksum: crc32(content) })
  await expect
    .poll(saved)
    .toEqual([
      [
        entry('a_b.txt', 'one'),
        entry(`A_b${'b'.repeat(177)}.txt`, 'two'),
        entry('Studio shoot.svg', drawing),
        entry('A_b (2).txt', 'three'),
      ],
    ])
})

/** The directory at the end of a zip archive. */
function listArchive(bytes: Buffer) {
  const entries = []
  for (let at = bytes.indexOf('PK\x01\x02'); at >= 0; at = bytes.indexOf('PK\x01\x02', at + 4)) {
    const name = bytes.toString('utf8', at + 46, at + 46 + bytes.readUInt16LE(at + 28))
    entries.push({ name, size: bytes.readUInt32LE(at + 24), checksum: bytes.readUInt32LE(at + 16) })
  }
  return entries
}

test('the keyboard alone adds a node, finds another and goes to it', async () => {
  await show('keys.json', three)
  await press('Tab')
  await page.waitForSelector('[role=menu]')
  await press('ArrowDown')
  await press('ArrowUp')
  await press('Enter')
  await expect.poll(look).toHaveLength(5)
  await press('Control', 'KeyF')
  await page.waitForSelector('[type=search]:focus')
  await page.keyboard.type('c')
  await press('ArrowDown')
  await press('Enter')
  await page.waitForSelector('.vue-flow__node.selected[data-id=c]')
  await expectAccessible(page)
})

test('a typed name stays with its canvas when the next one is added', async () => {
  await open()
  await shown('画布1*')
  await button('新增画布').click()
  await page.waitForSelector('[role=tablist] input:focus')
  await page.keyboard.type('Foxes')
  await button('新增画布').click()
  await page.waitForFunction(
    () => document.querySelector<HTMLInputElement>('[role=tablist] input')?.value === '画布3',
  )
  await press('Escape')
  await shown('画布1', '画布3*', 'Foxes')
})

test('a hand moves the view wherever it begins, and a mere press of it leaves nothing moving', async () => {
  await show('hands.json', three)
  const before = await look()
  const pane = () =>
    page.$eval(
      '.vue-flow__transformationpane',
      pane => new DOMMatrix((pane as HTMLElement).style.transform).e,
    )
  const dragNode = async () => {
    const { x, y } = (await (await page.$('[data-id=b] .content-card'))!.boundingBox())!
    await drag([x + 20, y + 20], [x + 60, y + 20])
  }
  await press('KeyH')
  await dragNode()
  expect(await pane()).toBe(240)
  await page.mouse.click(300, 600)
  await press('KeyV')
  await page.keyboard.down('Space')
  await dragNode()
  await page.mouse.click(300, 600)
  await page.keyboard.up('Space')
  expect(await pane()).toBe(280)
  expect(await look()).toEqual(before)

  await page.mouse.click(300, 600, { button: 'middle' })
  await drag([100, 120], [1300, 700])
  await page.waitForSelector('.selection-toolbar')
})

test('keys go by their letter, and those of a search never reach the nodes', async () => {
  await show('letters.json', three)
  await drag([100, 120], [1300, 700])
  await press('Backspace')
  await expect.poll(look).toEqual([0])
  const german = { key: 'z', code: 'KeyY', modifiers: 2, windowsVirtualKeyCode: 90 }
  await browser.send('Input.dispatchKeyEvent', { type: 'keyDown', ...german })
  await browser.send('Input.dispatchKeyEvent', { type: 'keyUp', ...german })
  await expect.poll(look).toHaveLength(4)

  await press('Control', 'KeyF')
  await page.keyboard.type('b')
  await page.locator('.node-entry__main').click()
  await press('Control', 'KeyF')
  await page.keyboard.type('hx')
  await press('Backspace')
  expect(await page.$eval('.node-browser input', field => (field as HTMLInputElement).value)).toBe('h')
  expect(await look()).toHaveLength(4)
  for (const _ of ['the word', 'the search']) await press('Escape')
  await press('Backspace')
  await expect.poll(look).toHaveLength(3)
})

test('after a press on what stands beside the nodes, keys are for the canvas', async () => {
  await show('beside.json', three)
  await press('Control', 'KeyF')
  await page.locator('.node-entry__main').click()
  await press('Backspace')
  await expect.poll(look).toHaveLength(3)
  await page.locator('.agent-button__round').click()
  await page.locator('#agentPanel [contenteditable=true]').click()
  await control(page, '关闭对话').click()
  await press('Control', 'KeyZ')
  await expect.poll(look).toHaveLength(4)
  await page.keyboard.down('Space')
  await page.waitForSelector('.handMode')
  await page.keyboard.up('Space')
  expect(await page.$('#agentPanel :focus')).toBeNull()

  await page.locator('[data-id=b] .node-title').click()
  await control(page, '快捷键').click()
  await page.waitForSelector('.shortcut-panel')
  await press('Escape')
  await press('Delete')
  await expect.poll(look).toHaveLength(3)

  await page.locator('[data-id=a] .node-title').click()
  await control(page, '保存为预设提示词').click()
  await press('Delete')
  await expect.poll(look).toHaveLength(2)
})

test('a key over the asset library or an open menu deletes no node; undo works from any button', async () => {
  await show('over-library.json', three)
  await control(page, '素材库').click()
  await press('Control', 'KeyA')
  await page.locator('.asset-library').click()
  await press('Control', 'KeyA') // may have been meant for the files
  await press('Backspace')
  for (const name of ['搜索素材', '关闭搜索']) await control(page, name).click()
  await press('Backspace') // the pressed button has gone with the field
  await control(page, '创建').click()
  await page.waitForSelector('[role=menu] :focus')
  await press('Delete')
  await press('Escape')
  expect(await look()).toHaveLength(4)
  await control(page, '素材库').click()
  await press('Backspace')
  await expect.poll(look).toEqual([0])
  await control(page, '素材库').click()
  await control(page, '创建').click()
  await press('Escape')
  await press('Control', 'KeyZ')
  await expect.poll(look).toHaveLength(4)
})

test('while scissors show on a wire, Delete is for the wire, and then for the node again', async () => {
  await show('scissors.json', three)
  await page.locator('[data-id=a] .node-title').click()
  const [x, y] = await page.$eval('.vue-flow__edge path', path => {
    const line = path as SVGPathElement
    const middle = line.getPointAtLength(line.getTotalLength() / 2)
    const at = new DOMPoint(middle.x, middle.y).matrixTransform(line.getScreenCTM()!)
    return [at.x, at.y] as const
  })
  await page.mouse.click(x, y)
  await page.waitForSelector('.cut-edge')
  await press('Delete')
  await expect.poll(async () => (await look()).at(-1)).toBe(1)
  expect(await look()).toHaveLength(4)
  await press('Delete')
  await expect.poll(look).toHaveLength(3)
})

test.each(['no-preference', 'reduce'])(
  'the chat gets what is typed while it opens, and the nodes nothing of it (%s)',
  async value => {
    await page.emulateMediaFeatures([{ name: 'prefers-reduced-motion', value }])
    await show('chatting.json', three)
    await page.locator('[data-id=b] .node-title').click()
    await page.locator('.agent-button__round').click()
    await page.keyboard.type('Mk')
    await press('Backspace')
    await page.keyboard.type('ake it')
    const field = (await page.waitForSelector('#agentPanel .richInput:focus'))!
    await page.keyboard.type(' longer')
    await expect.poll(() => field.evaluate(({ textContent }) => textContent)).toMatch(/Make it longer$/)
    expect(await look()).toHaveLength(4)
    await control(page, '关闭对话').click()
    await press('Delete')
    await expect.poll(look).toHaveLength(3)
    await page.emulateMediaFeatures([])
  },
)

test('the keyboard goes from node to node, into one that is selected, and to the tools of the canvas after the last', async () => {
  await show('stops.json', { nodes: [text('a', 0, 0), text('far', 9000, 4000), text('c', 500, 0)] })
  const focused = () =>
    page.evaluate(() => {
      const { ariaLabel, textContent } = document.activeElement!
      return ariaLabel ?? textContent.trim()
    })
  const tab = async (name: string) => {
    await press('Tab')
    await expect.poll(focused).toBe(name)
  }
  await page.focus('[aria-label=关闭公告]')
  await tab('a')
  await tab('far')
  await tab('c')
  await tab('节点列表')
  await press('Shift', 'Tab')
  await expect.poll(focused).toBe('c')
  await press('Enter')
  await page.waitForSelector('[data-id=c].selected .node-toolbar')
  await tab('保存到素材库')
})

test('the bars stay where they are when the focus goes to a node below the view', async () => {
  await show('below.json', three)
  await drag([100, 120], [1300, 700])
  await page.waitForSelector('[aria-label=连接选中节点]')
  const top = (what: string) => page.$eval(what, element => element.getBoundingClientRect().top)
  await page.mouse.move(640, 700)
  await page.mouse.wheel({ deltaY: -900 })
  await expect.poll(() => top('[aria-label=连接选中节点]')).toBeGreaterThan(900)
  const before = await top('[aria-label=网格吸附]')
  await page.focus('[data-id=a]')
  expect(await top('[aria-label=网格吸附]')).toBe(before)
})

test('a new text takes the keys at once, also after a double click on its entry', async () => {
  await show('writing.json', three)
  await control(page, '添加节点').click()
  await control(page, '文本', 'menuitem').click({ count: 2 }) // the second press is on the bare canvas
  await page.waitForSelector('.selected .text-body')
  await page.keyboard.type('h: hello there')
  await expect
    .poll(() => page.$eval('.selected .text-body', body => (body as HTMLElement).innerText.trim()))
    .toBe('h: hello there')
})

test('Delete in a text in which nothing was written leaves undo to the canvas', async () => {
  await show('nothing.json', three)
  await control(page, '添加节点').click()
  await control(page, '文本', 'menuitem').click()
  await page.waitForSelector('.selected .textNodeMarkdown:focus')
  await press('Delete')
  await press('Control', 'KeyZ')
  await expect.poll(look).toHaveLength(4)
})

test.each(['文本', '图片', '视频'])(
  'what is typed before a new node is shown (%s) is its own',
  async kind => {
    await show('early.json', three)
    await control(page, '添加节点').click()
    const entry = (await control(page, kind, 'menuitem').waitHandle()) as ElementHandle<HTMLElement>
    await entry.evaluate(
      entry =>
        new Promise<void>(typed => {
          new MutationObserver((_, watch) => {
            if (!document.querySelector('.vue-flow__node.selected')) return
            watch.disconnect()
            for (const [key, code] of [
              ['h', 'KeyH'],
              ['i', 'KeyI'],
              [' ', 'Space'],
            ])
              for (const type of ['keydown', 'keyup'])
                document.body.dispatchEvent(
                  new KeyboardEvent(type, { key, code, bubbles: true, cancelable: true }),
                )
            typed()
          }).observe(document.body, { subtree: true, childList: true })
          entry.click()
        }),
    )
    const field = '.selected [contenteditable=true]:focus'
    await page.waitForSelector(field)
    await page.keyboard.type('there')
    await expect.poll(() => page.$eval(field, text => text.textContent)).toBe('hi there')
  },
)

test('a text that is edited from afar comes near enough to be read', async () => {
  await show('afar.json', { nodes: [text('a', 0, 0)], viewport: { x: 600, y: 300, zoom: 0.15 } })
  await page.locator('[data-id=a] .text-body').click({ count: 2 })
  await page.waitForSelector('.textNodeMarkdown:focus')
  const width = () => page.$eval('[data-id=a]', node => node.getBoundingClientRect().width)
  await expect.poll(width).toBeGreaterThan(250)
})

test('a double click where a node shows its tools once it is selected presses none of them', async () => {
  const { length } = three.nodes
  await show('twice.json', three)
  await page.locator('[data-id=a] .content-card').click()
  const remove = (await page.waitForSelector('[data-id=a] [data-canvas-control=close]'))!
  const { x, y } = await remove.clickablePoint()
  await page.mouse.click(1150, 600)
  await page.waitForFunction(() => !document.querySelector('.vue-flow__node.selected'))
  await page.mouse.click(x, y, { count: 3 })
  await page.waitForSelector('[data-id=a].selected')
  await remove.dispose()
  await control(page, '移除节点').click({ offset: { x: 2, y: 2 } }) // elsewhere, so it is a press of its own
  await expect.poll(() => page.$$eval('.vue-flow__node', nodes => nodes.length)).toBe(length - 1)
})

test('the zoom menu and its field can be read aloud', async () => {
  await page.locator('.view-controls__zoom').click()
  await page.waitForSelector('.pg-menu input:focus')
  await expectAccessible(page, '.pg-menu')
  await press('Escape')
})

test('larger text widens no node, and its tools stay clear of the larger bars', async () => {
  await show('large.json', { nodes: [text('a', -100, 0), text('b', 300, 0)] })
  const widths = () =>
    page.$$eval('.vue-flow__node', nodes => nodes.map(node => (node as HTMLElement).offsetWidth))
  const edge = (bar: string, side: 'left' | 'right') =>
    page.$eval(bar, (bar, side) => bar.getBoundingClientRect()[side], side)
  await page.locator('[data-id=a] .content-card').click()
  await page.waitForSelector('.node-panel')
  await page.evaluate(() => (document.documentElement.style.fontSize = '125%'))
  await expect.poll(() => edge('.canvas-rail', 'right')).toBeGreaterThan(100)
  expect(await widths()).toEqual([350, 350])
  const apart = async () => (await edge('.node-panel', 'left')) - (await edge('.canvas-rail', 'right'))
  await expect.poll(apart).toBeGreaterThan(0)
  await page.evaluate(() => (document.documentElement.style.fontSize = ''))
})
