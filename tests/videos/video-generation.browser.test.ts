import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { expectAccessible } from '#tests/support/accessibility'
import { control } from '#tests/support/control'
import { frameNumbers, hearBeeps, makeNumberedClip } from '#tests/support/numbered-clips'
import { drawPicture, openPictureDesk, pictureNode, type PictureDesk } from '#tests/support/picture-desk'
import { pressKeys } from '#tests/support/press-keys'

const folder = mkdtempSync(join(tmpdir(), 'quor-videos-'))
let desk: PictureDesk
beforeAll(() => void makeNumberedClip(join(folder, 'film.mp4'), { rate: '15', seconds: 15 }))
afterAll(() => rmSync(folder, { recursive: true }))
beforeEach(async () => {
  desk = await openPictureDesk()
  await desk.put('red.png', drawPicture('color=red:s=640x360'))
  await desk.put('blue.png', drawPicture('color=blue:s=640x360'))
  await desk.put('film.mp4', readFileSync(join(folder, 'film.mp4')), 'video/mp4')
})
afterEach(() => desk[Symbol.asyncDispose]())

const MAKER = 'remote-videoGenerationNode'
const newest = { providerId: 'quorvex', modelId: 'seedance-2.5' }
const maker = (id: string, data = {}) => ({
  id,
  type: MAKER,
  position: { x: 0, y: 0 },
  data: { label: 'Waves', ...data },
})
const film = {
  id: 'film',
  type: 'remote-videoNode',
  position: { x: 0, y: 0 },
  data: {
    label: 'Film',
    outputs: { video: { dataType: 'VIDEO', value: { url: 'film.mp4', mimeType: 'video/mp4' } } },
  },
}
const pictures = [pictureNode('red', -800, 0, 'red.png'), pictureNode('blue', -800, 420, 'blue.png')]
const wire = (source: string) => ({
  id: `${source}-shot`,
  source,
  sourceHandle: 'image',
  target: 'shot',
  targetHandle: 'in',
})

const node = async (id: string) => (await desk.nodes()).find(node => node.id === id)
const soon = <Value>(read: () => Promise<Value>) => expect.poll(read)
const says = (words: string) => desk.page.waitForSelector(`::-p-text(${JSON.stringify(words)})`)
const price = () => desk.page.$eval('.price [aria-hidden]:last-child', shown => shown.textContent)
const send = () => desk.page.locator('.send:enabled:not([aria-disabled])').click()
const status = async (id: string) => (await desk.call(id, 'getGenerationStatus')).status
const videos = async () => (await desk.nodes()).filter(({ outputs }) => outputs?.video)

/** The orders and the charge from now on. */
async function tab() {
  const [{ orders: earlier }, credits] = [await desk.control('orders'), await desk.credits()]
  return {
    orders: async () => (await desk.control('orders')).orders.slice(earlier.length),
    paid: async () => Number((credits - (await desk.credits())).toFixed(2)),
  }
}

async function open(nodes: object[], id: string, edges: object[] = []) {
  await desk.show([...nodes, ...pictures], { edges })
  await soon(() => desk.focus(id).then(() => true)).toBe(true)
}

test('a described video is priced, ordered once though the app dies, and four more come from one press', async () => {
  await open([maker('maker')], 'maker')
  const { orders, paid } = await tab()
  await desk.page.locator('.promptInput [contenteditable=true]').click()
  await desk.page.keyboard.type('Waves at dawn. ')
  await soon(price).toBe('5')
  await desk.choose('More', 'Effects')
  await desk.page.locator('[aria-label="Add to favorites"]').click()
  await desk.press('Ink wash')
  await soon(async () => (await node('maker')).prompt).toMatch(/^Waves at dawn\. Effect: ink spreads/)
  await expectAccessible(desk.page, '.node-panel')

  await desk.call('maker', 'setPrompt', { prompt: 'Waves\n!slow 3' })
  await send()
  await soon(orders).toMatchObject([{ mode: 'text', duration: 5, resolution: '480p', ratio: '16:9' }])
  await desk.crash()
  await soon(videos).toMatchObject([{ id: 'maker' }])
  expect(await paid()).toBe(5)

  await soon(() => desk.focus('maker').then(() => true)).toBe(true)
  await desk.call('maker', 'setPrompt', { prompt: 'Waves' })
  await desk.page.locator('.settings-button:enabled').click()
  await desk.press('4 videos')
  await soon(price).toBe('20')
  expect(await node('maker')).toMatchObject({ ratio: '16:9', ratioOpen: true })
  await desk.press('16:9')
  expect(await node('maker'), 'pressed, it is chosen').not.toHaveProperty('ratioOpen')
  const longer = await control(desk.page, '10s').waitHandle()
  // both before the new price shows, so the second press only asks for it
  await longer.evaluate(async button => {
    ;(button as HTMLElement).click()
    await new Promise(resolve => setTimeout(resolve))
    document.querySelector<HTMLElement>('.send:enabled')!.click()
  })
  await soon(price).toBe('40')
  await send()
  await soon(videos).toMatchObject(['Waves', 'Waves · 2', 'Waves · 3', 'Waves · 4'].map(label => ({ label })))
  for (const { id } of await videos()) await soon(() => status(id)).toBe('succeeded')
  const shown = async () => (await node('maker')).outputs.video.value.url
  const latest = await shown()
  await desk.page.locator('button[aria-label=Undo]:enabled').click()
  await soon(shown).not.toBe(latest)
  await desk.page.locator('button[aria-label=Undo]:enabled').click()
  await soon(videos).toHaveLength(1)
  await desk.page.locator('button[aria-label=Redo]:enabled').click()
  await soon(videos).toHaveLength(4)
  await desk.page.locator('button[aria-label=Redo]:enabled').click()
  await soon(shown).toBe(latest)
  expect([(await orders()).length, await paid()]).toEqual([5, 45])
})

