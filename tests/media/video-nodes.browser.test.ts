import { writeFileSync } from 'node:fs'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { makeMedia, probeVideo } from '#media-core/testing/media'
import { expectAccessible } from '#tests/support/accessibility'
import { openMediaDesk, type MediaDesk } from '#tests/support/media-desk'
import { frameNumbers, makeNumberedClip } from '#tests/support/numbered-clips'

let app: MediaDesk
beforeAll(async () => {
  app = await openMediaDesk()
  makeNumberedClip(app.at('film.mp4'), { seconds: 3, sound: 4 })
  makeNumberedClip(app.at('hevc.mp4'), {
    seconds: 2,
    options: ['-c:v', 'libx265', '-x265-params', 'log-level=0'],
  })
  makeNumberedClip(app.at('tall.webm'), { size: '181x321', rate: '30000/1001', seconds: 2, sound: 0 })
  makeMedia(app.at('long.mp4'), 'testsrc2=s=640x360:r=50:d=60', ['-preset', 'ultrafast', '-crf', '45'])
  writeFileSync(app.at('words.mp4'), 'Only words')
})
afterEach(() => expect(app.errors.splice(0)).toEqual([]))
afterAll(() => app?.[Symbol.asyncDispose]())

const framesOf = async (label: string) => frameNumbers(await app.fetchFile((await app.node(label)).path))
const select = (id: string) => app.call(id, 'focusNode')

test('a film is played, captured, trimmed, cropped, retimed and separated by hand', async () => {
  const { page } = app
  await app.begin('by hand', 'video')
  await page.locator('::-p-text(粘贴剪贴板里的视频)').click()
  await app.says('请在画布上按 Ctrl + V 粘贴')
  await app.upload('上传本地视频', 'film.mp4')
  await app.says('320 × 180')
  const playback = () => app.call('video', 'controlPlayback', { action: 'status' })
  await page.mouse.move(5, 5)
  await page.hover('.video-player')
  await expect.poll(playback).toMatchObject({ paused: false, muted: true })
  await page.mouse.move(5, 5)
  await expect.poll(playback).toMatchObject({ paused: true, muted: false })

  await select('video')
  await app.call('video', 'controlPlayback', { action: 'seek', time: 1.22 })
  await expectAccessible(page, '.vue-flow__node')
  for (const [frame, number] of Object.entries({ 当前帧: 30, 首帧: 0, 尾帧: 74 })) {
    await app.choose('截取视频帧', `截取${frame}`)
    expect(await framesOf(`video · ${frame}`)).toEqual([number])
  }

  await app.choose('更多', '片段截取')
  const handle = (await page.waitForSelector('[aria-label="片段结束边界"][aria-valuenow="4"]'))!
  const { x, y, width } = (await handle.boundingBox())!
  const track = (await (await page.$('.trim-track'))!.boundingBox())!
  await app.drag([x + width / 2, y + 9], [x + width / 2 - track.width / 2, y + 9])
  await page.focus('[aria-label="片段开始边界"]')
  await app.press('Shift', 'ArrowRight')
  for (const _ of ['two', 'of', 'three']) await app.press('ArrowLeft')
  await app.press('Control', 'z')
  await page.waitForSelector('.filmstrip > i:nth-child(12)[style*=data]')
  await page.locator('.edit-bar .el-button').click({ count: 2 })
  expect(await framesOf('video · 0.80–2.00 秒')).toEqual(Array.from({ length: 30 }, (_, index) => 20 + index))

  await select('video')
  await page.focus('.node-toolbar ::-p-aria(更多)')
  await app.press('Enter')
  await page.focus('[role=menu] ::-p-aria(画面裁剪)')
  await app.press('Enter')
  await app.says('256 x 144')
  await page.waitForSelector('.edit-bar :focus') // who works by keyboard goes on there
  const corner = (await (await page.$('[data-drag=se]'))!.boundingBox())!
  await app.drag([corner.x + 10, corner.y + 10], [corner.x + 300, corner.y + 200])
  await page.locator('.edit-bar .el-button').click()
  expect(probeVideo(await app.fetchFile((await app.node('video · 画面裁剪')).path))).toMatchObject({
    width: 288,
    height: 162,
  })

  await select('video')
  await app.choose('更多', '视频变速')
  await page.locator('::-p-text(1.5×)').click()
  await page.locator('.secondary-panel .el-button--primary').click()
  await app.node('video · 1.50×')

  // by a wire that is drawn from it
  await select('video')
  const before = await app.labels()
  await page.click('[data-id=video] .vue-flow__handle.source')
  await page.locator('[role=menu] ::-p-text(分离音视频)').click()
  await app.node('video · 音轨')
  expect(await app.labels()).toHaveLength(before.length + 2)
  await page.mouse.click(700, 100)
  await app.press('Control', 'z')
  await expect.poll(app.labels).toEqual(before)
})

