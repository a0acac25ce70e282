import { createHash } from 'node:crypto'
import type { HTTPRequest } from 'puppeteer-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { control } from '#tests/support/control'
import {
  drawPicture,
  openPictureDesk,
  pictureNode,
  readPixels,
  type PictureDesk,
} from '#tests/support/picture-desk'
import { pressKeys } from '#tests/support/press-keys'

let desk: PictureDesk
const scene = drawPicture('testsrc2=s=1024x1024')
const GENERATION = 'remote-imageGenerationNode'

/** Stored on its side, with the tag that says "turn it clockwise". */
function sidewaysPhoto() {
  const jpeg = drawPicture('testsrc2=s=400x240,format=yuvj444p', 'mjpeg')
  const tag = Buffer.from('ffe100224578696600004d4d002a00000008000101120003000000010006000000000000', 'hex')
  return { plain: jpeg, tagged: Buffer.concat([jpeg.subarray(0, 2), tag, jpeg.subarray(2)]) }
}

beforeAll(async () => {
  desk = await openPictureDesk({ watchesRequests: true })
  await desk.put('assets/in/scene.png', scene)
  await desk.put('assets/in/photo.jpg', sidewaysPhoto().tagged)
  await desk.put('assets/in/odd.png', drawPicture('color=red:s=1002x1000,format=rgb24,crop=1001:1000'))
  await desk.put('assets/in/wide.png', drawPicture('color=red:s=9000x300'))
  await desk.put('assets/in/broken.png', Buffer.from('no picture'))
  // red grows from left to right, green from top to bottom
  await desk.put(
    'assets/in/around.png',
    drawPicture(
      `color=s=1024x512,format=rgb24,geq=r='255*X/W':g='255*Y/H':b='255*mod(floor(X/64)+floor(Y/64),2)'`,
    ),
  )
})
afterAll(() => desk[Symbol.asyncDispose]())

const count = () => expect.poll(async () => (await desk.nodes()).length)
const newest = async () => (await desk.nodes()).at(-1)
const orders = async () => (await desk.control('orders')).orders
const price = () =>
  desk.page.waitForFunction(() => /\d/.test(document.querySelector('.price')?.textContent ?? ''))
const told = (words: string) => desk.page.waitForSelector(`::-p-text(${words})`)
const gone = (selector: string) => desk.page.waitForSelector(selector, { hidden: true })
const shownPath = async (id: string) =>
  (await desk.nodes()).find(node => node.id === id).outputs.image?.value.url
const succeeded = (id: string) =>
  expect.poll(() => desk.call(id, 'getGenerationStatus')).toMatchObject({ status: 'succeeded' })
async function undo() {
  await desk.page.evaluate(() => (document.activeElement as HTMLElement).blur())
  await desk.page.keyboard.down('Control')
  await desk.page.keyboard.press('KeyZ')
  await desk.page.keyboard.up('Control')
}
async function write(text: string) {
  await desk.page.locator('.promptInput [contenteditable=true]').click()
  await desk.page.keyboard.type(text)
}
async function select(label: string, option: string) {
  await desk.page.locator(`.fx-select[aria-label^="${label}"]`).click()
  await desk.page.locator(`[role=option] ::-p-text(${option})`).click()
}

/** Two decoders of one JPEG differ a little. */
function expectAlike(made: Buffer, wanted: ReturnType<typeof readPixels>) {
  const { width, height, data } = readPixels(made)
  expect([width, height]).toEqual([wanted.width, wanted.height])
  expect(
    data.reduce((sum, value, index) => sum + Math.abs(value - wanted.data[index]!), 0) / data.length,
  ).toBeLessThan(1)
}