test('one press cancels all that one press has ordered; of what has begun it says the price, and asks', async () => {
  await open([maker('maker')], 'maker')
  const { orders, paid } = await tab()
  const cancel = () => desk.page.locator('.send.is-stop:not([aria-disabled])').click()
  const isWorking = async () =>
    (await Promise.all((await videoMakers()).map(({ id }) => status(id)))).includes('running')
  const videoMakers = async () => (await desk.nodes()).filter(({ type }) => type === MAKER)
  async function orderFour(prompt: string) {
    await desk.call('maker', 'setPrompt', { prompt })
    await (await desk.graph()).evaluate(graph => void (graph.findNode('maker').data.videoCount = 4))
    await soon(price).toBe('20')
    await send()
  }
  const delay = (requests: string) =>
    desk.page.evaluate(`{
      const send = fetch
      fetch = async (address, init) => {
        if (String(address).includes('${requests}')) await new Promise(done => setTimeout(done, 6000))
        return send(address, init)
      }
    }`)
  await orderFour('Waves\n!wait 90')
  await cancel()
  await soon(isWorking).toBe(false)

  await orderFour('Rain\n!wait 90')
  const latest = async () => (await videoMakers()).at(-1).taskRequestId
  await soon(latest).toBeTruthy()
  await delay(`${await latest()}/cancel`)
  await cancel()
  await soon(() => status('maker')).not.toBe('running')
  await orderFour('Hail\n!wait 90')
  await cancel() // while that of the first press still has no answer
  await soon(isWorking).toBe(false)
  const early = (await orders()).length

  await desk.control('next', { text: '!wait 90' })
  await orderFour('Storm\n!held')
  await soon(orders).toHaveLength(early + 4)
  await desk.crash()
  const { id } = (await videoMakers()).at(-1)
  await soon(() => desk.focus(id).then(() => true)).toBe(true)
  await soon(() => status(id)).toBe('running')
  await delay('/cancel')
  await cancel()
  await says('the 15 credits')
  await desk.press('Keep generating')
  await cancel() // while that of what was waiting still has no answer
  await says('the 15 credits')
  await soon(paid).toBe(15) // nor does that begin while the user reads
  await desk.press('Cancel anyway')
  await soon(isWorking).toBe(false)
  expect([await paid(), (await videos()).length]).toEqual([15, 0])

  await desk.focus('maker')
  await orderFour('Fog\n!held')
  await soon(orders).toHaveLength(early + 8)
  await cancel()
  await says('the 20 credits')
  await desk.control('letGo')
  await desk.page.waitForSelector('.fx-confirm', { hidden: true }) // there is nothing left to cancel
})

