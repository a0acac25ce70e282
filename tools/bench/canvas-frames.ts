import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { launch, type Page } from 'puppeteer-core'
import { build, preview } from 'vite'
import { startTestRuntime } from '#runtime/start-test-runtime'
import { findChromium } from '#shell/chromium/find-chromium'
import { benchCanvas } from './bare-graph/bench-canvas.ts'
import type { Comparison } from './main.ts'

const NODES = 400
const FRAMES = 90
const gestures = ['pan', 'zoom', 'drag', 'select'] as const
type Times = Record<(typeof gestures)[number], number>

/** Frames of a large canvas with real nodes, against the library alone with as many empty ones. */
export async function compareCanvasFrames(): Promise<Comparison[]> {
  await using browser = await openBrowser()
  const best = { ours: [] as Times[], bare: [] as Times[] }
  await using ours = await serveCanvas()
  await using bare = await serveBareGraph()
  await browser.setCookie({ name: 'quor_desktop', value: ours.token, domain: '127.0.0.1' })
  for (let round = 0; round < 3; round++) {
    for (const [side, address] of [
      ['ours', ours.address],
      ['bare', bare.address],
    ] as const) {
      const page = await browser.newPage()
      await page.goto(address)
      await page.waitForSelector('[data-canvas-ready]')
      await page.waitForFunction(
        count => document.querySelectorAll('.vue-flow__node').length === count,
        {},
        NODES,
      )
      best[side].push(await measure(page))
      await page.close()
    }
  }
  const least = (side: keyof typeof best, gesture: keyof Times) =>
    Math.min(...best[side].map(times => times[gesture]))
  return gestures.map(gesture => ({
    name: `Canvas of ${NODES} nodes, ${gesture}: slow frames`,
    unit: 'µs',
    ours: least('ours', gesture),
    bare: least('bare', gesture),
    goal: 'at most 1.2',
  }))
}

/** Frames come as fast as they are done, so that their distance is the work in them. */
const openBrowser = () =>
  launch({
    executablePath: findChromium(),
    pipe: true,
    defaultViewport: { width: 1280, height: 800 },
    args: [
      '--disable-frame-rate-limit',
      '--disable-gpu-vsync',
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    ],
  })

async function serveCanvas() {
  const runtime = await startTestRuntime({ webRoot: 'dist/page' })
  const { body } = await runtime.ask('GET', '/api/imagine/session')
  const reply = await runtime.request('/api/imagine/workspace/files?path=bench.json&exclusive=1', {
    method: 'PUT',
    headers: {
      origin: runtime.address,
      'content-type': 'application/json',
      'x-quorvex-workspace': '1',
      'x-csrf-token': body.session.csrf,
      'x-workspace-owner': 'user:local',
    },
    body: JSON.stringify(benchCanvas(NODES)),
  })
  if (!reply.ok) throw new Error(await reply.text())
  return {
    token: runtime.token,
    address: `${runtime.address}?canvas`,
    [Symbol.asyncDispose]: () => runtime.stop(),
  }
}

async function serveBareGraph() {
  const outDir = mkdtempSync(join(tmpdir(), 'quorvex-bare-graph-'))
  const root = join(import.meta.dirname, 'bare-graph')
  await build({ configFile: false, root, logLevel: 'error', build: { outDir, emptyOutDir: true } })
  const server = await preview({
    configFile: false,
    root,
    build: { outDir },
    preview: { port: 0, host: '127.0.0.1' },
  })
  return {
    address: new URL(`?nodes=${NODES}`, server.resolvedUrls!.local[0]).href,
    async [Symbol.asyncDispose]() {
      await server.close()
      rmSync(outDir, { recursive: true, force: true })
    },
  }
}

/** The 95th percentile of the frames during each gesture, in microseconds. */
async function measure(page: Page) {
  await new Promise(resolve => setTimeout(resolve, 1000))
  return page.evaluate(async count => {
    const frame = () => new Promise<number>(requestAnimationFrame)
    const pane = document.querySelector('.vue-flow__pane')!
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
        new WheelEvent('wheel', { bubbles: true, cancelable: true, clientX: 640, clientY: 400, ...options }),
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

    const pan = await slowFrames(index =>
      wheel({ deltaX: index % 20 < 10 ? 9 : -9, deltaY: 5 - (index % 10) }),
    )
    const zoom = await slowFrames(index => wheel({ deltaY: index % 20 < 10 ? 3 : -3, ctrlKey: true }))

    const node = document.querySelector('[data-id=n42]')!
    const { x, y } = node.getBoundingClientRect()
    fire(node, 'mousedown', x + 3, y + 1)
    const drag = await slowFrames(index => fire(window, 'mousemove', x + index * 2, y + index))
    if (Math.abs(node.getBoundingClientRect().x - x) < 50)
      throw new Error('The node did not follow the pointer.')
    fire(window, 'mouseup', x, y)
    await frame()

    fire(pane, 'pointerdown', 5, 5)
    const select = await slowFrames(index => fire(pane, 'pointermove', 5 + index * 12, 5 + index * 7))
    if (document.querySelectorAll('.vue-flow__node.selected').length < 50)
      throw new Error('Nothing was selected.')
    fire(pane, 'pointerup', 900, 500)
    return { pan, zoom, drag, select }
  }, FRAMES)
}
