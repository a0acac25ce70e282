/*
 * Puts pictures, texts and films on a canvas by drop, clipboard, file chooser and page events, and
 * checks what the nodes show while the files upload and afterwards. The media are made once in a
 * temporary folder, with sizes whose proportions tell them apart on the page. One page and one
 * protocol session serve the whole run, so nodes and the emulated network speed carry over from
 * test to test: some tests clear the canvas first, and one that slows the network has to lift the
 * limit again.
 */
import { mkdtempSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { CDPSession, HTTPRequest, KeyInput, Page } from 'puppeteer-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { makeMedia } from '#media-core/testing/media'
import { openTestDesk, type TestDesk } from '#tests/support/app'
import { control } from '#tests/support/control'
import { pressKeys } from '#tests/support/press-keys'

const folder = mkdtempSync(join(tmpdir(), 'quor-pictures-'))
const at = (name: string) => join(folder, name)

let desk: TestDesk
let page: Page
let browser: CDPSession
beforeAll(async () => {
  // The proportions are what the tests read back: 800x400 shows as 2.0, 600x200 as 3.0 and 300x200
  // as 1.5. A changed size here changes the expected strings further down.
  for (const [name, size] of Object.entries({
    'wide.jpg': '800x400',
    'camera.jpg': '400x200',
    'big.png': '600x300',
    'slow.png': '600x300',
    'plan.png': '600x200',
    'shore.png': '300x200',
  }))
    makeMedia(at(name), `testsrc2=s=${size}`, ['-frames:v', '1'])
  writeFileSync(at('turned.jpg'), heldSideways(readFileSync(at('camera.jpg'))))
  // The padded length, 210763776 bytes, is looked for again as a content length once this file has
  // been uploaded.
  truncateSync(at('big.png'), 201 * 1024 * 1024) // what follows a picture's end doesn't matter
  // The padding makes uploads last: 4 MiB take about seven minutes at 10,000 bytes a second and
  // more than an hour at 1000, so a test can look at the page meanwhile.
  for (const name of ['slow.png', 'plan.png']) truncateSync(at(name), 4 * 1024 * 1024)
  writeFileSync(at('words.png'), 'Only words')
  writeFileSync(at('notes.txt'), 'Some notes')
  writeFileSync(at('empty.png'), '')
  for (const name of ['scan.tiff', 'page.tif']) writeFileSync(at(name), 'II*')

  desk = await openTestDesk()
  page = (await desk.start({ settings: { page: '/?canvas&lang=en' }, watchesRequests: true })).page
  await page.setViewport({ width: 1400, height: 1200 })
  browser = await page.createCDPSession()
  await page.locator('[data-canvas-ready]').wait()
})
/**
 * nodes is a const that is set further down; it is read when a test calls this, which is late
 * enough.
 */
const pollNodes = () => expect.poll(nodes)

afterAll(async () => {
  await desk[Symbol.asyncDispose]()
  rmSync(folder, { recursive: true })
})

/** Notes of a camera that was held on its side, for a JPEG. */
const HELD_SIDEWAYS = 'ffe10022 457869660000 4d4d002a00000008 0001 01120003000000010006 0000 00000000'

/**
 * The first two bytes of a JPEG mark its start, so the notes go right behind them and the rest
 * follows unchanged. The spaces have to go because Buffer stops reading hex at the first character
 * that isn't a digit of it. With these notes the 400x200 picture is shown as 200x400, a proportion
 * of 0.5.
 */
function heldSideways(jpeg: Buffer) {
  const notes = Buffer.from(HELD_SIDEWAYS.replaceAll(' ', ''), 'hex')
  return Buffer.concat([jpeg.subarray(0, 2), notes, jpeg.subarray(2)])
}

/** As the system's file manager drops them. */
async function drop(x: number, y: number, names: string[]) {
  // The browser gets paths and opens the files itself, which a script in the page couldn't make it
  // do. The events have to come in this order, since a page takes a drop after it has accepted the
  // drag.
  const data = { items: [], files: names.map(at), dragOperationsMask: 1 }
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await browser.send('Input.dispatchDragEvent', { type, x, y, data })
}

/** Each node's name, with its picture's proportion, where that comes from, or else its text. */
const nodes = () =>
  page.$$eval('.vue-flow__node', all =>
    Object.fromEntries(
      all.map(node => {
        const name = node.querySelector('.node-title')!.textContent!.trim()
        const picture = node.querySelector('img')
        // A picture that hasn't loaded, or can't be decoded, has a natural width of 0; such a node
        // is described by its text instead, which is how the tests read error messages and empty
        // nodes.
        if (!picture?.naturalWidth)
          return [
            name,
            (node.querySelector<HTMLElement>('.nodeMarkdownPreview') ?? node.querySelector('.content-card')!)
              .innerText,
          ]
        // Measured as laid out, so a photograph's turning counts. A 300x200 picture gives “1.5
        // stored”, or “1.5 uploading” as long as its source is still a blob in the page.
        const { width, height } = picture.getBoundingClientRect()
        return [
          name,
          `${(width / height).toFixed(1)} ${picture.src.startsWith('blob:') ? 'uploading' : 'stored'}`,
        ]
      }),
    ),
  )
const press = (name: string) => control(page, name).click()
/**
 * The click has to land on empty canvas, near the bottom of the 1200 pixels, so that the keys go
 * to the canvas and not to a node or a field. Waiting for the empty object keeps a late removal
 * from reaching into the next test.
 */
async function clear() {
  await page.mouse.click(700, 1100)
  await keys('Control', 'KeyA')
  await keys('Delete')
  await pollNodes().toEqual({})
}
const keys = (...together: KeyInput[]) => pressKeys(page, ...together)

test('dropped files become nodes, turned photographs upright, and one undo takes them all back', async () => {
  await clear()
  const refused = ['empty.png: the file is empty', 'scan.tiff: the canvas can'].map(words =>
    page.locator(`::-p-text(${words})`).wait(),
  ) // they pass
  await drop(100, 150, ['wide.jpg', 'empty.png', 'scan.tiff', 'turned.jpg', 'notes.txt'])
  // Five files are dropped and three become nodes: the two that are refused don't hold back the
  // others.
  const dropped = { 'wide.jpg': '2.0 stored', 'turned.jpg': '0.5 stored', 'notes.txt': 'Some notes' }
  await pollNodes().toEqual(dropped)
  await Promise.all(refused)

  await keys('Control', 'KeyZ')
  await pollNodes().toEqual({})
  await keys('Control', 'Shift', 'KeyZ')
  await pollNodes().toEqual(dropped)
})

test('a file that only has the name of a picture says so, and a real one takes its place', async () => {
  await drop(900, 600, ['words.png'])
  await pollNodes().toHaveProperty(['words.png'], expect.stringContaining("This image can't be shown"))
  await page.mouse.click(1000, 650)
  const replace = async (name: string) => {
    // The wait for the chooser has to begin before the click, or the chooser could open unnoticed
    // and the test would hang.
    const [chooser] = await Promise.all([page.waitForFileChooser(), press('Replace image')])
    await chooser.accept([at(name)])
  }
  // The node keeps the name words.png whatever picture it takes, so the checks below still look it
  // up by that name.
  await replace('turned.jpg')
  await pollNodes().toHaveProperty(['words.png'], '0.5 stored')
  // The wait starts before the file is offered, since the message may be gone by the time the
  // replacement returns.
  const refused = page.locator('::-p-text(page.tif: the canvas can)').wait()
  await replace('page.tif')
  await refused
  await pollNodes().toHaveProperty(['words.png'], '0.5 stored')

  await press('Full screen')
  await page.locator('.el-image-viewer__img').wait()
  await page.keyboard.press('Delete') // is for the viewer, not for the node behind it
  await page.keyboard.press('Escape')
  await page.waitForSelector('.el-image-viewer__img', { hidden: true })
  expect(await nodes()).toHaveProperty(['words.png'])
})

/**
 * Throughput is in bytes a second, and -1 means no limit. The setting holds until the next call,
 * for later tests too.
 */
const uploadAt = (uploadThroughput: number, offline = false) =>
  browser.send('Network.emulateNetworkConditions', {
    offline,
    latency: 0,
    downloadThroughput: -1,
    uploadThroughput,
  })

test('an upload that broke off says so, and goes on when it is told to', async () => {
  await uploadAt(-1, true)
  await drop(120, 600, ['shore.png'])
  await page.locator('::-p-text(The upload was interrupted)').wait()
  await uploadAt(-1)
  await press('Try again')
  await pollNodes().toHaveProperty(['shore.png'], '1.5 stored')
})

test('the clipboard brings pictures and texts', async () => {
  await page.mouse.click(720, 1100)
  // Arguments travel to the page as JSON, so the bytes go as a plain array and become a Uint8Array
  // again over there.
  await page.evaluate(
    async bytes => window.quorDesktop!.writeClipboardImage(new Uint8Array(bytes)),
    [...readFileSync(at('camera.jpg'))],
  )
  await keys('Control', 'KeyV')
  await pollNodes().toHaveProperty(['image.png'], '2.0 stored')
  await page.evaluate(() => window.quorDesktop!.writeClipboardText('     A thought'))
  await keys('Control', 'KeyV')
  await pollNodes().toHaveProperty(['Pasted text.txt'], 'A thought')
  expect(await page.$('.text-body pre')).toBeNull() // what is indented isn't code
})

test('files of the project come as copies, and picked references are wired to their node', async () => {
  // The page listens for events on its window; void keeps the result of the dispatch from being
  // sent back.
  const request = (name: string, detail: object) =>
    page.evaluate((type, given) => void dispatchEvent(new CustomEvent(type, { detail: given })), name, detail)
  await page.evaluate(
    async bytes => {
      const body = new Blob([new Uint8Array(bytes)], { type: 'image/jpeg' })
      await fetch('/api/imagine/workspace/files?path=library/tower.jpg&exclusive=1', { method: 'PUT', body })
    },
    [...readFileSync(at('turned.jpg'))],
  )
  await request('quor-canvas-add-asset', { path: 'library/tower.jpg' })
  await pollNodes().toHaveProperty(['tower.jpg'], '0.5 stored')
  // The picture's address holds the path of its file. That it lies in the node's own folder under
  // assets, and not in library, shows that the node has a copy.
  const [address, nodeId] = await page.$$eval('.vue-flow__node', all => {
    const node = all.find(each => each.textContent!.includes('tower.jpg'))!
    return [new URL(node.querySelector('img')!.src).searchParams.get('path'), node.getAttribute('data-id')]
  })
  expect(address).toMatch(`assets/${nodeId}/`)

  // Nodes and wires of earlier tests may still be there, so the wires are compared with a count
  // taken now. Two files are picked and one is refused, hence one more wire.
  const before = (await page.$$('.vue-flow__edge')).length
  const [chooser] = await Promise.all([
    page.waitForFileChooser(),
    request('quor-canvas-add-reference', { nodeId }),
  ])
  await chooser.accept([at('notes.txt'), at('plan.png')])
  await page.locator("::-p-text(notes.txt: this node can't use it as a reference)").wait()
  await pollNodes().toHaveProperty(['plan.png'], '3.0 stored')
  await expect.poll(async () => (await page.$$('.vue-flow__edge')).length).toBe(before + 1)
})

test('a picture shows while it uploads and holds back a reload; one that breaks off leaves a node that takes it again', async () => {
  await clear()
  await uploadAt(10_000) // it would take minutes, and the canvas is saved beside it
  await drop(500, 500, ['slow.png'])
  await pollNodes().toHaveProperty(['slow.png'], '2.0 uploading')
  // Reads the canvas from the server and not from the page: what is to survive the reload must
  // have been stored, although the picture's upload is still going on.
  const saved = () =>
    page.evaluate(async () => {
      const files = '/api/imagine/workspace/files'
      const { entries } = await (await fetch(files)).json()
      const canvas = entries.find(({ path }: { path: string }) => path.endsWith('.json'))
      return (await fetch(`${files}?path=${encodeURIComponent(canvas.path)}`)).text()
    })
  await expect.poll(saved).toContain('slow.png')
  await page.evaluate(() => void window.quorDesktop!.reload())
  await page.locator("::-p-text(“slow.png” can't be saved yet)").wait()
  // The page's own reload goes through where the desktop's was held back. It ends the upload, and
  // the limit is lifted only after it, because the upload could otherwise finish first.
  await Promise.all([page.waitForNavigation(), page.evaluate(() => location.reload())])
  await uploadAt(-1)
  await pollNodes().toHaveProperty(['slow.png'], expect.stringContaining('Upload an image'))

  const [chooser] = await Promise.all([page.waitForFileChooser(), press('Upload an image')])
  await chooser.accept([at('big.png')])
  await pollNodes().toHaveProperty(['slow.png'], '2.0 stored')
  // Asks the server for the lengths alone, to see that the large file arrived whole, padding
  // included, without loading it again.
  const sizes = await page.$$eval('.picture img', pictures =>
    Promise.all(
      pictures.map(async ({ src }) => (await fetch(src, { method: 'HEAD' })).headers.get('content-length')),
    ),
  )
  expect(sizes).toContain(String(201 * 1024 * 1024))
})

test('an upload can be stopped; one that is stored moves the neighbours of a node that it widens, until it is undone', async () => {
  await clear()
  await drop(200, 300, ['camera.jpg', 'notes.txt'])
  await pollNodes().toEqual({ 'camera.jpg': '2.0 stored', 'notes.txt': 'Some notes' })
  // The horizontal shift of each node's own transform, which is in canvas units, so a moved or
  // zoomed view doesn't change it.
  const places = () =>
    page.$$eval('.vue-flow__node', all => all.map(node => new DOMMatrix(getComputedStyle(node).transform).e))
  const before = await places()
  const picture = () => nodes().then(all => all['camera.jpg'])
  async function replace() {
    const [chooser] = await Promise.all([page.waitForFileChooser(), press('Replace image')])
    await chooser.accept([at('plan.png')])
  }

  await page.mouse.click(700, 1100)
  await page.locator('.vue-flow__node .picture').click()
  await uploadAt(1000)
  await replace()
  await expect.poll(picture).toBe('3.0 uploading')
  // a copy would stay without the picture, and a node that is gone couldn't take it
  await keys('Control', 'KeyD')
  await page.locator('::-p-text(The image is still processing.)').wait()
  await keys('Delete')
  await page.locator('::-p-text(Delete it when it is done.)').wait()
  // Stopping the upload brings back the picture that the node had before, not an empty node.
  await press('Cancel')
  await expect.poll(picture).toBe('2.0 stored')
  await uploadAt(-1)
  await replace()
  await expect.poll(picture).toBe('3.0 stored')
  // The first node stays exactly where it was. A precision of -2 allows the neighbour to be up to
  // 50 off, so a shift between 262 and 362 passes.
  await expect.poll(places).toEqual([before[0], expect.closeTo(before[1]! + 312, -2)])

  // One undo takes back the picture and the shift together, and this time the places have to match
  // exactly.
  await keys('Control', 'KeyZ')
  await expect.poll(picture).toBe('2.0 stored')
  expect(await places()).toEqual(before)
})

test('a file that waits for another one shows that it is coming, and can be stopped', async () => {
  await clear()
  await uploadAt(1000)
  await drop(200, 300, ['plan.png', 'shore.png'])
  // Opacity is read because a progress display could be in the page and yet be invisible; both
  // files have to show theirs, the waiting one included.
  const shown = () => page.$$eval('.upload-progress', all => all.map(each => getComputedStyle(each).opacity))
  await expect.poll(shown).toEqual(['1', '1'])
  await page.mouse.click(700, 1100) // the frame around both would be in the way
  await page.locator('.upload-progress.state-pending ::-p-text(Cancel)').click()
  await pollNodes().toHaveProperty(['shore.png'], expect.stringContaining('Upload an image'))
  // With the limit gone the first upload can finish, which shows that stopping the waiting one
  // left it alone.
  await uploadAt(-1)
  await pollNodes().toHaveProperty(['plan.png'], '3.0 stored')
})

test('films that go before their posters have come leave later ones theirs', async () => {
  await clear()
  for (const name of ['a.mp4', 'b.mp4', 'c.mp4']) makeMedia(at(name), 'testsrc2=s=64x36:d=1')
  // While requests are intercepted, one that isn't continued stays open. The posters' requests are
  // collected here unanswered, and any other is passed on at once so that the page keeps working.
  const held: HTTPRequest[] = []
  const hold = (request: HTTPRequest) =>
    /mp4.*preview=1/.test(request.url()) ? held.push(request) : request.continue()
  await page.setRequestInterception(true)
  page.on('request', hold)
  await drop(200, 300, ['a.mp4', 'b.mp4'])
  await expect.poll(() => held.length).toBe(2)
  // The films are removed while both of their posters are still awaited. If those waits kept their
  // places, the poster of c.mp4 might never be asked for.
  await clear()
  page.off('request', hold)
  await page.setRequestInterception(false)
  await drop(200, 300, ['c.mp4'])
  await page.waitForSelector('.video-player img')
})

test('an input for pictures takes the wire of a picture, and none of a text', async () => {
  // Gives the middle of a node's port on one side, in pixels of the window. It is measured anew
  // for every wire, because the view may have moved.
  const port = (name: string, side: 'source' | 'target') =>
    page.$$eval(
      '.vue-flow__node',
      (all, wanted, selector) => {
        const node = all.find(each => each.querySelector('.node-title')!.textContent!.trim() === wanted)!
        const { x, y, width, height } = node.querySelector(selector)!.getBoundingClientRect()
        return [x + width / 2, y + height / 2] as const
      },
      name,
      `.vue-flow__handle.${side}`,
    )
  const wires = () => page.$$eval('.vue-flow__edge', all => all.length)
  async function draw(from: string, to: string) {
    await page.mouse.move(...(await port(from, 'source')))
    await page.mouse.down()
    await page.mouse.move(...(await port(to, 'target')), { steps: 8 })
    await page.mouse.up()
  }
  await clear()
  await drop(300, 200, ['wide.jpg'])
  await drop(300, 700, ['notes.txt'])
  await drop(1000, 700, ['camera.jpg'])
  await pollNodes().toEqual({
    'wide.jpg': '2.0 stored',
    'camera.jpg': '2.0 stored',
    'notes.txt': 'Some notes',
  })
  // A text is no input for a picture's node, so the wire has to vanish when the button is
  // released.
  await draw('notes.txt', 'camera.jpg')
  expect(await wires()).toBe(0)
  // the view may still move to what was dropped last
  await expect.poll(() => draw('wide.jpg', 'camera.jpg').then(wires)).toBe(1)
  // Delete is for what is selected, wherever a wire was begun since
  await page.click('.vue-flow__node:last-child .node-title')
  // The last node is camera.jpg. Its selection has to be in place before the next wire is begun,
  // since the test is about whether that wire disturbs it.
  await page.waitForSelector('.vue-flow__node:last-child.selected')
  // Starts at notes.txt: if beginning a wire moved the selection, Delete would take that node and
  // not camera.jpg.
  await draw('notes.txt', 'camera.jpg')
  await page.keyboard.press('Delete')
  await pollNodes().toEqual({ 'wide.jpg': '2.0 stored', 'notes.txt': 'Some notes' })
})
