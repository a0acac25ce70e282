/*
 * Opens a stage's editor from its card and closes it, twice over, then checks with the browser's
 * own counters that its DOM nodes and WebGL contexts have gone. All counts are compared with one
 * taken before the first opening, so that count has to come after the card is shown and before it
 * is pressed.
 */
import type { CDPSession } from 'puppeteer-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { newMannequinRecord } from '#director-document/edits/mannequins'
import { emptyDirectorDocument } from '#director-document/schema/document'
import { openDirectorDesk, type DirectorDesk } from '#tests/support/director-desk'

let app: DirectorDesk
let browser: CDPSession
beforeAll(async () => {
  app = await openDirectorDesk()
  browser = await app.page.createCDPSession()
})
afterAll(() => app[Symbol.asyncDispose]())

// the driver's own waits and clicks would hold what they have found
const shows = (selector: string) =>
  expect.poll(() => app.page.evaluate(wanted => document.querySelector(wanted) !== null, selector))
const press = (selector: string) =>
  app.page.evaluate(wanted => document.querySelector<HTMLElement>(wanted)!.click(), selector)

/** All that the page still holds, whether it shows it or not. */
async function elementsHeld() {
  // Nodes that nothing refers to still count until they are collected, so a collection comes
  // first.
  await browser.send('HeapProfiler.collectGarbage')
  return (await browser.send('Memory.getDOMCounters')).nodes
}

/** By their graphics contexts. */
async function renderersHeld() {
  await using prototype = await app.page.evaluateHandle(() => WebGL2RenderingContext.prototype)
  await using contexts = await app.page.queryObjects(prototype)
  return contexts.evaluate(all => all.length)
}

test('a closed editor leaves the memory, with its icons, its scene and all that has drawn it', async () => {
  await app.beginProject()
  const stage = emptyDirectorDocument()
  stage.scene.objectList = [newMannequinRecord('ann')]
  await app.beginStage('stage', stage)
  await shows('.director-node .card').toBe(true)
  const before = await elementsHeld()
  for (let turn = 0; turn < 2; turn++) {
    await press('.director-node .card')
    await shows('.directorDialog[aria-busy=false]').toBe(true)
    // With 1000 nodes before, an open editor must bring more than 1800 and the end must fall below
    // 1100, so even one opening left behind fails the last check.
    expect(await elementsHeld()).toBeGreaterThan(before + 800)
    await press('.directorDialog .editor-header button')
    await shows('.directorDialog').toBe(false)
  }
  await expect.poll(elementsHeld).toBeLessThan(before + 100)
  await expect.poll(renderersHeld).toBe(0)
})
