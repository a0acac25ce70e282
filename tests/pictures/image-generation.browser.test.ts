import type { ElementHandle, Page } from 'puppeteer-core'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { openTestDesk, type TestApp, type TestDesk } from '#tests/support/app'
import { control, pressControl } from '#tests/support/control'
import { pressKeys } from '#tests/support/press-keys'

let desk: TestDesk
let app: TestApp
let page: Page

async function start() {
  app = await desk.start({ settings: { page: '/?canvas&lang=en' } })
  page = app.page
  await page.setViewport({ width: 1440, height: 900 })
}
const canvasReady = () => page.waitForSelector('[data-canvas-ready]')
async function reload() {
  await Promise.all([page.waitForNavigation(), page.evaluate(() => void window.quorDesktop!.reload())])
  await canvasReady()
}

beforeEach(async () => {
  desk = await openTestDesk()
  await start()
  await canvasReady()
  await app.signIn()
  await reload()
})
afterEach(() => desk[Symbol.asyncDispose]())

async function disconnect() {
  await desk.cloud.stop()
  desk.cloud.stop = async () => {}
}

const button = (name: string) => control(page, name)
const SEND = '.composer-card .send:enabled:not([aria-disabled])'
const addGeneration = () => control(page, 'Image', 'menuitem').click()
const caret = () => page.waitForSelector('.promptInput [contenteditable=true]:focus')
/** Once the price shows: before that, a press only asks for it. */
async function press() {
  await page.waitForSelector('.price:not([data-billing-source=unavailable])')
  await page.locator(SEND).click()
}
/** The button that orders is also the one that cancels. */
const pressAsItBegins = (to: 'send' | 'stop') =>
  page.waitForFunction(
    stops => {
      const button = document.querySelector<HTMLElement>('.composer-card .send')!
      if (button.matches('.working') !== stops) return false
      button.click()
      return true
    },
    {},
    to === 'stop',
  )
const price = () => page.$eval('.price > :last-child', shown => shown.textContent)
const prompt = () =>
  page.$eval('.promptInput [contenteditable=true]', shown => (shown as HTMLElement).innerText.trim())
const pollPrice = () => expect.poll(price)
const get = (address: string) => page.evaluate(path => fetch(path).then(reply => reply.json()), address)
const credits = async () => (await get('/api/imagine/session?fresh=1')).session.user.points as number

async function addNode(x = 150, y = 150) {
  await page.mouse.click(x, y, { count: 2 })
  await addGeneration()
  await caret()
}

/** Names of the nodes that show a picture. */
const pictures = () =>
  page.$$eval('.vue-flow__node', nodes =>
    nodes.flatMap(node => {
      const shown = node.querySelector<HTMLImageElement>('.content-card img')?.naturalWidth
      return shown ? [node.querySelector('.node-title')!.textContent!.trim()] : []
    }),
  )
const pollPictures = () => expect.poll(pictures)

/** A picture for the canvas, which never arrives. */
const beginEndlessUpload = () =>
  page.evaluate(() => {
    XMLHttpRequest.prototype.send = () => {}
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File(['much'], 'big.png', { type: 'image/png' }))
    document.body.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }))
  })