test("the mode follows the references, an agent's refused settings change nothing, and a storyboard's node makes its videos itself", async () => {
  await open(
    [maker('shot', { storyboardBinding: { owner: 'board', kind: 'video', key: 'shot' }, videoCount: 3 })],
    'shot',
    [wire('red'), wire('blue')],
  )
  const { orders, paid } = await tab()
  await desk.call('shot', 'setPrompt', { prompt: 'From red to blue' })
  expect((await desk.call('shot', 'getConfig')).config.mode).toContain('imageReference:9')
  const misfit = await desk.call('shot', 'setConfig', { mode: 'singleImage' })
  expect(misfit.referenceMismatch).toContain('1 张图片')

  const { keyframeImages } = await desk.call('shot', 'setConfig', {
    ...newest,
    mode: 'endFrameOptional',
    duration: 4,
  })
  await says('Last frame')
  const before = await node('shot')
  const keyframes = [{ reference: keyframeImages[0].reference, timestamp_s: 2.2 }]
  for (const wish of [{ duration: 30 }, { resolution: '1080p' }, { ratio: '1:1', keyframes }])
    await expect(desk.call('shot', 'setConfig', wish)).rejects.toThrow()
  expect(await node('shot')).toEqual(before)

  const { estimate } = await desk.call('shot', 'getConfig', { quote: true })
  await expect(desk.call('shot', 'generateVideo', { expectedGroupPoints: 3 })).rejects.toThrow()
  await desk.call('shot', 'generateVideo', { expectedGroupPoints: estimate.points })
  const closing = desk.page.evaluate(() => window.quorDesktop!.flushSave())
  await expect(closing).rejects.toThrow('“Waves · 2–3”还在等“Waves”')
  await soon(() => status('shot')).toBe('succeeded')
  const frames = { firstFrame: expect.any(String), lastFrame: expect.any(String), images: [] }
  expect(await orders()).toMatchObject([frames, frames, frames])
  expect([await paid(), (await videos()).length]).toEqual([12, 3])
})

test('an intent makes a wired node and orders nothing; a replacement starts from its form', async () => {
  await open([film], 'film')
  const { orders } = await tab()
  await desk.press('Remove subtitles')
  await desk.page.locator('.intent [aria-haspopup=listbox][aria-label^="Choose from"]').click()
  await desk.page.locator('[role=option] ::-p-text(red)').click()
  await desk.page.waitForSelector('.material-tray img')
  await desk.page.locator('.el-button--primary:enabled').click()
  const made = async () => (await desk.nodes()).filter(({ type }) => type === MAKER)
  await soon(made).toMatchObject([{ label: 'Film · Remove subtitles', mode: '"edit"' }])
  const [{ id }] = await made()
  await soon(async () => (await desk.call(id, 'getReferences')).references).toMatchObject([
    { source: 'film' },
    { source: 'red' },
  ])
  await desk.page.focus('.referenceItem')
  await desk.page.keyboard.press('Enter')
  await desk.page.waitForFunction(() => {
    const film = document.querySelector<HTMLVideoElement>('.media-viewer video')
    return film?.currentTime && !film.muted
  })
  await desk.page.keyboard.press('Escape')
  await desk.page.locator('button[aria-label=Undo]:enabled').click()
  await soon(made).toEqual([])

  await desk.focus('film')
  await desk.choose('More', 'Extend video')
  await desk.page.locator('.edit-bar .el-button--primary:enabled').click()
  await soon(made).toMatchObject([{ mode: '"extend"', modeChosen: true }])
  expect(await orders()).toEqual([])

  await desk.focus('film')
  await desk.choose('More', 'Replace element')
  await desk.page.locator('.replace-card [contenteditable=true]').click()
  await desk.page.keyboard.type('A cat instead')
  await desk.press('Transfer motion')
  await desk.page.waitForSelector('.replace-card .points')
  await desk.page.locator('.replace-card .el-button--primary:enabled').click()
  await soon(orders).toMatchObject([{ mode: 'image', prompt: 'A cat instead', videos: [expect.any(String)] }])
  await soon(async () => (await made()).at(-1).outputs?.video).toBeDefined()
})