test('a photograph is cropped, turned, mirrored and split as it is shown; one undo takes each away', async () => {
  const { plain } = sidewaysPhoto()
  const far = ['odd', 'wide', 'broken'].map((name, index) =>
    pictureNode(name, 20_000, index * 500, `assets/in/${name}.png`),
  )
  await desk.show([pictureNode('photo', 200, 0, 'assets/in/photo.jpg'), ...far])
  await desk.focus('photo')
  await desk.choose('More', 'Crop image')
  await select('Crop ratio', '1:1')
  await desk.drag('.crop-frame', [0.5, 0.5], [0.5, -0.5])
  await desk.drag('.crop-frame', [0.5, 0.5], [0.5, 1.5])
  await undo() // of the frame alone
  await desk.page.locator('.node-toolbar .el-button').click()
  await count().toBe(5)
  expectAlike(await desk.pictureOf(), readPixels(plain, 'transpose=clock,crop=240:240:0:0'))
  expect((await newest()).label).toBe('photo · Crop image')
  await undo()
  await count().toBe(4)

  await desk.focus('photo')
  await desk.choose('More', 'Rotate image')
  await desk.press('Save as new node')
  await count().toBe(5)
  expectAlike(await desk.pictureOf(), readPixels(plain, 'hflip,vflip'))
  await desk.call('photo', 'applyImageGeometry', {
    crop: { x: 10, y: 21, width: 101, height: 200 },
    turns: 3,
    flipX: true,
  })
  expectAlike(
    await desk.pictureOf(),
    readPixels(plain, 'transpose=clock,crop=101:200:10:21,hflip,transpose=cclock'),
  )

  await desk.focus('photo')
  await desk.press('Split into grid')
  await desk.press('Split into nodes')
  await count().toBe(15)
  await gone('.grid-panel')
  await undo()
  await count().toBe(6)
  const { nodeIds } = await desk.call('odd', 'splitImageGrid', { rows: 2, columns: 2 })
  const widths = await Promise.all(
    nodeIds.map(async (id: string) => readPixels(await desk.pictureOf(id)).width),
  )
  expect(widths).toEqual([500, 501, 500, 501])

  const files = await desk.files()
  await expect(desk.call('wide', 'applyImageGeometry')).rejects.toThrow('最长边8192像素')
  await expect(desk.call('broken', 'splitImageGrid', { rows: 2, columns: 2 })).rejects.toThrow(
    '无法读取原图片尺寸',
  )
  const splitting = desk
    .call('odd', 'splitImageGrid', { rows: 10, columns: 10 })
    .catch(error => error.message)
  await expect.poll(async () => (await desk.files()).length).toBeGreaterThan(files.length + 2)
  await desk.call('odd', 'setImage', { path: 'assets/in/scene.png' })
  expect(await splitting).toContain('原图片已变化')
  expect((await desk.files()).map(({ path }) => path)).toEqual(files.map(({ path }) => path))
  await count().toBe(10)
})

test('who writes on the canvas while a picture is made goes on writing', async () => {
  const note = { id: 'note', type: 'remote-textNode', position: { x: 0, y: 400 }, data: {} }
  await desk.show([pictureNode('photo', 0, 0, 'assets/in/photo.jpg'), note])
  const { page } = desk
  await page.locator('[data-id=note]').click({ count: 2 })
  await page.waitForSelector('[data-id=note] [contenteditable=true]:focus')
  await page.keyboard.type('one ')
  await desk.call('photo', 'applyImageGeometry', { turns: 1 })
  await count().toBe(3)
  await page.keyboard.type('two')
  await page.waitForSelector('[data-id=note] ::-p-text(one two)')

  await page.keyboard.press('Escape')
  await desk.call('photo', 'applyImageGeometry', { turns: 1 })
  await page.keyboard.press('Delete') // is for what was chosen
  await page.waitForSelector('[data-id=note]', { hidden: true })

  await desk.focus('photo')
  await page.evaluate(() => (document.activeElement as HTMLElement).blur()) // as a press on one of its tools ends
  await desk.call('photo', 'applyImageGeometry', { turns: 1 })
  await page.waitForSelector('[data-id=photo].selected')

  // who has turned from the picture to the chat is led to what was asked for there
  await page.evaluate(() => {
    const chat =
      '<aside id="agentPanel" data-keys="all"><input style="position: fixed; top: 0; z-index: 99"></aside>'
    document.body.insertAdjacentHTML('beforeend', chat)
  })
  await page.locator('#agentPanel input').click()
  await desk.call('photo', 'applyImageGeometry', { turns: 1 })
  const opened = await page.waitForSelector('.vue-flow__node.selected:not([data-id=photo])')
  const { nodeId } = await desk.call('photo', 'applyImagePreset', { presetId: 'nine-grid' }) // and to the next wish
  await page.waitForSelector(`[data-id="${nodeId}"].selected`)
  expect(await opened!.evaluate(node => node.classList.contains('selected'))).toBe(false)
  await page.evaluate(() => document.querySelector('#agentPanel')!.remove())

  // but who has gone back to the canvas sees all proposals, and no panel over them
  await page.mouse.click(await page.evaluate(() => innerWidth - 10), 300)
  await page.waitForSelector('.vue-flow__node.selected', { hidden: true })
  await desk.call('photo', 'applyImagePreset', { presetId: 'nine-grid' })
  expect(await page.$('.vue-flow__node.selected')).toBeNull()
})

test('a tool whose code doesn’t arrive leaves the picture as it was, and opens at the next try', async () => {
  await desk.show([pictureNode('photo', 200, 0, 'assets/in/photo.jpg')])
  await desk.focus('photo')
  const { page } = desk
  await page.setCacheEnabled(false) // another test may have fetched it
  await page.setRequestInterception(true)
  const refuse = (request: HTTPRequest) =>
    /crop-tool.*js/.test(request.url()) ? request.abort() : request.continue()
  page.on('request', refuse)
  await desk.choose('More', 'Crop image')
  await page.waitForSelector('.el-message--error')
  page.off('request', refuse)
  await page.setRequestInterception(false)
  await page.setCacheEnabled(true)
  await desk.choose('More', 'Crop image')
  await page.waitForSelector('.crop-frame')
})

