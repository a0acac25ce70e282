/*
 * Tries single nodes on a canvas: their context menu, the file behind a picture, bodies that fail,
 * the keyboard, and drawing when nodes are far off or many. One desk and page serve the whole run;
 * each test shows a document of its own, acts through the menu, keys or mouse wheel, and polls.
 * Most layout checks go through look, whose result has a line with name, position and size per
 * node and the number of wires at the end.
 */
import { globSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { KeyInput } from 'puppeteer-core'
import { afterAll, expect, test } from 'vitest'
import { makeMedia } from '#media-core/testing/media'
import { openCanvasDesk, text, wire } from '#tests/support/canvas-desk'
import { control } from '#tests/support/control'

const { desk, page, asked, store, show, press, look, settled } = await openCanvasDesk()
afterAll(() => desk[Symbol.asyncDispose]())

const node = (id: string) => `.vue-flow__node[data-id="${id}"]`
const choose = (name: string) => control(page, name, 'menuitem').click()
/**
 * The entry is sought in whatever menu is open, so the right click has to come first; it lands on
 * the node's card, not on its title.
 */
async function fromMenu(id: string, entry: string) {
  await page.locator(`${node(id)} .content-card`).click({ button: 'right' })
  await choose(entry)
}
const told = (message: string) => page.waitForSelector(`.el-message ::-p-text(${message})`)
const copied = () => page.evaluate(() => window.quorDesktop!.readClipboardText())

/**
 * The url names a file of the workspace. A test has to store shore.jpg before it shows this node,
 * or there is no picture to wait for.
 */
const picture = {
  id: 'picture',
  type: 'remote-imageNode',
  position: { x: 0, y: 400 },
  data: {
    label: 'shore',
    outputs: { image: { dataType: 'IMAGE', value: { url: 'shore.jpg', mimeType: 'image/jpeg' } } },
  },
}

test('a node’s menu copies, doubles and removes it', async () => {
  await show('menu.json', {
    nodes: [text('a', 0, 0), text('b', 500, 0, 'Moon'), text('c', 500, 180)],
    edges: [wire('a', 'b'), wire('b', 'c')],
  })
  await fromMenu('b', '复制到剪贴板')
  await expect.poll(copied).toBe('Moon')

  // c starts at 180 and is 162 high, so it ends at 342; the copy stands 32 below that, at 374. The
  // two wires become three, as a is wired to the copy too and the copy isn't wired to c.
  await fromMenu('b', '创建副本')
  // below what stands under it, with the wires that it gets and without those that it gives
  await expect
    .poll(look)
    .toEqual(['a 0 0 350 162', 'b - 副本 500 374 350 162', 'b 500 0 350 162', 'c 500 180 350 162', 3])
  // Undo takes the copy away first, so that removing b leaves a and c, and both wires go with it.
  await press('Control', 'KeyZ')
  await fromMenu('b', '删除')
  await expect.poll(look).toEqual(['a 0 0 350 162', 'c 500 180 350 162', 0])

  await fromMenu('a', '复制节点')
  await told('已复制，可在其他画布粘贴')
  await fromMenu('a', '从剪贴板粘贴')
  // Four entries are three nodes, namely a, c and the pasted one, and the number of wires.
  await expect.poll(look).toHaveLength(4)
})

test('a node’s menu leads to its file', async () => {
  const file = makeMedia(join(desk.data, 'shore.jpg'), 'testsrc2=s=300x200', ['-frames:v', '1'])
  await store('shore.jpg', 'image/jpeg', readFileSync(file))
  await show('file.json', { nodes: [picture] })
  await page.waitForSelector(`${node('picture')} img`)

  await fromMenu('picture', '复制文件路径')
  await told('已复制文件路径')
  // Compares contents, not paths: the clipboard has to hold a path that can be opened on disk.
  expect(readFileSync(await copied())).toEqual(readFileSync(file))
  await fromMenu('picture', '打开所在文件夹')
  await expect.poll(() => asked.map(({ name }) => name)).toContain('revealPath')

  await fromMenu('picture', '复制到剪贴板')
  // The file is a JPEG, but the clipboard hands the picture out as PNG.
  const media = () => page.evaluate(() => window.quorDesktop!.readClipboardMedia())
  await expect.poll(media).toMatchObject([{ type: 'image/png' }])

  const downloadPath = join(desk.data, 'downloads')
  const browser = await page.createCDPSession()
  await browser.send('Browser.setDownloadBehavior', { behavior: 'allow', downloadPath })
  await fromMenu('picture', '下载')
  // The pattern would also list a second or half-written file whose name starts with shore, so
  // this passes once the finished one stands alone.
  await expect.poll(() => globSync('shore*', { cwd: downloadPath })).toEqual(['shore.jpg'])
})

test('a node whose body fails says so, and the others go on', async () => {
  // Fails in two ways: no plugin provides its type, and its output is declared a STRING but holds
  // 7, which the node wired to it can't take.
  const plug = {
    id: 'plug',
    type: 'remote-plugNode',
    position: { x: 0, y: 400 },
    data: {
      handles: [{ id: 'text', type: 'source', dataType: 'STRING' }],
      outputs: { text: { dataType: 'STRING', value: 7 } },
    },
  }
  const generation = { id: 'gen', type: 'remote-imageGenerationNode', position: { x: 700, y: 0 }, data: {} }
  await show('failing.json', { nodes: [text('a', 0, 0), plug, generation], edges: [wire('plug', 'gen')] })
  await page.waitForSelector(`${node('plug')} ::-p-text(请确认插件已安装并启用)`)
  await page.waitForSelector(`${node('gen')} ::-p-text(值不符合类型声明)`)
  // The order matters. While the plug is there, the other node would meet the same wrong value
  // again when it is reloaded.
  await page.locator(`${node('plug')} ::-p-text(移除节点)`).click()
  await page.locator(`${node('gen')} ::-p-text(重新加载节点)`).click()
  await page.waitForSelector(`${node('gen')} [aria-label="暂无生成图片"]`)
  expect(await page.$eval(`${node('a')} .nodeMarkdownPreview`, ({ textContent }) => textContent.trim())).toBe(
    'a',
  )
})

test('the keyboard goes into a node, names it and opens its menu', async () => {
  // a lies far from the origin and b at it, so the search has to find a node that needn't be in
  // view.
  await show('inside.json', { nodes: [text('a', 3000, 2000), text('b', 0, 0)] })
  const focused = () =>
    page.evaluate(() => document.activeElement!.closest<HTMLElement>('.vue-flow__node')?.dataset.id)
  await press('Control', 'KeyF')
  await page.waitForSelector('[type=search]:focus')
  await page.keyboard.type('a')
  await press('ArrowDown')
  await press('Enter')
  await page.waitForSelector(`${node('a')}.selected`)
  await press('Escape')

  // The Enter before this picked a in the search and selected it; this one moves the focus inside.
  await press('Enter')
  await expect.poll(focused).toBe('a')
  // Each round of the poll presses the keys once more, so the number of stops between the node's
  // body and its title doesn't matter.
  await expect.poll(() => press('Shift', 'Tab').then(() => page.$('.node-title:focus'))).not.toBeNull()
  await press('Enter')
  await page.keyboard.type('Scene')
  await press('Enter')
  await expect.poll(look).toContain('Scene 3000 2000 350 162')

  const keys: KeyInput[][] = [['Shift', 'F10'], ['ContextMenu']]
  for (const menu of keys) {
    await press(...menu)
    await page.waitForSelector('[role=menu]')
    await press('Escape')
  }
  await press('Shift', 'F10')
  await choose('删除')
  await expect.poll(look).toHaveLength(2)
  await settled(look)
})

test('a node far from the view has its size, and is drawn with its wire when the view gets there', async () => {
  await show('far.json', {
    nodes: [text('a', 0, 0), text('b', 40_000, 0), text('c', 40_600, 0)],
    edges: [wire('b', 'c')],
    viewport: { x: 200, y: 200, zoom: 0.1 },
  })
  // Counts cards and wires that can be seen; an element hidden by its visibility is in the page
  // but left out.
  const drawn = () =>
    page.$$eval(
      '.content-card, .canvas-edge',
      all => all.filter(each => each.checkVisibility({ visibilityProperty: true })).length,
    )
  // At a zoom of 0.1 and a shift of 200, b lies 4200 pixels to the right. look knows its size
  // nonetheless, while a's card alone is drawn.
  await expect.poll(look).toEqual(['a 0 0 350 162', 'b 40000 0 350 162', 'c 40600 0 350 162', 1])
  await expect.poll(drawn).toBe(1)

  await page.mouse.move(600, 500)
  await page.mouse.wheel({ deltaX: 3800 })
  // The three are the cards of b and c and the wire between them; a has left the view.
  await expect.poll(drawn).toBe(3)

  // ports are large from afar; when they have shrunk, the wire still reaches them
  await page.locator('.view-controls__zoom').click()
  await choose('缩放至100%')
  const gaps = () =>
    page.evaluate(() => {
      const box = (selector: string) => document.querySelector(selector)!.getBoundingClientRect()
      const middle = ({ left, width }: DOMRect) => left + width / 2
      // The wire's left and right ends are compared with the middles of the two ports. Rounding
      // lets fractions of a pixel pass.
      const [from, wire, to] = ['[data-id=b] .source', '.canvas-edge', '[data-id=c] .target'].map(box)
      return {
        portWidth: from!.width,
        gaps: [wire!.left - middle(from!), middle(to!) - wire!.right].map(gap => Math.abs(Math.round(gap))),
      }
    })
  await expect.poll(gaps).toEqual({ portWidth: 32, gaps: [0, 0] })
})

test('all of many nodes are drawn for the newest zoom, also when it follows the last at once', async () => {
  // Fifteen columns and ten rows: n17, for example, stands in column 2 of row 1, at 800 and 250.
  const nodes = Array.from({ length: 150 }, (_, at) =>
    text(`n${at}`, (at % 15) * 400, Math.floor(at / 15) * 250),
  )
  await show('many.json', { nodes, viewport: { x: 20, y: 20, zoom: 0.45 } })
  const drawn = () =>
    page.$$eval('.vue-flow__node:not([data-out-of-sight])', all => {
      const port = (node: Element) => getComputedStyle(node.querySelector('.source')!)
      // Each node's port tells the zoom that it was drawn for. Putting these into a set leaves one
      // entry when the nodes agree; with stragglers there are more, and the lists below no longer
      // match.
      const zooms = all.map(node => Number(port(node).getPropertyValue('--canvas-zoom')).toFixed(3))
      return [...new Set(zooms), all.filter(node => node.matches('[data-from-afar]')).length, all.length]
    })
  const board = () =>
    page.$eval('.vue-flow__transformationpane', pane =>
      new DOMMatrix(getComputedStyle(pane).transform).a.toFixed(3),
    )
  await expect.poll(drawn).toEqual(['0.450', 0, 150])

  await page.mouse.move(600, 400)
  await page.keyboard.down('Control')
  await page.mouse.wheel({ deltaY: 200 })
  await page.waitForSelector('[data-thick-wires]') // some nodes have been drawn anew
  await page.mouse.wheel({ deltaY: 60 })
  await page.keyboard.up('Control')
  // Compares the nodes with the scale of the board itself, so a node left at the zoom between the
  // two turns of the wheel is noticed.
  await expect.poll(async () => (await drawn())[0] === (await board())).toBe(true)
  await expect.poll(drawn).toEqual([await settled(board), 150, 150])
  // Makes sure that the wheel did zoom out from 0.45; without that, the checks above would say
  // little.
  expect(Number(await board())).toBeLessThan(0.4)
})
