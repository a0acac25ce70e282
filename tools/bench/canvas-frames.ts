import type { Page } from 'puppeteer-core'
import { openBrowser, openPage, serveBareGraph, serveCanvas } from './canvas-pages.ts'
import type { Comparison } from './main.ts'

const FRAMES = 90
const gestures = ['pan', 'zoom', 'drag', 'select'] as const
type Gesture = (typeof gestures)[number]
type Times = Record<Gesture | 'open', number>

/** A large canvas with real nodes, against the library alone with as many empty ones. */
export async function compareCanvasFrames(): Promise<Comparison[]> {
  const usual = await compareWithBare(400, gestures)
  const large = await compareWithBare(1024, ['drag'])
  return [
    ...gestures.map(gesture => ({
      name: `Canvas of 400 nodes, ${gesture}: slow frames`,
      unit: 'µs',
      ...usual(gesture),
      goal: 'at most 1.2',
    })),
    { name: 'Canvas of 1,024 nodes, drag: slow frames', unit: 'µs', ...large('drag'), goal: 'at most 1.3' },
    { name: 'Canvas of 1,024 nodes, until all is there', unit: 'ms', ...large('open'), goal: 'at most 1.5' },
  ]
}

async function compareWithBare(count: number, wanted: readonly Gesture[]) {
  await using browser = await openBrowser()
  const all = { ours: [] as Times[], bare: [] as Times[] }
  await using ours = await serveCanvas(count)
  await using bare = await serveBareGraph(count)
  await browser.setCookie({ name: 'quor_desktop', value: ours.token, domain: '127.0.0.1' })
  for (let round = 0; round < 3; round++) {
    for (const [side, { address }] of [
      ['ours', ours],
      ['bare', bare],
    ] as const) {
      const start = performance.now()
      const page = await openPage(browser, address, count)
      const open = performance.now() - start
      all[side].push({ open, ...(await measure(page, wanted)) })
      await page.close()
    }
  }
  const median = (side: keyof typeof all, what: keyof Times) =>
    all[side].map(times => times[what]).sort((one, other) => one - other)[1]!
  return (what: keyof Times) => ({ ours: median('ours', what), bare: median('bare', what) })
}

/** Frames of the canvas in front while two others stay open behind it, against the same canvas alone. */
export async function compareOpenCanvases(): Promise<Comparison> {
  const count = 400
  await using browser = await openBrowser()
  await using served = await serveCanvas(count, ['one.json', 'two.json', 'three.json'])
  await browser.setCookie({ name: 'quor_desktop', value: served.token, domain: '127.0.0.1' })
  const page = await openPage(browser, served.address, count)
  const alone = [await measure(page, ['pan']), await measure(page, ['pan'])]
  for (const tab of (await page.$$('[role=tab]')).reverse()) {
    await tab.click()
    await page.waitForSelector('.canvas:not([inert])[data-canvas-ready]', { timeout: 60_000 })
  }
  const mounted = await page.$$eval('.vue-flow__node', nodes => nodes.length)
  if (mounted !== 3 * count) throw new Error(`${mounted} nodes are there.`)
  const among = [await measure(page, ['pan']), await measure(page, ['pan'])]
  const least = (runs: { pan: number }[]) => Math.min(...runs.map(({ pan }) => pan))
  return {
    name: 'Three canvases of 400 nodes open, pan: slow frames',
    unit: 'µs',
    ours: least(among),
    bare: least(alone),
    goal: 'at most 1.1',
  }
}

/** The 95th percentile of the frames during each gesture, in microseconds. */
async function measure(page: Page, wanted: readonly Gesture[]) {
  await new Promise(resolve => setTimeout(resolve, 1000))
  return page.evaluate(
    async (count, wanted) => {
      const frame = () => new Promise<number>(requestAnimationFrame)
      const canvas = document.querySelector('.canvas:not([inert])') ?? document
      const pane = canvas.querySelector('.vue-flow__pane')!
      const fire = (target: EventTarget, type: string, x: number, y: number) =>
        target.dispatchEvent(
          new (type.startsWith('pointer') ? PointerEvent : MouseEvent)(type, {
            bubbles: true,
            cancelable: true,
            view: window,
            clientX: x,
            clientY: y,
            buttons: 1,
            pointerId: 1,
            isPrimary: true,
          }),
        )
      const wheel = (options: WheelEventInit) =>
        pane.dispatchEvent(
          new WheelEvent('wheel', {
            bubbles: true,
            cancelable: true,
            clientX: 640,
            clientY: 400,
            ...options,
          }),
        )

      async function slowFrames(step: (index: number) => void) {
        const times: number[] = []
        let before = await frame()
        for (let index = 0; index < count; index++) {
          step(index)
          await frame()
          const now = performance.now()
          times.push(now - before)
          before = now
        }
        return times.sort((one, other) => one - other)[Math.floor(count * 0.95)]! * 1000
      }

      const perform: Record<Gesture, () => Promise<number>> = {
        pan: () => slowFrames(index => wheel({ deltaX: index % 20 < 10 ? 9 : -9, deltaY: 5 - (index % 10) })),
        zoom: () => slowFrames(index => wheel({ deltaY: index % 20 < 10 ? 3 : -3, ctrlKey: true })),
        async drag() {
          const node = canvas.querySelector('[data-id=n42]')!
          const { x, y } = node.getBoundingClientRect()
          fire(node, 'mousedown', x + 3, y + 1)
          const time = await slowFrames(index => fire(window, 'mousemove', x + index * 2, y + index))
          if (Math.abs(node.getBoundingClientRect().x - x) < 50)
            throw new Error('The node did not follow the pointer.')
          fire(window, 'mouseup', x, y)
          await frame()
          return time
        },
        async select() {
          fire(pane, 'pointerdown', 5, 5)
          const time = await slowFrames(index => fire(pane, 'pointermove', 5 + index * 12, 5 + index * 7))
          if (canvas.querySelectorAll('.vue-flow__node.selected').length < 50)
            throw new Error('Nothing was selected.')
          fire(pane, 'pointerup', 900, 500)
          return time
        },
      }
      const times = {} as Record<Gesture, number>
      for (const gesture of wanted) times[gesture] = await perform[gesture]()
      return times
    },
    FRAMES,
    wanted,
  )
}