test('marks are saved on a copy, tools close when the user turns away, and an element becomes a reference', async () => {
  const next = { id: 'next', type: GENERATION, position: { x: 900, y: 600 }, data: {} }
  const edges = [{ id: 'wire', source: 'scene', sourceHandle: 'image', target: 'next', targetHandle: 'in' }]
  await desk.show([pictureNode('scene', 300, 600, 'assets/in/scene.png'), next], { edges })
  const { page } = desk
  await desk.focus('scene')
  await desk.press('Annotate')
  await desk.drag('.marks-editor', [0.1, 0.5], [0.4, 0.5])
  await desk.press('Eraser')
  await desk.drag('.marks-editor', [0.3, 0.4], [0.3, 0.6])
  await desk.press('Rectangle')
  await desk.drag('.marks-editor', [0.6, 0.1], [0.9, 0.3])
  await desk.press('Circle')
  await desk.drag('.marks-editor', [0.6, 0.6], [0.9, 0.9])
  await desk.press('Text')
  await desk.drag('.marks-editor', [0.97, 0.97], [0.97, 0.97])
  await page.waitForSelector('.marks-editor textarea:focus')
  const input = await page.createCDPSession()
  await input.send('Input.imeSetComposition', { text: 'ni', selectionStart: 2, selectionEnd: 2 })
  await input.send('Input.insertText', { text: '你好'.repeat(40) })
  // all of it is on the picture; the field's sizes are rounded
  await page.waitForFunction(
    () => document.activeElement!.scrollWidth <= document.activeElement!.clientWidth + 1,
  )
  await page.keyboard.press('Enter')
  await page.mouse.click(200, 800)
  await page.mouse.wheel({ deltaY: 40 })
  await desk.focus('scene')
  await desk.press('Clear marks')
  await undo()
  expect(await desk.call('scene', 'editImageMarks', { mode: 'mark', action: 'append' })).toMatchObject({
    strokeCount: 5,
    historyLength: 6,
  })
  await desk.press('Save')
  await count().toBe(3)
  const [marked, source] = [readPixels(await desk.pictureOf()), readPixels(scene)]
  for (const [x, y] of [
    [0.15, 0.5],
    [0.75, 0.1],
    [0.6, 0.75],
  ] as const)
    expect(marked.at(x, y)).toEqual([255, 69, 69, 255])
  for (const [x, y] of [
    [0.3, 0.5],
    [0.75, 0.2],
    [0.75, 0.75],
  ] as const)
    expect(marked.at(x, y)).toEqual(source.at(x, y))

  const turningAway = [
    () => page.keyboard.press('Escape'),
    () => page.mouse.click(200, 800),
    () => page.mouse.move(200, 800).then(() => page.mouse.wheel({ deltaY: 40 })),
    () => desk.press('Split into grid'),
  ]
  for (const turn of turningAway) {
    await desk.focus('scene')
    await desk.press('Edit element')
    await page.waitForSelector('.imageIntentPanel textarea:focus')
    await turn()
    await gone('.imageIntentPanel')
  }
  // all but the first press of several on its entry meet the canvas, and aren't meant for it
  await desk.focus('scene')
  await desk.press('More')
  await control(page, 'Remove background', 'menuitem').click({ count: 3 })
  await page.waitForSelector('.imageIntentPanel textarea:focus')
  await page.keyboard.press('Escape')

  await desk.focus('next')
  await desk.press('Mark')
  await desk.drag('.element-pick', [0.5, 0.25], [0.75, 0.75])
  await count().toBe(4)
  const cut = await newest()
  expect(cut.mediaPixels.height / cut.mediaPixels.width).toBeCloseTo(2, 1)
  expect(
    (await desk.call('next', 'getReferences')).references.map(({ source }: { source: string }) => source),
  ).toEqual(['scene', cut.id])
  await expect.poll(async () => (await desk.nodes())[1].prompt.match(/{{ref 2}}/g)).toHaveLength(1)
})

