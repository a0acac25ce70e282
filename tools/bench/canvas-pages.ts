import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { launch, type Browser, type Page } from 'puppeteer-core'
import { build, preview } from 'vite'
import { makeMedia } from '#media-core/testing/media'
import { startTestRuntime } from '#runtime/start-test-runtime'
import { findChromium } from '#shell/chromium/find-chromium'
import { builtPage } from '#tools/setup/page-build'
import { benchCanvas } from './bare-graph/bench-canvas.ts'

/** Frames come as fast as they are done, so that their distance is the work in them. */
export const openBrowser = () =>
  launch({
    executablePath: findChromium(),
    pipe: true,
    networkEnabled: false, // as in the app's window: a request that is watched takes far longer to send
    defaultViewport: { width: 1280, height: 800 },
    args: [
      '--disable-frame-rate-limit',
      '--disable-gpu-vsync',
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    ],
  })

/** The app with canvases of so many nodes each, whose pictures are those of a real project. */
export async function serveCanvas(browser: Browser, count: number, files = ['bench.json']) {
  const runtime = await startTestRuntime({ webRoot: builtPage() })
  const { body } = await runtime.ask('GET', '/api/imagine/session')
  const store = async (path: string, type: string, data: BodyInit) => {
    const reply = await runtime.request(`/api/imagine/workspace/files?path=${path}&exclusive=1`, {
      method: 'PUT',
      headers: {
        origin: runtime.address,
        'content-type': type,
        'x-quorvex-workspace': '1',
        'x-csrf-token': body.session.csrf,
        'x-workspace-owner': 'user:local',
      },
      body: data,
    })
    if (!reply.ok) throw new Error(await reply.text())
  }
  await store('picture.png', 'image/png', madeMedia('a.png', 'testsrc2=s=640x360', ['-frames:v', '1']))
  await store('film.mp4', 'video/mp4', madeMedia('a.mp4', 'testsrc2=s=640x360:d=1'))
  await store('sound.mp3', 'audio/mpeg', madeMedia('a.mp3', 'sine=d=5'))
  const canvas = benchCanvas(count)
  for (const { id, data } of canvas.nodes)
    if ('textPath' in data) await store(data.textPath, 'text/plain', `Shot ${id}: a fox crosses the road.`)
  for (const path of files) await store(path, 'application/json', JSON.stringify(canvas))
  await browser.setCookie({ name: 'quor_desktop', value: runtime.token, domain: '127.0.0.1' })
  return {
    address: `${runtime.address}?canvas`,
    store,
    ask: runtime.ask,
    [Symbol.asyncDispose]: () => runtime.stop(),
  }
}

/** A file that ffmpeg makes out of a graph of filters. */
function madeMedia(name: string, source: string, options: string[] = []) {
  const folder = mkdtempSync(join(tmpdir(), 'quorvex-media-'))
  try {
    return new Uint8Array(readFileSync(makeMedia(join(folder, name), source, options)))
  } finally {
    rmSync(folder, { recursive: true })
  }
}

export async function serveBareGraph(count: number) {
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
    address: new URL(`?nodes=${count}`, server.resolvedUrls!.local[0]).href,
    async [Symbol.asyncDispose]() {
      await server.close()
      rmSync(outDir, { recursive: true, force: true })
    },
  }
}

declare global {
  interface Window {
    /** The project's files that the page has read. */
    loads: PerformanceResourceTiming[]
  }
}

/**
 * Opens a canvas, and waits until all of it, `count` nodes and one more, is there and has its size; and until what is in
 * the view is drawn in full.
 */
export async function openPage(browser: Browser, address: string, count: number): Promise<Page> {
  const page = await browser.newPage()
  await page.evaluateOnNewDocument(() => {
    localStorage.clear() // the view stays where the file has it
    const loads: PerformanceResourceTiming[] = (window.loads = [])
    new PerformanceObserver(list => {
      for (const entry of list.getEntries() as PerformanceResourceTiming[])
        if (entry.name.includes('path=')) loads.push(entry)
    }).observe({ type: 'resource' })
    new MutationObserver(() => performance.mark('ready')).observe(document, {
      subtree: true,
      attributeFilter: ['data-canvas-ready'],
    })
  })
  await page.goto(address)
  await page.waitForSelector('[data-canvas-ready]', { timeout: 120_000 })
  await page.waitForFunction(
    expected => {
      const nodes = [...document.querySelectorAll<HTMLElement>('.vue-flow__node')]
      const isInView = ({ left, top, right, bottom }: DOMRect) =>
        right > 0 && bottom > 0 && left < innerWidth && top < innerHeight
      return (
        nodes.length === expected &&
        nodes.every(({ style }) => style.visibility === 'visible') &&
        ![...document.querySelectorAll('.late-node')].some(node => isInView(node.getBoundingClientRect()))
      )
    },
    { timeout: 120_000 },
    count + 1, // a storyboard, or whatever the nodes lead to
  )
  return page
}

/** Waits until all nodes are drawn in full, also those that nobody sees. */
export const complete = (page: Page) =>
  page.waitForFunction(() => !document.querySelector('.late-node'), { timeout: 120_000 })

/** Waits until texts and pictures have come, too: none in the last second. */
export async function loaded(page: Page) {
  await complete(page)
  await page.waitForFunction(
    () => performance.now() - Math.max(0, ...window.loads.map(({ responseEnd }) => responseEnd)) > 1000,
    { timeout: 120_000 },
  )
}