test('a trim that is done leaves the film alone that the user is cropping by then', async () => {
  const { page } = app
  await app.begin('beside', 'text')
  await app.drop(400, 500, 'long.mp4', 'film.mp4')
  const [long, film] = [await app.node('long.mp4'), await app.node('film.mp4')]
  await select(long.id)
  await app.choose('更多', '片段截取')
  await page.locator('.edit-bar .el-button').click()
  await select(film.id)
  await app.choose('更多', '画面裁剪')
  await page.waitForSelector(`${film.in} .inlineCropStage`)
  await app.says('片段截取完成')
  await app.node('long.mp4 · 0.00–60.00 秒')
  expect(await page.$(`${film.in}.selected .inlineCropStage`)).not.toBeNull()
})

test('Delete is for the film that was scrubbed, and for no other node', async () => {
  await app.begin('scrubbed', 'text')
  await app.drop(400, 500, 'film.mp4')
  const film = await app.node('film.mp4')
  for (const [selected, pressed] of [
    ['text', '.progress'],
    ['text', 'time'], // beside a button
    [film.id, '.progress'],
  ]) {
    await select(selected!)
    await app.page.hover(`${film.in} .video-player`)
    await app.page.locator(`${film.in} ${pressed}`).click()
    for (const _ of ['once', 'and again']) await app.press('Delete')
  }
  await expect.poll(app.labels).toEqual(['text'])

  await app.page.click('[data-id=text]')
  await app.press('ArrowRight')
  await app.drop(400, 500, 'tall.webm')
  await app.node('tall.webm')
  await app.press('Delete')
  await expect.poll(app.labels).toEqual(['text'])

  // nor for one that an agent selects beside the user
  await app.drop(400, 500, 'long.mp4')
  const { id } = await app.node('long.mp4')
  await select('text')
  await app.page.click('[data-id=text]')
  for (const selected of [id, 'text']) {
    await select(selected)
    await app.press('Delete')
  }
  await expect.poll(app.labels).toEqual(['long.mp4'])
})

test('while an agent has a film made, the user writes as always, and what they do is a step that ends redo', async () => {
  await app.begin('beside an agent', 'text')
  await app.drop(400, 200, 'long.mp4')
  const { id } = await app.node('long.mp4')
  const redo = () => app.page.$eval('[aria-label^="重做"]', button => !(button as HTMLButtonElement).disabled)
  async function remove() {
    await select('text')
    await app.click('移除节点')
    await expect.poll(app.labels).toEqual(['long.mp4'])
  }
  await remove()
  await app.click('撤销')
  await expect.poll(redo).toBe(true)

  const stop = new AbortController()
  const made = app.call(id, 'processVideo', { action: 'speed', speed: 0.1 }, stop.signal).catch(String)
  await expect.poll(app.runs).toBe(1)
  await app.page.locator('[data-id=text] .content-card').click({ count: 2 })
  await app.page.keyboard.type('A word')
  await app.page.keyboard.press('Backspace')
  await expect.poll(() => app.page.$eval('[data-id=text]', text => text.textContent)).toContain('A wor')
  await app.page.keyboard.press('Escape')
  await remove()
  await expect.poll(redo).toBe(false)
  stop.abort()
  await made
  await expect.poll(app.runs).toBe(0)
})

