/*
 * Measures the 3D stage in a browser and in Node: the frame times of orbiting and dragging, the
 * wait from a finished move to its journal request, and the memory taken by a 200 MiB model. Both
 * browser measurements store a document with a chosen number of boxes and cameras, open its dialog
 * and let the page become idle before a clock starts. Frames are set against a plain page with a
 * canvas of the same size, moves against a smaller stage, and memory against a fixed allowance.
 * Pages are closed by hand, while browsers and servers go with `await using` at the end of their
 * block.
 */
import { Readable } from 'node:stream'
import type { Browser, Page } from 'puppeteer-core'
import { registerExternalAsset } from '#director-core/external-assets'
import { createDirectorShareStore } from '#director-core/share-store'
import { libraryBox } from '#director-document/library/templates'
import { vector } from '#director-document/math/vectors'
import { viewOf } from '#director-document/schema/camera'
import { emptyDirectorDocument } from '#director-document/schema/document'
import { openTestPage } from '#tests/support/test-page'
import { openBrowser, serveCanvas } from './canvas-pages.ts'
import { median, type Comparison } from './comparison.ts'
import { inProject } from './project-files.ts'

/**
 * This also sets the length of a drag: at two pixels a frame, the last of 40 moves lands 78 pixels
 * right of the start.
 */
const FRAMES = 40

/** Orbiting, and dragging by the gizmo, among 100 objects and 20 cameras. */
export async function compareStageFrames(): Promise<Comparison[]> {
  await using browser = await openBrowser()
  await using stage = await openStage(browser, 100, 20)
  const { page } = stage
  // These are the pixels of the drawing buffer, not of the layout. They go to the plain page as
  // its query, so that both canvases fill as many pixels.
  const size = await page.$eval('canvas', ({ width, height }) => `${width}x${height}`)
  const orbiting = await slowFrames(page, 0.1)
  // the gizmo of what has the focus stands in the middle of the free area
  await page.click('[role=treeitem].is-object')
  await page.keyboard.press('f')
  // Half way across, the press lands on the gizmo and drags the object; at 0.1 it lands beside it
  // and turns the view. The focus has to come first.
  const dragging = await slowFrames(page, 0.5)
  // Closed here, the stage no longer draws while the plain page is timed.
  await page.close()

  await using site = await openTestPage('stage-bench')
  const plain = await browser.newPage()
  // The test site has a browser of its own. Its cookies are carried over so that the plain page
  // opens in the same browser as the stage did.
  await browser.setCookie(...(await site.browser.cookies()))
  await plain.goto(`${site.origin}/?${size}`)
  // One bare time serves both rows, since the plain page is timed for one kind of drag.
  const against = { unit: 'ms', bare: await slowFrames(plain, 0.1), goal: 'at most 1.5' }
  return [
    { name: 'Stage of 100 objects, orbiting', ours: orbiting, ...against },
    { name: 'Stage of 100 objects, dragging', ours: dragging, ...against },
  ]
}

/** From the end of a typed move to its journal file. */
export async function compareStageCommits(): Promise<Comparison[]> {
  await using browser = await openBrowser()
  async function timeMove(objects: number, journalFiles = 0) {
    await using stage = await openStage(browser, objects)
    const { page, store } = stage
    // The journal is filled after the stage has been opened, so the page didn't load with these
    // files there.
    for (let index = 0; index < journalFiles; index++)
      await store(`assets/stage/journal/${index}.json`, 'application/json', '{}')
    await page.click('[role=treeitem].is-object')
    const times = await page.evaluate(async () => {
      const [send, field] = [fetch, document.querySelector<HTMLInputElement>('.vector-field input')!]
      // Until a round waits, a journal reply calls this empty function and is passed over.
      let logged = () => {}
      window.fetch = async (address, init) => {
        // A Response turns whatever kind of body there is into text. Waiting for the reply as well
        // means that `logged` runs once the server has answered, not when the request leaves.
        const [reply, body] = await Promise.all([send(address, init), new Response(init?.body).text()])
        if (body.includes('/journal/')) logged()
        return reply
      }
      const times: number[] = []
      while (times.length < 7) {
        // The rounds type 0 to 6, so each number differs from the one before it and leaves
        // something to commit.
        field.value = String(times.length)
        field.dispatchEvent(new Event('input'))
        // What the typing itself sets off can finish here, outside the measured time.
        await new Promise(done => requestIdleCallback(done))
        const start = performance.now()
        field.dispatchEvent(new Event('blur'))
        // Setting `logged` after the blur is early enough: the event is handled synchronously, and
        // the wrapped fetch has to await its reply before it can call it.
        await new Promise<void>(done => (logged = done))
        times.push(performance.now() - start)
      }
      return times
    })
    await page.close()
    return median(times)
  }
  // Each call has a server and a page of its own, one after the other. The stage of 20 objects
  // without journal files is the base of both rows.
  const [bare, large, late] = [await timeMove(20), await timeMove(200), await timeMove(20, 2000)]
  return [
    { name: 'A move among 200 objects against 20', unit: 'ms', ours: large, bare, goal: 'at most 12' },
    {
      name: 'A move after 2,000 journal files against none',
      unit: 'ms',
      ours: late,
      bare,
      goal: 'at most 2',
    },
  ]
}

