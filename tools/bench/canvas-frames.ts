/*
 * Measures how smoothly and how soon a canvas is there, and sets each figure beside a baseline
 * taken in the same browser. The comparisons open pages, wait until they are quiet, and hand them
 * to `measure`, which plays gestures with synthetic events inside the page and times the frames.
 * Rounds alternate between the two sides, so that a slow spell of the machine hits both, and
 * medians are reported. Gestures run in the order asked for and on the same page, so each starts
 * from what the one before left behind.
 */
import { setTimeout as rest } from 'node:timers/promises'
import type { Page } from 'puppeteer-core'
import { complete, loaded, openBrowser, openPage, serveBareGraph, serveCanvas } from './canvas-pages.ts'
import { median, type Comparison } from './comparison.ts'

const FRAMES = 120
/** Both sides take turns, and the middle round counts: single ones differ by a quarter. */
const ROUNDS = 7
const gestures = ['pan', 'zoom', 'drag', 'select'] as const
type Gesture = (typeof gestures)[number]
/**
 * `open` and `whole` are in milliseconds, the gestures in microseconds.
 */
type Times = Record<Gesture | 'open' | 'whole', number>

/** A large canvas with real nodes, against the library alone with as many empty ones. */
export async function compareCanvasFrames(): Promise<Comparison[]> {
  const usual = await compareWithBare(400, gestures)
  const large = await compareWithBare(1000, ['drag'])
  return [
    ...gestures.map(gesture => ({
      name: `Canvas of 400 nodes, ${gesture}: slow frames`,
      unit: 'µs',
      ...usual(gesture),
      goal: 'at most 1.2',
    })),
    { name: 'Canvas of 1,000 nodes, drag: slow frames', unit: 'µs', ...large('drag'), goal: 'at most 1.3' },
    {
      name: 'Canvas of 1,000 nodes, until all in view is there',
      unit: 'ms',
      ...large('open'),
      goal: 'at most 1.5',
    },
    {
      name: 'Canvas of 1,000 nodes, until those out of view are drawn, too',
      unit: 'ms',
      ...large('whole'),
      goal: 'at most 2.5',
    },
  ]
}

/**
 * Returns a reader of medians, not the rounds themselves. Only gestures in `wanted` have been
 * timed, so the reader may be asked for no others, whereas `open` and `whole` are there in any
 * case.
 */
async function compareWithBare(count: number, wanted: readonly Gesture[]) {
  await using browser = await openBrowser()
  await using bare = await serveBareGraph(count)
  const visit = async (address: string): Promise<Times> => {
    const start = performance.now()
    // Closed when the visit ends, so the page of one side does not draw while the other is timed.
    await using page = await openPage(browser, address, count)
    const open = performance.now() - start
    await complete(page)
    // Properties are evaluated in order: `whole` must stand before the call of `measure`, or the
    // gestures and their pauses would count as loading.
    return { open, whole: performance.now() - start, ...(await measure(page, wanted)) }
  }
  const rounds: { ours: Times; bare: Times }[] = []
  while (rounds.length < ROUNDS) {
    await using ours = await serveCanvas(browser, count) // anew, since the drag is saved
    rounds.push({ ours: await visit(ours.address), bare: await visit(bare.address) })
  }
  return (what: keyof Times) => ({
    ours: median(rounds.map(({ ours }) => ours[what])),
    bare: median(rounds.map(({ bare }) => bare[what])),
  })
}

/** How long a canvas that is there waits for its texts, against their requests alone. */
export async function compareCanvasTexts(): Promise<Comparison> {
  // What is declared later is disposed of first, so the server stops while the browser is still
  // running.
  await using browser = await openBrowser()
  await using served = await serveCanvas(browser, 400)
  const rounds: { ours: number; bare: number }[] = []
  while (rounds.length < ROUNDS) {
    await using page = await openPage(browser, served.address, 400)
    await loaded(page)
    rounds.push(
      await page.evaluate(async () => {
        // The page sets this mark at each change of the attribute; the first one is when the
        // canvas became ready.
        const [ready] = performance.getEntriesByName('ready')
        // A filtered copy: the fetches below are recorded in `window.loads` as well, and must not
        // lengthen the list that is being read.
        const texts = window.loads.filter(({ name }) => name.includes('content.md'))
        const ours = Math.max(...texts.map(({ responseEnd }) => responseEnd)) - ready!.startTime
        const start = performance.now()
        // One iterator shared by the three readers: each takes the next name that is left, so
        // every text is fetched once and no reader idles while names remain.
        const left = texts.values()
        const readAll = async () => {
          // `reload` goes past the browser's cache, which may hold these texts from the canvas's
          // own reading; without it the baseline could shrink to cache hits.
          for (const { name } of left) await (await fetch(name, { cache: 'reload' })).text()
        }
        await Promise.all([readAll(), readAll(), readAll()]) // as many at a time as the canvas
        return { ours, bare: performance.now() - start }
      }),
    )
  }
  return {
    name: 'Canvas of 400 nodes, until its texts have come',
    unit: 'ms',
    ours: median(rounds.map(({ ours }) => ours)),
    bare: median(rounds.map(({ bare }) => bare)),
    goal: 'at most 3',
  }
}