test('new paint lies where it was asked for, at the price that was shown, and is paid once', async () => {
  await desk.show([
    pictureNode('plain', 0, 0, 'assets/in/scene.png'),
    pictureNode('made', 0, 900, 'assets/in/scene.png', GENERATION),
  ])
  const source = readPixels(scene)
  const before = await desk.credits()
  await desk.focus('plain')
  await desk.choose('More', 'Repaint')
  await write('A moon')
  await desk.drag('.marks-editor', [0.2, 0.2], [0.4, 0.2])
  await price()
  await desk.control('reprice')
  await desk.page.locator('.send:not([aria-disabled])').click()
  await told('The price has just changed')
  expect(await orders()).toEqual([])

  await price()
  await desk.control('next', { text: '!slow 4' })
  await desk.page.locator('.send:not([aria-disabled])').click()
  await expect.poll(orders).toHaveLength(1)
  await desk.crash()
  await expect.poll(() => shownPath('plain')).toMatch(/^assets\/plain\//)
  const painted = readPixels(await desk.pictureOf('plain'))
  expect(painted.at(0.3, 0.2)).not.toEqual(source.at(0.3, 0.2))
  expect(painted.at(0.3, 0.8)).toEqual(source.at(0.3, 0.8))
  const sha256 = createHash('sha256').update(scene).digest('hex')
  expect(await orders()).toMatchObject([
    { prompt: 'A moon', size: '1024x1024', references: [{ sha256 }], mask: {} },
  ])
  expect(before - (await desk.credits())).toBe((await orders()).length * 3)

  // a model that takes boxes, on the other kind of node
  await desk.focus('made')
  await desk.choose('More', 'Erase object')
  await select('Image model', 'seedream-5.0-pro')
  await desk.press('Select the area')
  await desk.page.waitForSelector('[aria-label="Draw a box"]')
  await desk.drag('.marks-editor', [0.75, 0.5], [0.25, 0.25])
  await price()
  await desk.page.locator('.send:not([aria-disabled])').click()
  await succeeded('made')
  await gone('.marks-editor')
  expect((await orders())[1]!.boxes.flat().map(part => part.toFixed(2))).toEqual([
    '0.25',
    '0.25',
    '0.75',
    '0.50',
  ])

  await desk.focus('plain')
  await desk.choose('More', 'Extend image')
  await select('Target ratio', '16:9')
  await desk.press('Prepare extended image')
  await count().toBe(3)
  await price()
  await desk.page.locator('.composer-card .send:not([aria-disabled])').click()
  const { id } = await newest()
  await succeeded(id)
  const extended = readPixels(await desk.pictureOf(id))
  expect([extended.width, extended.height, extended.at(0.05, 0.05)[3]]).toEqual([2816, 1584, 255])
  expect(readPixels(await desk.pictureOf(id), 'crop=1024:1024:896:280').data.equals(painted.data)).toBe(true)
})

test('undo takes back what was drawn last, and nothing on the canvas, also from a prompt or text that is still empty', async () => {
  await desk.show([pictureNode('drawn', 300, 0, 'assets/in/scene.png')])
  await desk.focus('drawn')
  await pressKeys(desk.page, 'Control', 'KeyD')
  await count().toBe(2)
  const enter = {
    inpaint: () => desk.page.locator('.promptInput [contenteditable=true]').click(),
    async mark() {
      await desk.press('Text')
      await desk.drag('.marks-editor', [0.1, 0.8], [0.1, 0.8])
      await desk.page.waitForSelector('.marks-editor textarea:focus')
    },
  }
  for (const mode of ['mark', 'inpaint'] as const) {
    await desk.focus('drawn')
    await (mode === 'mark' ? desk.press('Annotate') : desk.choose('More', 'Repaint'))
    await desk.page.waitForSelector('.marks-editor')
    await desk.page.keyboard.press('Backspace') // nothing has been drawn yet
    for (const y of [0.3, 0.5]) await desk.drag('.marks-editor', [0.2, y], [0.4, y])
    await desk.page.keyboard.press('Backspace') // was meant for the stroke, and not for the picture
    await enter[mode]()
    await pressKeys(desk.page, 'Control', 'KeyZ')
    const drawn = await desk.call('drawn', 'editImageMarks', { mode, action: 'append' })
    expect([mode, drawn.strokeCount, (await desk.nodes()).length]).toEqual([mode, 1, 2])
    for (const _ of ['the text', 'the tool']) await desk.page.keyboard.press('Escape')
  }
})

test('an agent that marks a picture leaves the drawing alone that the user has begun there', async () => {
  await desk.show([pictureNode('scene', 300, 0, 'assets/in/scene.png')])
  await desk.focus('scene')
  await desk.press('Annotate')
  await desk.drag('.marks-editor', [0.1, 0.5], [0.4, 0.5])
  const edit = (action: string, strokes: object[] = []) =>
    desk.call('scene', 'editImageMarks', { mode: 'mark', action, strokes })
  for (const turnAway of [() => {}, () => desk.page.keyboard.press('Escape')]) {
    await turnAway()
    await edit('set', [{ tool: 'text', text: 'Agent', points: [{ x: 9, y: 9 }] }])
    await edit('save')
    await desk.focus('scene')
    await desk.press('Annotate')
    await desk.page.waitForSelector('.marks-editor')
    expect(await edit('append')).toMatchObject({ strokeCount: 1, historyLength: 1 })
  }
})

test('what is too large for a model is repainted and extended without losing its size or its own pixels', async () => {
  const photo = drawPicture('testsrc2=s=3900x1400,format=yuvj444p', 'mjpeg')
  await desk.put('assets/in/large.jpg', photo)
  await desk.show([
    pictureNode('large', 0, 0, 'assets/in/large.jpg'),
    pictureNode('made', 0, 900, 'assets/in/scene.png', GENERATION),
  ])
  const source = readPixels(photo)
  const model = { providerId: 'quorvex', modelId: 'gpt-image-2' }
  const corners = [
    { x: 1000, y: 400 },
    { x: 2000, y: 1000 },
  ]
  const strokes = [{ tool: 'rectangle', points: corners }]
  await desk.call('large', 'editImageMarks', { mode: 'inpaint', action: 'set', strokes })
  await desk.call('large', 'setInpaintConfig', { ...model, prompt: 'A moon' })
  await desk.call('large', 'generateInpaint')
  await succeeded('large')
  const painted = readPixels(await desk.pictureOf('large'))
  expect([painted.width, painted.height]).toEqual([3900, 1400])
  const far = (x: number, y: number) =>
    Math.max(...painted.at(x, y).map((value, channel) => Math.abs(value - source.at(x, y)[channel]!)))
  expect(far(0.375, 0.5)).toBeGreaterThan(40) // the middle of the rectangle, not only its outline
  expect(Math.max(far(0.1, 0.5), far(0.6, 0.9), far(0.375, 0.8))).toBeLessThan(6)

  const { nodeId } = await desk.call('large', 'prepareImageOutpaint', { ...model, top: 10, bottom: 10 })
  await desk.focus(nodeId)
  await price()
  await desk.page.locator('.composer-card .send:not([aria-disabled])').click()
  await succeeded(nodeId)
  const extended = readPixels(await desk.pictureOf(nodeId))
  expect([extended.width, extended.height, extended.at(0.5, 0.02)[3]]).toEqual([3904, 1680, 255])
  const [row, before] = [extended.data.subarray(640 * 3904 * 4), painted.data.subarray(500 * 3900 * 4)]
  const apart = row.subarray(0, 3900 * 4).reduce((sum, value, at) => sum + Math.abs(value - before[at]!), 0)
  expect(apart / (3900 * 4)).toBeLessThan(1) // two decoders of one JPEG

  // whoever only looks into a repaint finds the node's settings as they were
  await desk.call('made', 'setConfig', { ...model, ratio: '16:9', count: 4 })
  await desk.call('made', 'editImageMarks', { mode: 'inpaint', action: 'set', strokes: [] })
  expect((await desk.call('made', 'getConfig')).config).toMatchObject({ size: '1024x1024', count: 1 })
  await desk.call('made', 'editImageMarks', { mode: 'inpaint', action: 'cancel' })
  expect((await desk.call('made', 'getConfig')).config).toMatchObject({ ratio: '16:9', count: 4 })
})

test('a cut-out stays one when a part of it is repainted, in either kind of node', async () => {
  await desk.put('assets/in/clear.png', drawPicture('color=red@0:s=1024x1024,format=rgba'))
  await desk.show([
    pictureNode('cut', 0, 0, 'assets/in/clear.png'),
    pictureNode('cutByModel', 900, 0, 'assets/in/clear.png', GENERATION),
  ])
  const model = { providerId: 'quorvex', modelId: 'gpt-image-2' }
  const corners = [
    { x: 300, y: 300 },
    { x: 700, y: 700 },
  ]
  const strokes = [{ tool: 'rectangle', points: corners }]
  for (const id of ['cut', 'cutByModel'])
    await desk.call(id, 'editImageMarks', { mode: 'inpaint', action: 'set', strokes })
  await desk.call('cut', 'setInpaintConfig', { ...model, prompt: 'A moon' })
  await desk.call('cut', 'generateInpaint')
  await desk.call('cutByModel', 'setConfig', model)
  await desk.call('cutByModel', 'setPrompt', { target: 'inpaint', prompt: 'A moon' })
  await desk.call('cutByModel', 'generateImage')
  for (const id of ['cut', 'cutByModel']) {
    await succeeded(id)
    const painted = readPixels(await desk.pictureOf(id))
    expect([painted.at(0.5, 0.5)[3], painted.at(0.05, 0.05)[3]], id).toEqual([255, 0])
  }
})

test('in a small window, a tool shows the picture whole above its panel until the user looks elsewhere', async () => {
  const { page } = desk
  const box = async (selector: string) => (await (await page.waitForSelector(selector))!.boundingBox())!
  await desk.show([pictureNode('plain', 0, 0, 'assets/in/scene.png')])
  await page.setViewport({ width: 900, height: 600 })
  await desk.focus('plain')
  await desk.choose('More', 'Repaint')
  const overlap = async () => {
    const [picture, panel] = [await box('.marks-editor'), await box('.node-panel')]
    return picture.y + picture.height - panel.y
  }
  await expect.poll(overlap).toBeLessThan(0)

  await page.locator('.marks-editor').hover()
  await page.keyboard.down('Control')
  await page.mouse.wheel({ deltaY: -300 })
  await page.keyboard.up('Control')
  await expect.poll(overlap).toBeGreaterThan(0)
  const { height } = await box('.node-panel')
  await write('A moon\n\n\n\n\n\n')
  await expect.poll(async () => (await box('.node-panel')).height).toBeGreaterThan(height)
  expect(await overlap()).toBeGreaterThan(0)

  await desk.press('Asset library')
  const side = await box('.canvas-sidebar')
  await expect.poll(async () => (await box('.node-toolbar')).x).toBeGreaterThan(side.x + side.width)
  await page.setViewport({ width: 1440, height: 900 })
})

test('a light and a camera are set on their stages, and one press makes one node and one job', async () => {
  await desk.show([pictureNode('scene', 0, 0, 'assets/in/scene.png')])
  const { page } = desk
  const ordered = (await orders()).length
  await desk.focus('scene')
  await desk.choose('More', 'Relight')
  const handle = (await page.waitForSelector('.stage-handle'))!
  await handle.hover()
  const { x, y, width, height } = (await handle.boundingBox())!
  await page.mouse.down()
  await page.mouse.move(x + width / 2 + 50, y + height / 2 - 50, { steps: 3 })
  await page.mouse.up()
  await page.keyboard.press('ArrowRight')
  await price()
  await page.locator('.variation-panel footer .el-button').click({ count: 2 })
  await gone('.variation-panel')
  await succeeded((await newest()).id)

  await desk.focus('scene')
  await control(page, 'Camera angle').click({ count: 2 })
  await page.waitForSelector('.stage-handle')
  await page.keyboard.press('Escape')
  await gone('.stage-handle')
  const focused = () => document.activeElement?.closest<HTMLElement>('.vue-flow__node')?.dataset.id
  expect(await page.evaluate(focused)).toBe('scene')
  await desk.press('Camera angle')
  await (await page.waitForSelector('.stage-handle'))!.focus()
  for (const key of ['ArrowLeft', 'ArrowUp', 'PageUp'] as const) await page.keyboard.press(key)
  await page.$eval('.image-stage canvas', canvas =>
    canvas.getContext('webgl2')!.getExtension('WEBGL_lose_context')!.loseContext(),
  )
  await told('Use the sliders')
  await page.focus('[aria-label="Camera orbit"]')
  await page.keyboard.press('ArrowLeft')
  await price()
  await desk.press('Generate image')
  await expect.poll(orders).toHaveLength(ordered + 2)
  await count().toBe(3)
  const [light, camera] = (await orders()).slice(ordered)
  expect(light!.prompt).toContain('[relight key azimuth:45deg elevation:30deg intensity:50% rim:off]')
  expect(camera!.prompt).toMatch(/CAMERA 6 degrees .* LEFT edge.* 5 degrees above.*distance: 4\.3/s)
})

test('a panorama is seen from inside, unmirrored, and its views become nodes', async () => {
  await desk.show([
    pictureNode('here', 0, 0, 'assets/in/scene.png'),
    pictureNode('around', 20_000, 0, 'assets/in/around.png'),
  ])
  const view = async (changes: object) => {
    await desk.call('around', 'setPanoramaView', changes)
    return readPixels(await desk.pictureOf((await desk.call('around', 'capturePanorama')).nodeIds[0]))
  }
  await desk.call('around', 'openPanorama', { mode: 'sphere' })
  const plain = await view({ yaw: 90, pitch: 45 })
  const [red, green] = plain.at(0.5, 0.5) as [number, number]
  expect([plain.width, plain.height]).toEqual([1280, 720])
  expect(Math.hypot(red - 255 * 0.75, green - 255 * 0.25)).toBeLessThan(3)
  expect(plain.at(0.7, 0.5)[0]).toBeGreaterThan(red)

  const corrections = {
    lensEnabled: { lensStrength: 100 },
    perspectiveEnabled: { levelRotation: 10 },
    stretchEnabled: { horizontalStretch: 40 },
    horizonEnabled: { horizonOffset: 10 },
    seamEnabled: { seamWidth: 8 },
  }
  const behind = await view({ yaw: 170 })
  for (const [on, values] of Object.entries(corrections)) {
    expect((await view({ [on]: true, ...values })).data.equals(behind.data), on).toBe(false)
    await desk.call('around', 'setPanoramaView', { [on]: false })
  }
  expect(await view({ captureCount: 12 })).toMatchObject({ width: 5120, height: 2160 })

  await desk.call('around', 'openPanorama', { mode: 'cylinder' })
  await expect(desk.call('around', 'setPanoramaView', { fov: 95 })).rejects.toThrow('25–90')
  await select('What to capture', '4 views')
  await select('How the views', 'Separate')
  await desk.press('Capture to canvas')
  await told('Added 4 views')
  const [group, ...members] = (await desk.nodes()).slice(-5)
  expect(members.map(({ parentNode, label }) => [parentNode, label])).toEqual(
    [0, 90, 180, 270].map(yaw => [group.id, `around · Yaw ${yaw}°`]),
  )
})

test('the palette and agents prepare nodes without ordering, and a group generates for one confirmed sum', async () => {
  const group = (id: string, x: number, more: object) => ({
    id,
    type: 'canvasGroup',
    position: { x, y: 500 },
    style: { width: '1300px', height: '480px' },
    data: {},
    ...more,
  })
  const wish = (id: string, x: number, parentNode: string, prompt: string) => ({
    id,
    type: GENERATION,
    parentNode,
    position: { x, y: 60 },
    data: { prompt, promptModel: [] },
  })
  const generateAll = async () => {
    await desk.page.locator('[data-id=all] .node-title').click()
    await desk.press('Generate all')
  }
  const layers = {
    model: JSON.stringify(['quorvex', 'doubao-seedream-5-0-pro']),
    size: '2K',
    layerDecomposition: true,
  }
  await desk.show([group('all', -300, {}), { ...wish('unfit', 30, 'all', ''), data: layers }])
  await generateAll()
  await told('generated yet: Splitting into layers takes exactly one reference')

  await desk.show([
    pictureNode('one', 0, 0, 'assets/in/scene.png'),
    pictureNode('two', 20_000, 0, 'assets/in/scene.png', GENERATION),
    group('all', -300, {}),
    group('inner', 0, {
      parentNode: 'all',
      position: { x: 850, y: 0 },
      style: { width: '420px', height: '460px' },
      data: { collapsed: true },
    }),
    wish('a', 30, 'all', 'A fox'),
    wish('b', 430, 'all', 'A hill'),
    wish('c', 30, 'inner', ''),
    { ...pictureNode('done', 30, 460, 'assets/in/scene.png', GENERATION), parentNode: 'all' },
  ])
  const ordered = (await orders()).length
  await generateAll()
  await desk.page.waitForSelector('::-p-text(has no prompt yet)')
  await desk.call('c', 'setPrompt', { prompt: 'A lake' })
  await desk.call('c', 'setConfig', { ratio: '16:9', count: 2 })
  const prices = await Promise.all(['a', 'b', 'c'].map(id => desk.call(id, 'getConfig', { quote: true })))
  const price = (...of: typeof prices) =>
    `${of.reduce((sum, { estimate }) => sum + estimate.points, 0)} credits`

  // several selected nodes need no group for it
  await desk.page.locator('[data-id=a] .node-title').click()
  await desk.page.keyboard.down('Shift')
  await desk.page.locator('[data-id=b] .node-title').click()
  await desk.page.keyboard.up('Shift')
  await desk.press('Generate all')
  await told(price(...prices.slice(0, 2)))
  await desk.press('Cancel')

  await generateAll()
  await told(price(...prices))
  await told('1 node already has its result')
  expect(await orders()).toHaveLength(ordered)
  await desk.page.locator('.fx-confirm .el-button--primary').click()
  await desk.page.evaluate(() => window.quorDesktop!.flushSave()) // as before the window closes, or Home opens
  const placed = (await orders()).slice(ordered).map(({ prompt, size }) => `${prompt} ${size}`)
  expect(placed.sort()).toEqual(['A fox 1024x1024', 'A hill 1024x1024', 'A lake 2048x1152'])
  await succeeded('c')
  await expect(desk.call('c', 'generateImage', { expectedGroupPoints: 0.5 })).rejects.toThrow(
    '模型价格刚刚发生变化',
  )

  const chooseSheet = async () => {
    await desk.press('All tools')
    await desk.page.waitForSelector('.tool-palette [title="Nine-panel sheet"]')
    await desk.page.keyboard.type('九宫')
    await desk.page.keyboard.press('Enter')
  }
  await chooseSheet()
  await control(desk.page, 'one', 'button', '.tool-palette').click()
  await expect.poll(newest).toMatchObject({ label: 'one · Nine-panel sheet', type: GENERATION, ratio: '1:1' })
  await desk.focus('two')
  await write('A wish') // and the palette gives the focus back to it
  await chooseSheet()
  await desk.page.waitForSelector('.selected ::-p-text(two · Nine-panel sheet)')

  const model = { providerId: 'quorvex', modelId: 'gpt-image-2' }
  const prepared = [
    [
      'prepareImageIntent',
      { ...model, intent: 'remove-background', prompt: 'Cut' },
      { background: 'transparent', format: 'png' },
    ],
    [
      'prepareImageIntent',
      { ...model, intent: 'ai-redraw', prompt: 'Sharp' },
      { size: '2880x2880', ratio: '1:1' },
    ],
    ['applyImagePreset', { presetId: 'character-three-view' }, { ratio: '16:9' }],
    ['prepareImageVariation', { ...model, kind: 'sphere' }, { size: '2048x1024' }],
    [
      'prepareImageVariation',
      { ...model, modelId: 'gemini-nano-banana-2.1', kind: 'cylinder' },
      { ratio: '4:1' },
    ],
    ['prepareImageVariation', { ...model, kind: 'lighting', ratio: '3:2' }, { size: '1536x1024' }],
    ['prepareImageOutpaint', { ...model, left: 50 }, { mediaPixels: { width: 1536, height: 1024 } }],
    ['prepareImageLayers', {}, { layerDecomposition: true }],
  ] as const
  for (const [name, args, data] of prepared) {
    const { nodeId, generationStarted } = await desk.call('two', name, args)
    expect({ generationStarted, ...(await newest()) }, name).toMatchObject({
      id: nodeId,
      generationStarted: false,
      ...data,
    })
  }
  expect(await orders()).toHaveLength(ordered + 3)
  const before = await desk.nodes()
  expect(await desk.call(before.at(-1).id, 'generateImage')).toEqual({ status: 'generating' })
  await succeeded(before.at(-1).id)
  await count().toBe(before.length + 2)

  const strokes = [{ tool: 'brush', size: 200, points: [{ x: 300, y: 300 }] }]
  await desk.call('one', 'editImageMarks', { mode: 'inpaint', action: 'set', strokes })
  await desk.call('one', 'setInpaintConfig', { ...model, prompt: 'A sun' })
  expect(await desk.call('one', 'generateInpaint')).toMatchObject({ status: 'generating' })
  await succeeded('one')
})

test('what is ordered waits for what it is made of: pictures that are made anew, and texts that a model writes', async () => {
  const maker = (id: string, x: number, prompt: string) => {
    const { data, ...node } = pictureNode(id, x, 0, 'assets/in/scene.png', GENERATION)
    return { ...node, data: { ...data, prompt } }
  }
  const wire = (source: string, sourceHandle: string) => ({
    id: `${source}-poster`,
    source,
    sourceHandle,
    target: 'poster',
    targetHandle: 'in',
  })
  const story = { id: 'story', type: 'remote-textNode', position: { x: 0, y: 600 }, data: {} }
  await desk.show([maker('fox', 0, '!held\nA fox'), maker('poster', 800, 'A poster'), story], {
    edges: [wire('fox', 'image'), wire('story', 'text')],
    viewport: { x: 420, y: 160, zoom: 0.5 },
  })
  await desk.call('story', 'setText', { text: 'On a hill' })
  const ordered = (await orders()).length
  const placed = async () => (await orders()).slice(ordered)
  const generateAll = async () => {
    await desk.page.mouse.click(1300, 850)
    await pressKeys(desk.page, 'Control', 'KeyA')
    await desk.press('Generate all')
    await told('“poster” begins once “fox” has its new result')
    await desk.page.locator('.fx-confirm .el-button--primary').click()
  }
  await generateAll()
  await expect.poll(placed).toHaveLength(1)
  await desk.focus('poster')
  await told('Begins once “fox” has its new result')
  await desk.control('letGo')
  await expect.poll(placed).toHaveLength(2)
  const sha256 = createHash('sha256')
    .update(await desk.pictureOf('fox'))
    .digest('hex')
  expect((await placed())[1]).toMatchObject({ references: [{ sha256 }] })
  await succeeded('poster')

  await generateAll()
  await gone('.fx-confirm')
  await expect.poll(placed).toHaveLength(3)
  for (const _result of ['poster', 'fox']) await undo() // which is none that “poster” waits for
  async function pressWire() {
    const [x, y] = await desk.page.$eval('.vue-flow__edge[data-id=fox-poster] path', path => {
      const line = path as SVGPathElement
      const middle = line.getPointAtLength(line.getTotalLength() / 2)
      const at = DOMPoint.fromPoint(middle).matrixTransform(line.getScreenCTM()!)
      return [at.x, at.y] as const
    })
    await desk.page.mouse.click(x, y)
    return desk.page.$('.cut-edge')
  }
  await expect.poll(pressWire).not.toBeNull() // the view may still move
  await desk.press('Disconnect')
  await told("“poster” wasn't generated")
  await desk.control('letGo')
  await succeeded('fox')
  expect(await placed()).toHaveLength(3)

  await desk.call('story', 'setConfig', { prompt: '!slow 1\n!long 300' })
  await desk.call('story', 'generateText')
  await desk.call('poster', 'generateImage')
  await expect.poll(placed).toHaveLength(4)
  expect((await placed())[3]!.prompt!.split(/\s+/).length).toBeGreaterThan(300)

  const showBoth = (fox: string, owl: string) =>
    desk.show([maker('fox', 0, fox), maker('owl', 400, owl), maker('poster', 800, 'Both')], {
      edges: [wire('fox', 'image'), wire('owl', 'image')],
      viewport: { x: 420, y: 160, zoom: 0.5 },
    })
  await showBoth('A fox', '!held\nAn owl')
  await generateAll()
  await succeeded('fox')
  await undo() // while “owl” is still being made
  await desk.control('letGo')
  await told("“poster” wasn't generated")
  expect(await placed()).toHaveLength(6)

  await showBoth('!held\nA fox', 'An owl')
  await generateAll()
  await succeeded('owl')
  await desk.focus('owl')
  await desk.page.keyboard.press('Delete') // the poster is wanted without it
  await gone('.vue-flow__node[data-id=owl]')
  await desk.control('letGo')
  await expect.poll(placed).toHaveLength(9)
})
