/*
 * Measures frames while a canvas is panned and dragged, once with a quarter of its nodes from a
 * plug-in and once without. Each visit has its own server and page, and only the browser is
 * shared. The two kinds take turns over the rounds, and the median is then taken per gesture.
 */
import { buildSamplePlugin } from '#tests/support/sample-plugin'
import { benchCanvas } from './bare-graph/bench-canvas.ts'
import { measure } from './canvas-frames.ts'
import { openBrowser, openPage, serveCanvas } from './canvas-pages.ts'
import { median, type Comparison } from './comparison.ts'

const COUNT = 400
const ROUNDS = 5
const gestures = ['pan', 'drag'] as const

/** A canvas on which every fourth node is the sample plug-in's, against the same canvas with texts in their place. */
export async function comparePluginNodes(): Promise<Comparison[]> {
  const bundle = await buildSamplePlugin()
  await using browser = await openBrowser()

  async function visit(withPlugin: boolean) {
    await using served = await serveCanvas(browser, COUNT, [])
    const canvas = benchCanvas(COUNT)
    if (withPlugin) {
      await served.ask('POST', '/api/nodes/install', { name: 'promptCard', bundle })
      // Takes indexes 0, 4, 8 up to 396, which are 100 of the 400 nodes. The types are changed
      // before the canvas is stored, and it is stored before the page opens.
      for (const [index, node] of canvas.nodes.entries()) if (index % 4 === 0) node.type = 'remote-promptCard'
    }
    await served.store('bench.json', 'application/json', JSON.stringify(canvas))
    await using page = await openPage(browser, served.address, COUNT)
    // Without this wait the gestures could start before the plug-in has drawn anything.
    if (withPlugin) await page.waitForSelector('.el-slider')
    // The await matters: without it the page and the server would be disposed of while the
    // measuring still runs.
    return await measure(page, gestures)
  }

  const rounds: Record<'ours' | 'bare', Awaited<ReturnType<typeof visit>>>[] = []
  while (rounds.length < ROUNDS) rounds.push({ ours: await visit(true), bare: await visit(false) })
  return gestures.map(gesture => ({
    name: `Canvas of 400 nodes, 100 of a plug-in, ${gesture}: slow frames`,
    unit: 'µs',
    ours: median(rounds.map(({ ours }) => ours[gesture])),
    bare: median(rounds.map(({ bare }) => bare[gesture])),
    goal: 'at most 1.3',
  }))
}