/** Frames of the canvas in front while two others stay open behind it, against the same canvas alone. */
export async function compareOpenCanvases(): Promise<Comparison> {
  const count = 400
  await using browser = await openBrowser()
  await using served = await serveCanvas(browser, count, ['one.json', 'two.json', 'three.json'])
  const alone = await openPage(browser, served.address, count)
  const among = await openPage(browser, served.address, count)
  // Clicked from last to first, so that the first tab ends up in front. Waiting for each canvas
  // before the next click makes sure that all three have really been built.
  for (const tab of (await among.$$('[role=tab]')).reverse()) {
    await tab.click()
    await among.waitForSelector('.canvas:not([inert])[data-canvas-ready]', { timeout: 60_000 })
  }
  // Three times 401, since each canvas has its storyboard, too. Were the ones behind unmounted,
  // the comparison would measure a single canvas twice.
  const mounted = await among.$$eval('.vue-flow__node', nodes => nodes.length)
  if (mounted !== 3 * (count + 1)) throw new Error(`${mounted} nodes are there.`)

  const rounds: { alone: number; among: number }[] = []
  const pan = async (page: Page) => (await measure(page, ['pan'])).pan
  // Both pages are kept for all 14 rounds; this works because a pan ends where it began and moves
  // no node.
  while (rounds.length < 2 * ROUNDS) rounds.push({ alone: await pan(alone), among: await pan(among) })
  return {
    name: 'Three canvases of 400 nodes open, pan: slow frames',
    unit: 'µs',
    ours: median(rounds.map(({ among }) => among)),
    bare: median(rounds.map(({ alone }) => alone)),
    goal: 'at most 1.1',
  }
}

/** The 95th percentile of the frames during each gesture, in microseconds. */
export async function measure(page: Page, wanted: readonly Gesture[]) {
  // A tab in the background gets no animation frames, so `frame` would wait there forever.
  await page.bringToFront()
  await loaded(page)
  await rest(1000)
  // The function is sent to the page as source text, so it sees nothing of this module; the frame
  // count and the gestures have to be passed as arguments.
  return page.evaluate(
    async (count, wanted) => {
      const frame = () => new Promise<number>(requestAnimationFrame)
      // An inert canvas is one behind another tab. The bare graph has no `.canvas`, so there the
      // whole document is searched, and `zoom` tells the two sides apart by that.
      const canvas = document.querySelector('.canvas:not([inert])') ?? document
      const pane = canvas.querySelector('.vue-flow__pane')!
      // `dispatchEvent` runs the listeners before it returns, so their work falls into the frame
      // that is being timed.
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

      // Does one step per frame and times from frame to frame, so the handlers, the rendering they
      // cause and the drawing all count.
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
        // Of 120 sorted times this takes index 114, so five frames may be slower without showing.
        // The factor turns milliseconds into microseconds.
        return times.sort((one, other) => one - other)[Math.floor(count * 0.95)]! * 1000
      }

      const perform: Record<Gesture, () => Promise<number>> = {
        // Sixty steps out and sixty back, so the next gesture finds the same nodes in view.
        pan: () =>
          slowFrames(index =>
            wheel(index < count / 2 ? { deltaX: 20, deltaY: 10 } : { deltaX: -20, deltaY: -10 }),
          ),
        // to two thirds and back; off a Mac, the library takes a pinch for a tenth of what it is
        zoom: () =>
          slowFrames(index =>
            wheel({ deltaY: (index % 20 < 10 ? 3 : -3) * (canvas === document ? 10 : 1), ctrlKey: true }),
          ),
        async drag() {
          // Must be in view at both sizes. With the file's viewport it lies near (880, 316) among
          // 400 nodes and near (320, 224) among 1,000.
          const node = canvas.querySelector('[data-id=n66]')!
          const { x, y } = node.getBoundingClientRect()
          fire(node, 'mousedown', x + 3, y + 1)
          const time = await slowFrames(index => fire(window, 'mousemove', x + index * 2, y + index))
          // The pointer has gone 238 pixels to the right by now. Without this check, a drag that
          // never took hold would pass for a very fast one.
          if (Math.abs(node.getBoundingClientRect().x - x) < 50)
            throw new Error('The node did not follow the pointer.')
          fire(window, 'mouseup', x, y)
          await frame()
          return time
        },
        async select() {
          fire(pane, 'pointerdown', 5, 5)
          const time = await slowFrames(index => fire(pane, 'pointermove', 5 + index * 9, 5 + index * 5))
          // The frame has been drawn from (5, 5) to (1076, 600); fewer selected nodes mean that
          // the gesture did not work and its times are worthless.
          if (canvas.querySelectorAll('.vue-flow__node.selected').length < 50)
            throw new Error('Nothing was selected.')
          fire(pane, 'pointerup', 900, 500)
          return time
        },
      }
      const times = {} as Record<Gesture, number>
      for (const gesture of wanted) {
        times[gesture] = await perform[gesture]()
        await new Promise(resolve => setTimeout(resolve, 1000)) // a hand rests between two gestures
      }
      return times
    },
    FRAMES,
    wanted,
  )
}