export function compareStageModelMemory() {
  return inProject(async ({ database, files }) => {
    const projectId = 'default'
    // The list holds one buffer of 1 MiB 200 times, so the source stays small while 200 MiB flow
    // through the stream.
    const stream = Readable.from(Array<Buffer>(200).fill(Buffer.alloc(2 ** 20)))
    await files.writeStream({ path: 'large.glb', mime: 'model/gltf-binary', stream })
    await files.upsert('assets/stage/model.json', 'application/json', Buffer.from('{}'))
    // Taken after the file is written, so what the writing left in memory belongs to the base.
    const before = process.memoryUsage.rss()
    let most = before
    // A sample every 5 ms finds the peak, though one that comes and goes between two samples, or
    // while the event loop is blocked, isn't seen.
    const watching = setInterval(() => (most = Math.max(most, process.memoryUsage.rss())), 5)
    const { id } = await registerExternalAsset(files, projectId, {
      nodeId: 'stage',
      path: 'large.glb',
      kind: 'model',
      name: 'large',
    })
    const shares = createDirectorShareStore(database, files)
    await shares.resolveAsset((await shares.create(projectId, 'stage')).token, id, 'local')
    clearInterval(watching)
    // The 50 is an allowance, not a measurement: a peak 20 MB above the base gives a ratio of
    // 0.40.
    return {
      name: 'Memory for registering and sharing a model of 200 MiB',
      unit: 'MB',
      ours: (most - before) / 1e6,
      bare: 50,
      goal: 'below 1',
    }
  })
}

/**
 * Stores the model and a canvas with one stage node, then opens that node's dialog. The node's id
 * has to match the folder in `assets/stage/`. At the end it waits for one idle period more than
 * there are cameras.
 */
async function openStage(browser: Browser, objects: number, cameras = 0) {
  // Lays things out in rows of ten: index 37 stands at x 2.5 and z -1.5. More objects add rows in
  // depth, so 200 of them reach z 14.5.
  const place = (index: number, y: number): [number, number, number] => [
    (index % 10) - 4.5,
    y,
    Math.floor(index / 10) - 4.5,
  ]
  const model = emptyDirectorDocument()
  // The cameras share the default view and differ in position alone.
  const { camera, controls } = viewOf(model.scene.sceneConfig)
  model.scene.objectList = Array.from({ length: objects }, (_, index) =>
    libraryBox('Box', place(index, 0.25), [0.5, 0.5, 0.5]),
  )
  model.anchors = Array.from({ length: cameras }, (_, index) => ({
    id: `${index}`,
    camera: { ...camera, position: vector(...place(index, 2)) },
    controls,
  }))
  const nodes = [{ id: 'stage', type: 'remote-director3dNode', position: { x: 300, y: 200 }, data: {} }]

  const served = await serveCanvas(browser, 0, [])
  await served.store('assets/stage/model.json', 'application/json', JSON.stringify(model))
  await served.store(
    'bench.json',
    'application/json',
    JSON.stringify({ quorvexCanvas: true, nodes, edges: [], viewport: { x: 0, y: 0, zoom: 1 } }),
  )
  const page = await browser.newPage()
  // This has to be registered before the page is opened, for it runs ahead of the page's own
  // scripts, which then find the tour marked as seen.
  await page.evaluateOnNewDocument(() => (localStorage['quorvex.director3dTour'] = 'true'))
  await page.goto(served.address)
  await page.locator('.director-node img').click()
  await page.waitForSelector('.directorDialog[aria-busy=false]')
  // the cameras' pictures are drawn while the page is idle
  for (let left = cameras; left >= 0; left--)
    await page.evaluate(() => new Promise(done => requestIdleCallback(done)))
  // The spread also copies the symbol by which `await using` disposes of the server, provided it
  // is the object's own property. Callers rely on that.
  return { ...served, page }
}

/** The 95th percentile of the frames of a drag that begins so far across the canvas. Each is drawn to its end. */
async function slowFrames(page: Page, across: number) {
  const { x, y, width, height } = (await (await page.waitForSelector('canvas'))!.boundingBox())!
  const [left, middle] = [x + width * across, y + height / 2 - 16]
  await page.mouse.move(left, middle)
  // The press is a real one. The moves are made inside the page, so no trip between Node and the
  // browser counts in a frame.
  await page.mouse.down()
  const times = await page.$eval(
    'canvas',
    async (canvas, left, clientY, count) => {
      // Asking again for the same kind of context returns the one the page already draws with.
      const context = canvas.getContext('webgl2')!
      const times: number[] = []
      while (times.length < count) {
        const start = performance.now()
        const clientX = left + times.length * 2
        canvas.dispatchEvent(
          new PointerEvent('pointermove', { bubbles: true, clientX, clientY, pointerId: 1, button: -1 }),
        )
        // Callbacks run in the order they were asked for, so a frame requested while the move was
        // handled is drawn before this one resolves. Reading a pixel then makes the processor wait
        // for the graphics card.
        await new Promise(requestAnimationFrame)
        context.readPixels(0, 0, 1, 1, context.RGBA, context.UNSIGNED_BYTE, new Uint8Array(4))
        times.push(performance.now() - start)
      }
      return times
    },
    left,
    middle,
    FRAMES,
  )
  await page.mouse.up()
  // Of 40 sorted times this is index 38, the second slowest, so a single outlier doesn't decide
  // the result.
  return times.sort((a, b) => a - b)[Math.floor(FRAMES * 0.95)]!
}