test('agents work on films that are out of sight, five at once, and what is stopped leaves nothing', async () => {
  await app.begin('by agents', 'text')
  const names = ['film.mp4', 'hevc.mp4', 'tall.webm', 'long.mp4', 'words.mp4']
  await app.agent('setCanvasView', { viewport: { x: -9000, y: 0, zoom: 1 } })
  await app.drop(400, 200, ...names)
  const [film, hevc, tall, long, words] = await Promise.all(names.map(app.node))
  await app.says('视频加载未完成')
  await app.agent('setCanvasView', { viewport: { x: 200, y: 200, zoom: 1 } })
  await app.open()

  const process = (id: string, args: Record<string, unknown>) => app.call(id, 'processVideo', args)
  const done = await Promise.all([
    process(film!.id, { action: 'separate' }),
    process(hevc!.id, { action: 'trim', start: 1, end: 2 }),
    process(tall!.id, { action: 'speed', speed: 4 }),
    app.call(film!.id, 'captureVideoFrame', { frame: 'last' }),
    app.call(long!.id, 'captureVideoFrame', { frame: 'first' }),
  ])
  expect(done).toMatchObject([
    { outputs: [{}, {}] },
    { start: 1 },
    { width: 180 },
    { time: 2.96 },
    { time: 0 },
  ])
  expect(await app.page.$$('video[src]')).toHaveLength(0)
  await expect(process(tall!.id, { action: 'extractAudio' })).rejects.toThrow('没有音轨')
  await expect(process(words!.id, { action: 'separate' })).rejects.toThrow('无法读取这个文件')

  // the window plays only the sound of this one, so it needs the server's copy
  expect(await app.call(hevc!.id, 'controlPlayback', { action: 'seek', time: 1.02 })).toMatchObject({
    currentTime: 1.02,
  })
  expect(await app.page.$eval(`${hevc!.in} video`, video => video.videoWidth)).toBe(320)
  expect(await app.call(hevc!.id, 'captureVideoFrame')).toMatchObject({ time: 1 })

  const [labels, assets] = [await app.labels(), await app.assets()]
  async function slowDown() {
    await select(long!.id)
    await app.choose('更多', '视频变速')
    await app.page.locator('.secondary-panel [type=range]').fill('0.1')
    await app.page.locator('.secondary-panel .el-button--primary').click()
    await expect.poll(app.runs).toBe(1)
  }
  for (const interrupt of [
    () => app.click('取消处理'),
    async () => {
      await app.click('移除节点')
      await expect.poll(app.labels).not.toContain('long.mp4')
      await app.click('撤销')
    },
    () => app.open(),
  ]) {
    await slowDown()
    await interrupt()
    await expect.poll(app.runs).toBe(0)
    await expect.poll(async () => (await app.labels()).sort()).toEqual(labels.sort())
    expect(await app.assets()).toEqual(assets)
    expect(await app.page.$('.el-message--error, .secondary-panel')).toBeNull()
  }

  // it goes on behind another canvas, and whoever wants to leave the project is told of it
  await slowDown()
  await app.page.click('[role=tab]')
  const leave = () => app.page.evaluate(() => window.quorDesktop!.flushSave())
  await expect(leave()).rejects.toThrow('节点正在处理任务')
  expect(app.runs()).toBe(1)
  await app.page.waitForSelector('[role=tab][aria-selected=true]::-p-text(by agents)')
  await app.click('取消处理')
  await expect.poll(app.runs).toBe(0)
})

test('clips are ordered, trimmed and joined, and a film that another node shows is kept', async () => {
  const { page } = app
  await app.begin('joining', 'clipEdit')
  await app.upload('上传本地视频', 'film.mp4', 'hevc.mp4', 'tall.webm')
  const clip = (name: string, args = {}) => app.call('clipEdit', name, args)
  await expect.poll(() => clip('getClip')).toMatchObject({ ready: true, clips: { length: 3 } })
  const trim = async (label: string, start: number, end: number) => ({
    source: (await app.node(label)).id,
    sourceHandle: 'video',
    start,
    end,
  })
  const trims = [await trim('film.mp4', 2, 3), await trim('hevc.mp4', 1, 2)]
  await expect(clip('setClipTrim', { trims: [...trims, await trim('tall.webm', 0, 9)] })).rejects.toThrow(
    'exceeds',
  )
  expect((await clip('getClip')).totalSeconds).toBeCloseTo(8, 1)
  expect((await clip('setClipTrim', { trims })).totalSeconds).toBeCloseTo(4, 1)

  await select('clipEdit')
  await app.click('2. hevc.mp4', '前移', '开始剪辑')
  const first = await app.node('clipEdit')
  const frames = await framesOf('clipEdit')
  expect([frames[0], frames[25], frames[50], frames.length]).toEqual([25, 50, 0, 100])
  await expectAccessible(page, '[data-id=clipEdit]')

  await app.agent('setCanvasView', { viewport: { x: -9000, y: 0, zoom: 1 } })
  expect(await clip('exportClip')).toMatchObject({ started: true })
  const exportAgain = async () => {
    await expect.poll(async () => (await clip('getClip')).export.status).toBe('succeeded')
    return (await clip('getClip')).export.output.path as string
  }
  const second = await exportAgain()
  await expect.poll(app.assets).not.toContain(first.path)
  expect(await page.$('[data-id=clipEdit] video[src]')).toBeNull() // it would stay black until it is played
  await select('clipEdit')

  await app.call((await app.node('tall.webm')).id, 'setVideo', { path: second })
  await expect.poll(() => clip('getClip')).toMatchObject({ ready: true })
  await clip('exportClip')
  const third = await exportAgain()
  await clip('exportClip')
  await exportAgain()
  await expect.poll(app.assets).not.toContain(third)
  expect(await app.assets()).toContain(second)
  await clip('setClipTrim', { trims: [await trim('film.mp4', 1, 2)] })
  await app.says('成片比剪辑旧')
  await app.click('2. film.mp4')
  await page.click('[data-id=clipEdit] .video-controls button')
  await expect
    .poll(() => clip('controlPlayback', { action: 'status' }))
    .toMatchObject({ paused: true, currentTime: 1.99 })
})
