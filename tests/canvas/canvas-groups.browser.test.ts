/*
 * Drives a canvas in a browser to settle how group frames treat the nodes in and behind them when
 * these are copied, ungrouped, dropped, stacked and wired. The tests share one desk and one page,
 * so each begins by showing a document of its own. They then poll what the page draws, because an
 * edit takes effect some time after the keys or clicks that ask for it.
 */
import { afterAll, expect, test } from 'vitest'
import { openCanvasDesk, text } from '#tests/support/canvas-desk'
import { control } from '#tests/support/control'

const { desk, page, show, press, look, drag } = await openCanvasDesk()
afterAll(() => desk[Symbol.asyncDispose]())

const click = (name: string) => control(page, name).click()
/**
 * look gives a line per node, such as “a 40 60 350 162”, and the number of wires last. The slice
 * drops that number, the pattern cuts the four trailing numbers off, which leaves “a”, and sorting
 * makes the order of the lines irrelevant.
 */
const names = async () =>
  (await look())
    .slice(0, -1)
    .map(line => String(line).replace(/( -?\d+){4}$/, ''))
    .sort()
const shown = (...expected: string[]) => expect.poll(names).toEqual(expected)
const group = (collapsed: boolean) => ({
  id: 'g',
  type: 'canvasGroup',
  position: { x: 0, y: 0 },
  style: { width: '500px', height: '300px' },
  data: { label: 'g', collapsed },
})
const member = { ...text('a', 40, 60), parentNode: 'g' }

test('what lies in a collapsed group is copied with it, and shows again without it', async () => {
  await show('collapsed.json', { nodes: [group(true), member] })
  await shown('g')
  await page.locator('[data-id=g] .node-title').click()
  // the second comes while the first is at work, and makes nothing
  await page.evaluate(() => {
    const keys = { code: 'KeyD', ctrlKey: true, bubbles: true }
    for (const _press of [1, 2]) document.body.dispatchEvent(new KeyboardEvent('keydown', keys))
  })
  await shown('g', 'g - 副本')
  await click('解组')
  await shown('a - 副本', 'g')
  await press('Control', 'KeyZ')
  await shown('g', 'g - 副本')
})

test('a node that is dropped on a collapsed group goes into it at once', async () => {
  await show('dropped.json', { nodes: [group(true), member, text('b', 800, 60)] })
  // At a zoom of 1 the pointer goes 355 to the left, which takes b from x 800 to 445, inside the
  // group's width of 500.
  const { x, y } = (await (await page.$('[data-id=b] .node-title'))!.boundingBox())!
  await drag([x + 5, y + 5], [x - 350, y + 20])
  await shown('g')
  await page.locator('[data-id=g] .node-title').click()
  await click('展开分组')
  await shown('a', 'b', 'g')
  await page.locator('[data-id=g] .node-title').click({ button: 'right' })
  await control(page, '删除选中节点（2）', 'menuitem').wait()
})

test('a frame covers neither nodes that lie in it without being members, nor smaller frames', async () => {
  const small = {
    ...group(false),
    id: 'small',
    position: { x: 100, y: 230 },
    style: { width: '200px', height: '60px' },
  }
  // The large group stands last, so if frames were stacked in the order of this list, it would lie
  // over both others.
  await show('behind.json', { nodes: [text('b', 40, 60), small, group(false)] })
  // Finds what a click there would hit; a large frame on top would give “g” in place of the node's
  // own id.
  const atItsMiddle = (id: string) =>
    page.$eval(`[data-id=${id}]`, node => {
      const { x, y, width, height } = node.getBoundingClientRect()
      const top = document.elementFromPoint(x + width / 2, y + height / 2)
      return top?.closest<HTMLElement>('.vue-flow__node')?.dataset.id
    })
  await expect.poll(() => Promise.all(['b', 'small'].map(atItsMiddle))).toEqual(['b', 'small'])
})

test('nodes that an earlier version left hidden are there again, and a group can be wired unselected', async () => {
  await show('hidden.json', { nodes: [text('lost', 0, 500), { ...text('b', 900, 0), hidden: true }] })
  await shown('b', 'lost')
  await show('wired.json', { nodes: [group(false), member, text('b', 900, 0)] })
  const middle = async (selector: string): Promise<[number, number]> => {
    const { x, y, width, height } = (await (await page.waitForSelector(selector))!.boundingBox())!
    return [x + width / 2, y + height / 2]
  }
  await drag(await middle('.selection-handle'), await middle('[data-id=b]'))
  await expect.poll(async () => (await look()).at(-1)).toBe(1)
})
