import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { makeMedia } from '#media-core/testing/media'
import { expectAccessible } from '#tests/support/accessibility'
import { openMediaDesk, type MediaDesk } from '#tests/support/media-desk'
import { beeps, hearBeeps, makeNumberedClip } from '#tests/support/numbered-clips'

let app: MediaDesk
beforeAll(async () => {
  app = await openMediaDesk()
  makeMedia(app.at('beeps.aiff'), beeps(3.5, 0.45))
  makeNumberedClip(app.at('film.mov'))
  makeNumberedClip(app.at('silent.mp4'), { sound: 0 })
})
afterEach(() => expect(app.errors.splice(0)).toEqual([]))
afterAll(() => app?.[Symbol.asyncDispose]())

const blocks = () =>
  app.page.$$eval('.blocks button', all =>
    all.map(({ ariaLabel }) => parseFloat(ariaLabel!.split('时长')[1]!).toFixed(1)),
  )

test("a film's sound is cut by hand, with undo steps that are the editor's own", async () => {
  const { page } = app
  await app.begin('cutting', 'audio')
  const before = await app.assets()
  const added = async () => (await app.assets()).filter(path => !before.includes(path))
  await app.upload('上传本地音频', 'silent.mp4')
  await app.says('该视频没有音轨')
  await expect.poll(added).toEqual([])
  await app.upload('上传本地音频', 'film.mov')
  const { path } = await app.node('audio')
  expect(path).toMatch(/-audio\.m4a$/)
  await expect.poll(added).toEqual([path])

  await app.call('audio', 'focusNode')
  await app.choose('格式', 'MP3 · 320 kbps')
  const converted = await app.node('audio · MP3')
  await page.waitForSelector(`.selected${converted.in}`) // and so in view
  await app.call('audio', 'focusNode')
  await app.click('截取')
  await expect.poll(blocks).toEqual(['4.0'])
  for (const time of ['0.5', '2.8']) {
    await page.locator('[aria-label=剪辑游标]').fill(time)
    await app.click('分割')
  }
  await page.click('.blocks button:nth-child(2)')
  await app.press('Delete')
  expect(await blocks()).toEqual(['0.5', '1.2'])
  await app.click('粘合')
  expect(await blocks()).toEqual(['1.7'])
  for (let steps = 0; steps < 5; steps++) await app.press('Control', 'z')
  expect([await blocks(), await app.labels()]).toEqual([['4.0'], ['audio', 'audio · MP3']])
  for (let steps = 0; steps < 3; steps++) await app.press('Control', 'y')
  await expectAccessible(page, '[role=dialog]')

  await page.locator('[aria-label=剪辑游标]').fill('0')
  await page.click('[role=dialog] [aria-label="播放音频"]')
  await app.says('0:01.70 / 0:01.70')
  const heardMiddle = await page.$eval('[role=dialog] audio', ({ played }) => played.length !== 2)
  expect(heardMiddle).toBe(false)
  await app.click('导出音频')
  const { times } = hearBeeps(await app.fetchFile((await app.node('audio · 拼接')).path))
  expect(times).toEqual([expect.closeTo(0, 1), expect.closeTo(0.7, 1)])
})

test('a recording is split at its silences, and all four formats play', async () => {
  await app.begin('silences', 'text')
  await app.drop(700, 200, 'beeps.aiff')
  const { id, path } = await app.node('beeps.aiff')
  expect(path).toMatch(/\.flac$/)

  expect((await app.call(id, 'analyzeSilence')).segments).toHaveLength(4)
  await expect.poll(blocks).toHaveLength(4)
  await app.click('减少')
  await app.says('参数已更改')
  await app.click('分析静音', '导出音频')
  await app.node('beeps.aiff · 片段 4')
  await app.call(id, 'analyzeSilence')
  await app.page.locator('::-p-text(拼接导出)').click()
  await app.click('导出音频')
  await app.node('beeps.aiff · 拼接')

  await app.agent('setCanvasView', { viewport: { x: 9000, y: 9000, zoom: 1 } })
  for (const format of ['mp3', 'm4a', 'wav', 'flac']) {
    const { nodeId, path } = await app.call(id, 'processAudio', { action: 'convert', format })
    expect(path).toBe(`assets/${nodeId}/audio.${format}`)
    const playing = await app.call(nodeId, 'controlPlayback', { action: 'play', muted: true })
    expect(playing).toMatchObject({ paused: false, duration: expect.closeTo(3.5, 0) })
  }
  const assets = await app.assets()
  const beyond = { action: 'clip', segments: [{ start: 0, end: 9 }] }
  await expect(app.call(id, 'processAudio', beyond)).rejects.toThrow('每个片段须满足')
  expect(await app.assets()).toEqual(assets)
})

test('a sound shows its length by itself, and gets a player when it is played', async () => {
  const { page } = app
  await app.begin('players', 'text')
  await app.drop(700, 200, 'beeps.aiff')
  const { id, in: inNode } = await app.node('beeps.aiff')
  await app.open('default', 'players.json')
  await app.says('00:00 / 00:03')
  const loaded = () => page.$eval(`${inNode} audio`, ({ readyState }) => readyState > 0)
  const status = { paused: true, currentTime: 0, duration: 3.5 }
  expect([await app.call(id, 'controlPlayback', { action: 'status' }), await loaded()]).toEqual([
    expect.objectContaining(status),
    false,
  ])

  await page.locator(`${inNode} [aria-label="音频播放进度"]`).fill('2')
  await app.says('00:02 / 00:03')
  await app.click('播放音频')
  await app.says('00:03 / 00:03')
  await page.waitForFunction(at => document.querySelector<HTMLAudioElement>(at)!.ended, {}, `${inNode} audio`)
  const start = () => page.$eval(`${inNode} audio`, ({ played }) => played.start(0))
  expect(await start()).toBeCloseTo(2, 1)
  await app.press('Space') // is for the pressed button, also with the mouse in hand
  await expect.poll(start).toBeCloseTo(0, 1)

  const { identifier } = await page.evaluateOnNewDocument(() => {
    const real = fetch
    window.fetch = (address, init) =>
      String(address).includes('waveform=1') ? new Promise(() => {}) : real(address, init)
  })
  await app.open('default', 'players.json')
  await page.removeScriptToEvaluateOnNewDocument(identifier)
  await page.waitForSelector(`${inNode} .play`)
  // chosen and played at once, before anything is known of it
  await page.$eval(inNode, async node => {
    node.querySelector<HTMLElement>('.node-title')!.click()
    await null
    node.querySelector<HTMLElement>('.play')!.click()
  })
  expect(await page.$(`${inNode}.selected`)).not.toBeNull()
  await app.says('00:03 / 00:03')
})