test('a remake outlives a crash, a stop and a new price, pays for each part once, and leaves all other frames alone', async () => {
  await open([film], 'film')
  const { orders, paid } = await tab()
  await desk.press('Remake segments')
  await desk.drag('.remake-timeline .lane', [0.1, 0.5], [0.1, 0.5])
  await desk.page.keyboard.press('Delete')
  await desk.page.locator('.node-panel [contenteditable=true]').click()
  await desk.page.keyboard.type('Fog')
  await desk.page.focus('.remake-timeline .lane')
  await pressKeys(desk.page, 'Control', 'z')
  await desk.page.waitForSelector('button[aria-label=Redo]:enabled')
  expect((await desk.nodes()).at(-1).prompt).toContain('Fog') // was written since
  await desk.drag('.remake-timeline .lane', [0.1, 0.5], [0.1, 0.5])
  await desk.drag('.remake-timeline .lane', [0.7, 0.5], [0.7, 0.5])
  await desk.page.focus('.remake-timeline .range:last-of-type .end')
  await desk.page.keyboard.press('ArrowLeft')
  const { id, segmentRemakeDraft: draft } = (await desk.nodes()).at(-1)
  expect(draft.ranges).toMatchObject([
    { start: 0, end: 5 },
    { start: 8, end: 12.9 },
  ])
  const [first, second] = draft.ranges.map(({ id }: { id: string }) => `{{segment:${id}}}`)
  await desk.call(id, 'setPrompt', { prompt: `At night\n${first}A cat\n${second}A dog\n!held` })
  await desk.page.focus('.remake-timeline .range:last-of-type')
  await desk.page.keyboard.press('Delete')
  await desk.page.waitForSelector('.remake-timeline .range + .range', { hidden: true })
  await pressKeys(desk.page, 'Control', 'z')
  await soon(price).toBe('19.8')

  const confirm = () => desk.page.locator('.fx-confirm .el-button--primary').click()
  const parts = async () => (await node(id)).segmentRemakeRun.parts
  await send()
  await confirm()
  await soon(orders).toMatchObject([{ prompt: 'At night\nA cat' }, { prompt: 'At night\nA dog\n!held' }])
  await desk.crash()
  // nobody has to ask for what is paid, and nobody has to look
  await soon(() => status(id)).toBe('running')
  await desk.control('letGo')
  await soon(() => status(id)).toBe('succeeded')
  await desk.focus(id)
  expect([(await orders()).length, await paid()]).toEqual([2, 19.8])

  async function result() {
    writeFileSync(join(folder, 'result.mp4'), await desk.read((await node(id)).outputs.video.value.url))
    return join(folder, 'result.mp4')
  }
  const isKept = frameNumbers(await result()).map((number, frame) => number === frame)
  expect(isKept).toEqual(
    Array.from({ length: 225 }, (_, frame) => (frame >= 75 && frame < 120) || frame >= 194),
  )
  expect(hearBeeps(await result()).times.map(Math.round)).toEqual([...Array(15).keys()])

  await desk.page.locator('.settings-button:enabled').click()
  await desk.press('Use the remade audio')
  await desk.page.keyboard.press('Escape')
  await desk.press('Merge into the original')
  await soon(async () => (await node(id)).segmentRemakeRun).toMatchObject({
    audio: 'generated',
    phase: 'complete',
  })
  expect([(await node(id)).segmentRemakeHistory.length, await paid()]).toEqual([1, 19.8])

  // stopped while the second part waits: going on orders only that one, with the words and at the price as they are by then
  /** Taken once the run that has just ended has put everything away. */
  const describe = (prompt: string) =>
    soon(() =>
      desk.call(id, 'setPrompt', { prompt }).then(
        () => true,
        () => false,
      ),
    ).toBe(true)
  await describe(`${first}A fox\n${second}An owl\n!wait 60`)
  await desk.call(id, 'generateVideo')
  await soon(orders).toHaveLength(4)
  await desk.call(id, 'cancelGeneration')
  await soon(parts).toMatchObject([{ state: 'complete' }, { state: 'failed' }])
  await describe(`${first}A fox\n${second}A wolf`)
  expect((await desk.call(id, 'getConfig', { quote: true })).estimate.points).toBe(9.8)
  await desk.control('reprice')
  await desk.call(id, 'generateVideo')
  await soon(price).toBe('14.7')
  expect([(await orders()).length, await paid()]).toEqual([4, 29.8])
  await desk.press('Try failed segments again')
  await confirm()
  await soon(() => status(id)).toBe('succeeded')
  expect([(await orders()).length, await paid()]).toEqual([5, 44.5])
  expect((await orders()).at(-1)).toMatchObject({ prompt: 'A wolf' })
  await soon(price).toBe('0')
})