test('a picture is described, priced, made, and kept, also while another file uploads and a key is held', async () => {
  await beginEndlessUpload()
  await page.locator('::-p-text(big.png)').wait()
  await addNode()
  await caret()
  await page.keyboard.type('A fox in the snow')
  await pollPrice().toBe('2')
  await (await page.waitForSelector(SEND))!.focus()
  let isHeld = true
  const ended = pressAsItBegins('stop')
    .then(() => pressAsItBegins('send'))
    .finally(() => (isHeld = false))
  while (isHeld) await page.keyboard.down('Enter')
  await page.keyboard.up('Enter')
  await ended
  await pollPictures().toEqual(['Image node 1'])

  expect(await credits()).toBe(1998)
  const { items } = await get('/api/imagine/history?project=default')
  expect(items[0]).toMatchObject({ prompt: 'A fox in the snow', status: 'succeeded' })
  const path = items[0].images[0].path as string
  expect(path).toMatch(/^assets\//)
  expect(await page.evaluate(url => fetch(url).then(reply => reply.status), items[0].images[0].url)).toBe(200)
})

test('a picture is the reference of the next, by wire and by name, and tags follow their order', async () => {
  for (const x of [120, 560]) {
    await page.mouse.click(1000, 400) // the first node's tools would be in the way
    await addNode(x, 130)
    await page.keyboard.type(x === 120 ? 'A fox' : 'A hill')
    await press()
    await pollPictures().toHaveLength(x === 120 ? 1 : 2)
  }
  const output = await page.$('.vue-flow__node:first-child .source')
  await drag(output!, 1000, 200)
  await addGeneration()
  await caret()
  await expect.poll(prompt).toBe('Image 1')
  await page.keyboard.type('on @2') // the caret stands after the tag and a space
  await page.waitForSelector('.textNodeMentions ::-p-text(Image node 2)')
  await page.keyboard.press('Enter')
  await expect.poll(prompt).toMatch(/^Image 1\son\sImage 2$/)
  const wires = async () => (await page.$$('.vue-flow__edge')).length
  expect(await wires()).toBe(2)
  await pressKeys(page, 'Control', 'KeyZ')
  await expect.poll(wires).toBe(1)
  await drag((await page.$('.vue-flow__node.selected .node-title'))!, 1100, 300) // moves the node
  await page.click('.promptInput [contenteditable=true]')
  await pressKeys(page, 'Control', 'Shift', 'KeyZ')
  await expect.poll(wires).toBe(2)

  await page.focus('.referenceItem')
  await pressKeys(page, 'Alt', 'ArrowRight')
  await expect.poll(prompt).toMatch(/^Image 2\son\sImage 1$/)
  await press()
  await pollPictures().toHaveLength(3)
  const { items } = await get('/api/imagine/history?project=default')
  expect(items[0]).toMatchObject({ prompt: expect.stringMatching(/^{{ref 2}} on\s+{{ref 1}}/) })

  const file = `${desk.data}/view.png`
  await page.screenshot({ path: file })
  async function upload() {
    await button('Upload').click()
    const fromDevice = control(page, 'From this device', 'menuitem')
    const [chooser] = await Promise.all([page.waitForFileChooser(), fromDevice.click()])
    await chooser.accept([file])
  }
  await upload()
  await page.keyboard.type('at night') // while it is still being read
  await expect.poll(prompt).toMatch(/Image 3\sat night$/)
  await upload()
  await page.waitForSelector('.referenceItem:nth-child(4) img[src^="/api/"]') // before it is stored, it can't go

  const states = [
    { words: /at night\s+Image 4$/, count: 4 },
    { words: /Image 3\sat night$/, count: 3 },
    { words: /Image 3$/, count: 3 },
    { words: /^Image 2\son\sImage 1$/, count: 2 },
  ]
  for (const [keys, way] of [
    [['KeyZ'], states],
    [['Shift', 'KeyZ'], states.toReversed()],
  ] as const)
    for (const { words, count } of way.slice(1)) {
      await pressKeys(page, 'Control', ...keys)
      await expect.poll(wires).toBe(count)
      await expect.poll(prompt).toMatch(words)
    }

  // who names only later what was wired before takes back no more than its name
  await pressKeys(page, 'Control', 'End')
  for (const key of ['Backspace', 'Backspace'] as const) await page.keyboard.press(key)
  await page.keyboard.type('in spring')
  await expect.poll(prompt).toMatch(/at night\s+in spring$/)
  await pressKeys(page, 'Control', 'Home')
  await page.keyboard.type('@')
  await page.waitForSelector('.textNodeMentions')
  for (const key of ['ArrowDown', 'ArrowDown', 'ArrowDown', 'Enter'] as const) await page.keyboard.press(key)
  await expect.poll(prompt).toMatch(/^Image 4/)
  await pressKeys(page, 'Control', 'KeyZ')
  await expect.poll(prompt).toMatch(/^Image 2/)
  await pressKeys(page, 'Control', 'KeyZ')
  await expect.poll(prompt).not.toMatch('spring')
  expect(await wires()).toBe(4)

  // a picture that is still coming in stays, and the words before it can be undone
  await page.keyboard.type('in autumn')
  await page.evaluate(() => void (XMLHttpRequest.prototype.send = () => {}))
  await upload()
  await expect.poll(prompt).toMatch(/autumn\s+Image 5$/)
  for (const left of [/autumn$/, /Image 4$/]) {
    await pressKeys(page, 'Control', 'KeyZ')
    await expect.poll(prompt).toMatch(left)
  }
  expect(await wires()).toBe(5)
})

async function drag(from: ElementHandle, x: number, y: number) {
  await from.hover()
  await page.mouse.down()
  await page.mouse.move(x, y, { steps: 8 })
  await page.mouse.up()
}

test('four results come at once, and each can take the place of the first', async () => {
  await addNode()
  await page.keyboard.type('A fox')
  await page.click('.settings-button')
  await page.locator('.settings-panel ::-p-text(4 images)').click()
  await page.keyboard.press('Escape')
  await pollPrice().toBe('8')
  await press()
  await expect.poll(() => page.$$('.vue-flow__node')).toHaveLength(4)
  await page.focus('.vue-flow__node')
  await pressKeys(page, 'Control', 'Digit0')
  await pollPictures().toEqual(['', ' · 2', ' · 3', ' · 4'].map(end => `Image node 1${end}`))

  const shown = () => page.$eval('.content-card img', image => (image as HTMLImageElement).src)
  const first = await shown()
  await button('Earlier results').click()
  await page.locator('.output-history li:nth-child(3) > button').click()
  await button('Use this one').click()
  await expect.poll(shown).not.toBe(first)
})

test('whoever reloads, or loses the app in the middle, gets the picture and pays once', async () => {
  const shown = () =>
    page.$eval('.content-card img', image =>
      new URL((image as HTMLImageElement).src).searchParams.get('path'),
    )
  await addNode()
  await page.keyboard.type('!slow 4\n')
  await page.keyboard.type('A fox')
  await press()
  await page.waitForSelector('::-p-text(Generating)')
  await reload()
  await pollPictures().toHaveLength(1)
  expect(await credits()).toBe(1998)

  const first = await shown()
  await page.locator('.picture').click()
  await press()
  await page.waitForSelector('::-p-text(Generating)')
  app.kill('main')
  await app.exited
  await start()
  await canvasReady()
  await expect.poll(() => shown().catch(() => first)).not.toBe(first)
  expect(await credits()).toBe(1996)
})

test('undo stops no picture that is being made, and its node asks before it goes', async () => {
  await addNode()
  await page.keyboard.type('!slow 60\n')
  await page.keyboard.type('A fox')
  await pollPrice().toBe('2')
  await press()
  await page.waitForSelector('::-p-text(Generating)')
  await button('Undo').click()
  await page.waitForSelector('::-p-text(A node is still working)')
  await button('Remove node').click()
  const answer = (name: string) => control(page, name, 'button', '.fx-confirm').click()
  await answer('Cancel')
  await page.waitForSelector('.fx-confirm', { hidden: true })
  await page.waitForSelector('::-p-text(Generating)')
  await button('Remove node').click()
  await answer('Delete')
  await expect.poll(() => page.$$('.vue-flow__node')).toEqual([])
})

test('what goes wrong is told in plain words, with what it cost', async () => {
  await addNode()
  const told = () =>
    page.$eval('.generation-progress', shown => (shown as HTMLElement).innerText.replace(/\n+/g, ' '))
  const ends = {
    '!price': 'The price has just changed. Look at the new one, then press again. No credits were charged.',
    '!poor': 'Not enough credits. Add credits before generating. Top up No credits were charged.',
    '!moderated': "The content didn't pass the safety review No credits were charged",
    '!fail': 'Generation failed. Please try again later. No credits were charged',
    '!wait 20': 'Cancelled · Your credits were returned',
    '!slow 20': 'Cancelled · 3 credits charged',
    '': "The generation service can't be reached, so nothing was sent.",
  }
  for (const [fault, words] of Object.entries(ends)) {
    await page.locator('.promptInput [contenteditable=true]').click()
    await pressKeys(page, 'Control', 'KeyA')
    await page.keyboard.type(`${fault}\nA fox`)
    await pollPrice().toMatch(/\d/)
    if (!fault) await disconnect()
    await press()
    if (/wait|slow/.test(fault)) {
      await page.waitForSelector(`::-p-text(${fault.startsWith('!wait') ? 'Queued' : 'Generating'})`)
      await pressControl(page, 'Cancel')
    }
    await expect.poll(told).toContain(words)
  }
})
