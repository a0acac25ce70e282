/*
 * Finds the longest task that blocks the page at two moments: after a canvas of 2,000 nodes is
 * ready, and after a dragged node is dropped. Marks on the page's own timeline say from when tasks
 * count, `ready` from `openPage` and `drop` from `dropAndSave`. The baseline is no measurement but
 * the fixed allowance, so a ratio of 1 means 100 ms.
 */
import { setTimeout as rest } from 'node:timers/promises'
import type { Page } from 'puppeteer-core'
import { openBrowser, openPage, serveCanvas } from './canvas-pages.ts'
import { median, type Comparison } from './comparison.ts'

const NODES = 2000
const ALLOWED_MS = 100
/** The browser tells of no shorter tasks. */
const LEAST_TOLD_MS = 50

/** How long the page is deaf at a stretch while a very large canvas records its steps and saves them. */
export async function compareCanvasSaving(): Promise<Comparison[]> {
  await using browser = await openBrowser()
  await using served = await serveCanvas(browser, NODES)
  const stretches = {
    'history and saving begin': [] as number[],
    'a drop is recorded and saved': [] as number[],
  }
  for (let round = 0; round < 5; round++) {
    await using page = await openPage(browser, served.address, NODES)
    await rest(2000)
    stretches['history and saving begin'].push(await longestTaskSince(page, 'ready'))
    await dropAndSave(page)
    stretches['a drop is recorded and saved'].push(await longestTaskSince(page, 'drop'))
  }
  return Object.entries(stretches).map(([what, times]) => ({
    name: `Canvas of 2,000 nodes, ${what}: longest stretch, if over ${LEAST_TOLD_MS} ms`,
    unit: 'ms',
    ours: median(times),
    bare: ALLOWED_MS,
    goal: 'at most 1',
  }))
}

async function dropAndSave(page: Page) {
  // Read anew each round, because earlier drops were saved to the same store and the node has
  // moved on.
  const { x, y } = (await (await page.$('[data-id=n92] .node-head'))!.boundingBox())!
  await page.mouse.move(x + 8, y + 8)
  await page.mouse.down()
  await page.mouse.move(x + 20, y + 16, { steps: 3 })
  await rest(500)
  await page.evaluate(() => {
    // Forgets earlier requests, so that the wait below can only be ended by one that finishes
    // after the drop.
    performance.clearResourceTimings()
    performance.mark('drop')
  })
  await page.mouse.up()
  // A resource is listed once its response is complete. The interval replaces puppeteer's default
  // of checking at every frame, which would add work to the page under test.
  await page.waitForFunction(
    () => performance.getEntriesByType('resource').some(({ name }) => name.endsWith('/workspace/files')),
    { polling: 100 },
  )
  await rest(500)
}

/** Among them the one in which the mark was set. */
const longestTaskSince = (page: Page, mark: string) =>
  page.evaluate(mark => {
    const since = performance.getEntriesByName(mark)[0]!.startTime
    const observer = new PerformanceObserver(() => {})
    observer.observe({ type: 'longtask', buffered: true })
    // A task counts in full if it ends after the mark: with the mark at 1,000 ms, one from 970 to
    // 1,090 counts as 120.
    const tasks = observer.takeRecords().filter(({ startTime, duration }) => startTime + duration >= since)
    observer.disconnect()
    // The zero stands for no task long enough to be reported.
    return Math.max(0, ...tasks.map(({ duration }) => duration))
  }, mark)