test('what is paid for waits for its owner, whatever somebody else orders in its place', async () => {
  await open([film, { ...maker('maker'), position: { x: 0, y: 900 } }], 'maker')
  const waves = async (prompt: string) => {
    await desk.call('maker', 'setPrompt', { prompt })
    return desk.call('maker', 'generateVideo')
  }
  await waves('Waves')
  await soon(() => status('maker')).toBe('succeeded')
  const shown = async () => (await node('maker')).outputs.video.value.url
  const first = await shown()
  const { orders, paid } = await tab()
  await waves('Storm\n!held')

  await desk.focus('film')
  await desk.press('Remake segments')
  await desk.drag('.remake-timeline .lane', [0.1, 0.5], [0.1, 0.5])
  const { id } = (await desk.nodes()).at(-1)
  await desk.call(id, 'setPrompt', { prompt: 'A cat\n!held' })
  await desk.call(id, 'generateVideo')
  await soon(orders).toHaveLength(2)
  const parts = async () => (await node(id))?.segmentRemakeRun.parts
  const [{ taskRequestId }] = await parts()

  await desk.signIn('bob@example.test')
  await desk.control('letGo')
  await control(desk.page, 'pictures-1', 'tab').click()
  await says('Ordered by ann@example.test')
  await desk.focus(id)
  await desk.call(id, 'setPrompt', { prompt: 'A dog\n!poor' })
  await soon(price).toBe('10')
  await desk.call(id, 'generateVideo')
  await soon(parts).toMatchObject([
    { state: 'pending', taskRequestId, prompt: 'A cat\n!held', error: expect.stringContaining('credits') },
  ])
  await soon(() => status('maker')).toBe('failed')
  await waves('Bob\n!poor')
  await soon(() => status('maker')).toBe('failed')

  await desk.signIn()
  await soon(() => status(id)).toBe('succeeded')
  await soon(shown).not.toBe(first)
  expect([(await orders()).length, await paid()]).toEqual([2, 15])
  await desk.focus(id)
  await soon(price).toBe('10') // the film shows a cat, and no dog
})

test('a paid remake never locks: a clip of another length is fitted or handed out, and the film may be gone', async () => {
  await open([film], 'film')
  const { orders, paid } = await tab()
  await desk.press('Remake segments')
  await desk.drag('.remake-timeline .lane', [0.1, 0.5], [0.1, 0.5])
  await desk.drag('.remake-timeline .lane', [0.7, 0.5], [0.7, 0.5])
  const { id, segmentRemakeDraft: draft } = (await desk.nodes()).at(-1)
  const [first, second] = draft.ranges.map(({ id }: { id: string }) => `{{segment:${id}}}`)
  const order = async (prompt: string) => {
    await soon(() => desk.call(id, 'setPrompt', { prompt }).then(() => true, String)).toBe(true)
    return desk.call(id, 'generateVideo')
  }
  const phase = async () => (await node(id)).segmentRemakeRun?.phase

  await order(`!length -3\n${first}A cat\n${second}A dog`)
  await soon(() => status(id)).toBe('failed')
  await says('far from as long as its segment')
  expect(await node(id)).toMatchObject({
    outputs: { video: { value: { url: expect.stringContaining('segment-remake') } } },
    segmentRemakeHistory: [{ phase: 'merging' }],
  })

  await order(`${first}A cat\n!length -0.8\n${second}A dog\n!fail`)
  await soon(phase).toBe('paused')
  await desk.focus('film')
  await desk.page.keyboard.press('Delete')
  await soon(() => node('film')).toBeUndefined()
  await order(`${first}A cat\n${second}A wolf`)
  await soon(() => status(id)).toBe('succeeded')
  expect([(await orders()).length, await paid()]).toEqual([5, 40])
})

test('what a conflict over the canvas has stopped goes on, or is forgotten, once the user has ended that', async () => {
  await open([film, { ...maker('maker'), position: { x: 0, y: 900 } }], 'film')
  const { orders, paid } = await tab()
  await desk.press('Remake segments')
  await desk.drag('.remake-timeline .lane', [0.1, 0.5], [0.1, 0.5])
  const { id } = (await desk.nodes()).at(-1)
  await desk.call(id, 'setPrompt', { prompt: 'A cat\n!held' })
  await desk.call(id, 'generateVideo')
  await soon(orders).toHaveLength(1)

  const canvas = 'pictures-1.json'
  const renameElsewhere = async () => {
    const stored = JSON.parse(String(await desk.read(canvas)))
    stored.nodes.find((node: { id: string }) => node.id === 'film').data.label = 'Their film'
    await desk.overwrite(canvas, JSON.stringify(stored))
  }
  await expect.poll(() => renameElsewhere().then(() => true, String)).toBe(true) // the page may be saving it
  await (await desk.graph()).evaluate(graph => void (graph.findNode('film').data.label = 'My film'))
  await says('Refresh canvas')
  await desk.call('maker', 'setPrompt', { prompt: 'Waves' })
  await expect(desk.call('maker', 'generateVideo')).rejects.toThrow('changed elsewhere')
  await desk.control('letGo')
  await soon(() => status(id)).toBe('failed')

  await desk.press('Refresh canvas')
  await soon(() => status(id)).toBe('succeeded')
  expect([(await orders()).length, await paid()]).toEqual([1, 10])
  expect(await desk.page.$$('::-p-text(changed elsewhere)')).toEqual([])
})
