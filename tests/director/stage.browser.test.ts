/*
 * Works the editor as a person does, with mouse, keys and buttons, and compares the result with
 * what has been saved: the document, the stills and the videos. Most tests seed a document with
 * one actor in first place, open the editor and wait for the stored state after a gesture.
 * `app.idle()` separates gestures that must not overlap a save, while `holdWrites` does the
 * opposite and keeps a save open, so that input arrives in the middle of it. Times and positions
 * in the checks follow from the seeded plans and from where on the ruler or lane the mouse goes.
 */
import { execFileSync } from 'node:child_process'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { newMannequinRecord } from '#director-document/edits/mannequins'
import { objectColorPalette } from '#director-document/library/looks'
import { buildChair } from '#director-document/library/templates'
import { vector } from '#director-document/math/vectors'
import { newCameraPlan } from '#director-document/plans/plan-list'
import { emptyDirectorDocument, type DirectorDocument } from '#director-document/schema/document'
import { expectAccessible } from '#tests/support/accessibility'
import { openDirectorDesk, STAGE, type DirectorDesk } from '#tests/support/director-desk'
import { holdWrites } from '#tests/support/hold-writes'
import { outOfReach } from '#tests/support/out-of-reach'

// each has a desk of its own, so that a second try begins as the first did
let app: DirectorDesk
beforeEach(async () => {
  app = await openDirectorDesk()
  await app.page.setViewport({ width: 1000, height: 700 })
})
afterEach(async () => {
  // The errors are copied first and compared last, so that a failing comparison can't leave the
  // desk open.
  const errors = [...app.errors]
  await app[Symbol.asyncDispose]()
  expect(errors).toEqual([])
})

const actor = ({ scene }: DirectorDocument) => scene.objectList[0]!
const boxOf = async (selector: string) => (await (await app.page.waitForSelector(selector))!.boundingBox())!

/** By the gizmo's upward arrow, which stands at the feet of a mannequin that fills the view. */
async function liftActor(release = true) {
  // Focusing the actor puts its feet at a known height: 80% of the way down the free space between
  // the bars. If that space runs from y 100 to 500, the arrow is taken at 420 and pulled to 380.
  // With `release` false the button stays down, and the caller has to let it go.
  await app.use('聚焦物体')
  const [toolbar, footer] = [await boxOf('.edge.is-top'), await boxOf('.edge.is-bottom')]
  const [top, bottom] = [toolbar.y + toolbar.height + 12, footer.y - 24]
  const [x, y] = [toolbar.x + toolbar.width / 2, top + 0.8 * (bottom - top)]
  await app.page.mouse.move(x, y)
  await app.drag([x, y], [x, y - 40], release)
}

/** A small grey picture of one frame. */
const pixelsOf = (file: string, frame = 0) =>
  execFileSync('ffmpeg', [
    '-v',
    'error',
    '-i',
    file,
    '-vf',
    `select=eq(n\\,${frame}),scale=32:18,format=gray`,
    '-frames:v',
    '1',
    '-f',
    'rawvideo',
    '-',
  ])
/**
 * The mean distance in grey per pixel, on a scale of 0 to 255. Both pictures must have the same
 * size, as `pixelsOf` gives them. Here less than 3 passes for the same picture, which leaves room
 * for compression, and more than 10 for a different one.
 */
const difference = (a: Buffer, b: Buffer) =>
  a.reduce((sum, grey, at) => sum + Math.abs(grey - b[at]!), 0) / a.length

test('from an empty stage to a still and a video on the canvas', async () => {
  const { page, use, stored } = app
  await app.beginStage('road')
  // pulled wide in a larger window
  await page.evaluate(() => {
    // Together the panels ask for 900 of the window's 1000 pixels. The editor has to cut them
    // back, since the viewport must still be wider than 250. A double click on the handles then
    // brings back the normal widths, 240 for the right one.
    localStorage['quorvex.director.leftWidth'] = 480
    localStorage['quorvex.director.rightWidth'] = 420
  })
  await app.openEditor()
  await use('添加角色')
  expect((await boxOf('.viewport')).width).toBeGreaterThan(250)
  for (const handle of await page.$$('.directorDialog .resize-handle')) await handle.click({ count: 2 })
  await use('标准男性', '添加角色')
  expect((await boxOf('.right-panel')).width).toBe(240)
  await liftActor()
  await stored(document => actor(document).position.y).toBeGreaterThan(0.1)
  await app.press('Control', 'z')
  await stored(document => actor(document).position.y).toBe(0)
  await use('物体颜色')
  await page.locator('.el-color-svpanel').click()
  await app.press('Escape')
  await stored(document => actor(document).material.color).not.toBe(objectColorPalette[0])

  await use('记录机位', '添加机位', '正面特写', '添加机位', '新建动画方案')
  await app.enter('运镜总时长', 0.5)
  await use('创建运镜', '播放影片')
  // The ruler's value reaches the plan's length only when the film has played to its end.
  await page.waitForSelector('.ruler[aria-valuenow="0.5"]')
  await use('展开项目资产')
  await page.waitForFunction(() => document.querySelectorAll('.anchor-strip img').length === 2)
  await expectAccessible(page, '.directorDialog')

  await use('导出视频节点', '发送机位 1 截图到画布', '发送机位 2 截图到画布', '返回')
  const [video, first, last] = [
    await app.saved('机位运镜 2'),
    await app.saved('关键帧 1'),
    await app.saved('关键帧 2'),
  ]
  const facts = [
    '-v',
    'error',
    '-show_entries',
    'stream=codec_name,width,height,duration,nb_frames',
    '-of',
    'csv=p=0',
    video,
  ]
  // 15 frames in half a second are 30 a second, and a film from a stage of the default shape is
  // 960 by 540.
  expect(String(execFileSync('ffprobe', facts)).trim()).toBe('h264,960,540,0.500000,15')
  // The two cameras must differ clearly, or the next two checks would prove nothing. Those compare
  // the film's first frame with the first still, and frame 14, the last of 15 counted from 0, with
  // the second.
  expect(difference(pixelsOf(first), pixelsOf(last))).toBeGreaterThan(10)
  expect(difference(pixelsOf(video), pixelsOf(first))).toBeLessThan(3)
  expect(difference(pixelsOf(video, 14), pixelsOf(last))).toBeLessThan(3)
  await page.waitForSelector('.director-node img')
})

test('a drag adds only itself to an actor whom a plan has moved, and a recorded camera films', async () => {
  const { use } = app
  const document = emptyDirectorDocument()
  document.scene.objectList = [{ ...newMannequinRecord('ann'), name: 'Ann' }]
  // Ann walks from x 0 to x 3 in half a second. At the end of the film she is seen at 3, while her
  // place in the base scene is still 0.
  const frames = [0, 0.5].map(time => ({ time, position: vector(6 * time), rotation: vector() }))
  const plan = { ...newCameraPlan(document.scene.sceneConfig, 'Walk'), id: 'walk', duration: 0.5 }
  document.plans = [{ ...plan, tracks: [{ objectId: 'ann', frames }] }]
  await app.beginStage('film', document, 'film', { selectedPlanId: 'walk' })
  await app.openEditor('film')

  await use('播放影片')
  await app.page.waitForSelector('.ruler[aria-valuenow="0.5"]')
  await use('导演视角', '展开项目资产', 'Ann')
  await liftActor()
  // x has to stay 0: a drag that stored the place where she is seen would write 3. `closeTo` with
  // 0 digits allows half a unit either way, so 0 would pass for the height too, and the next check
  // asks for more than 0.1.
  await app
    .stored(({ scene }) => scene.objectList[0]!.position, 'film')
    .toMatchObject({
      x: 0,
      y: expect.closeTo(0.4, 0),
      z: 0,
    })
  expect((await app.model('film')).scene.objectList[0]!.position.y).toBeGreaterThan(0.1)

  // the picture of a saved camera, as a keyframe at the end
  await use('添加机位', '正面特写')
  await app.press('End')
  await use('镜头录帧模式', '录入此刻镜头', '镜头录帧模式', '导出视频节点', '返回')
  const film = await app.saved('Walk')
  // A camera recorded at the end must make the shot change on the way, so the first and the last
  // frame can't look alike.
  expect(difference(pixelsOf(film), pixelsOf(film, 14))).toBeGreaterThan(10)
})

test('an actor is recorded and its keyframes are edited, while the base scene stays', async () => {
  const { page, use, stored } = app
  const document = emptyDirectorDocument()
  document.scene.objectList = [{ ...newMannequinRecord('ann'), name: 'Ann' }, ...buildChair(3)]
  document.plans = [{ ...newCameraPlan(document.scene.sceneConfig, 'Walk'), id: 'walk' }]
  await app.beginStage('record', document, 'record')
  await app.openEditor('record')
  const plan = <Part>(pick: (tracks: DirectorDocument['plans'][0]['tracks']) => Part) =>
    stored(({ plans }) => pick(plans[0]!.tracks), 'record')
  // Rounded to tenths, so that keyframes at thirds can be written down: 0.667 reads as 0.7 and
  // 1.333 as 1.3.
  const times = () => plan(([body]) => body!.frames.map(({ time }) => Math.round(time * 10) / 10))

  await use('导演助手')
  await page.locator('.planContent .el-select').click()
  await page.locator('.el-select-dropdown__item::-p-text(Walk)').click()
  await page.waitForSelector('[aria-label=暂停影片]')
  // A click lands in the middle of the ruler, which is 2 seconds here. The next edit puts its
  // keyframe there.
  await page.click('.ruler')
  await use('导演视角', '项目资产', 'Ann', '角色录帧模式')
  await liftActor()
  // The first edit makes two keyframes, since the start is kept as well as the changed moment.
  await times().toEqual([0, 2])
  // A full turn ends as it began, so its two ends alone would show no movement. It gets two
  // keyframes more, at a third and two thirds of the 2 seconds.
  await app.enter('旋转 Y', 360)
  await times().toEqual([0, 0.7, 1.3, 2])
  await use('姿势')
  await page.focus('[role=slider][aria-label="头部 点头"]')
  await app.press('PageUp')
  // A joint has a track of its own beside the body's, which has no `joint`.
  await plan(tracks => tracks.map(({ joint }) => joint)).toEqual([undefined, 'head'])

  await app.idle()
  const lane = await boxOf('.lane.is-object')
  // Measured again for every drag, after the editor has come to rest, because the last keyframe
  // moves or goes in between. The lane itself stays where it is and is measured once.
  async function lastKeyframe(): Promise<[number, number]> {
    await app.idle()
    const { x, y, width } = await boxOf('.lane.is-object .keyframe:last-child')
    return [x + width / 2, y + 12]
  }
  const dragTo = async (part: number) => {
    const [x, y] = await lastKeyframe()
    await app.drag([x, y], [lane.x + lane.width * part, y])
  }
  // Three quarters of a lane that lasts 4 seconds is 3.
  await dragTo(0.75)
  await times().toEqual([0, 0.7, 1.3, 3])
  await app.idle()
  // The keyframe that was dragged keeps the focus, so the arrow key moves it, by a tenth of a
  // second.
  await app.press('ArrowLeft')
  await times().toEqual([0, 0.7, 1.3, 2.9])
  // one that goes while it is dragged leaves the others to be dragged
  await page.mouse.move(...(await lastKeyframe()))
  await page.mouse.down()
  await app.press('Delete')
  await times().toEqual([0, 0.7, 1.3])
  await page.mouse.up()
  await dragTo(0.5)
  await times().toEqual([0, 0.7, 2])
  // All the edits so far went into the plan's tracks, and the base scene is still the seeded one.
  await stored(({ scene }) => scene, 'record').toEqual(document.scene)

  // a camera that followed her keeps its framing when she goes, and undo brings all back
  await use('角色录帧模式', '添加机位', '侧面跟拍', '添加机位')
  const before = await app.model('record')
  await use('导演视角', '场景物体', 'Ann')
  await app.press('Delete')
  // The position is compared apart from the rest, as it is worked out anew when the camera no
  // longer follows and may differ by a rounding error. The other camera values must be exactly the
  // same.
  const { position, ...lens } = before.anchors![0]!.camera
  await stored(({ anchors }) => anchors![0]!.camera, 'record').toEqual({
    ...lens,
    tracking: undefined,
    position: { x: expect.closeTo(position.x), y: expect.closeTo(position.y), z: expect.closeTo(position.z) },
  })
  // The track of her body and that of her head go with her.
  await plan(tracks => tracks).toEqual([])
  await app.idle()
  await app.press('Control', 'z')
  await stored(whole => whole, 'record').toEqual(before)

  // in the first person
  await use('查看机位 1')
  await page.click('.viewport canvas')
  await app.says('WASD')
  await page.keyboard.down('Space')
  await page.waitForSelector('.anchor-strip li:not(.is-selected)')
  // Two frames pass with the key held down, so that the camera has time to rise before it is let
  // go.
  await page.evaluate(() => new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done))))
  await page.keyboard.up('Space')
  await page.mouse.wheel({ deltaY: -100 })
  await page.waitForSelector('[aria-label="焦距：40 mm"]')
  // In this mode a right click keeps the view as a new camera. It is the second one, and stands
  // higher than the first because of the space key.
  await page.mouse.down({ button: 'right' })
  await page.mouse.up({ button: 'right' })
  await stored(({ anchors }) => anchors![1]!.camera.position.y, 'record').toBeGreaterThan(position.y)
  await app.press('Escape')
  await app.says('点击画布取景')
  await use('返回')
  expect(await app.labels()).toEqual(['Stage'])
})

test('undo is for what is being typed, then for the stage, wherever somebody has pressed something', async () => {
  const { page, press } = app
  const document = emptyDirectorDocument()
  document.scene.objectList = [{ ...newMannequinRecord('ann'), name: 'Ann' }]
  await app.beginStage('undo', document)
  await app.openEditor()
  const place = (x: number) => app.stored(stage => actor(stage).position.x).toBe(x)
  // Reads what the field shows, which can differ from what is stored while somebody types.
  const shown = () => page.$eval('[aria-label="位置 X"]', field => (field as HTMLInputElement).value)
  // Waits for the last save, so that the step to be undone is already in the history.
  async function undo(...keys: 'Shift'[]) {
    await app.idle()
    await press('Control', ...keys, 'z')
  }

  await app.use('Ann')
  await app.enter('位置 X', 2)
  await place(2)
  // The 5 is typed but not entered. The first undo therefore belongs to the field, which shows 2
  // again, and only the second reaches the stage and brings the actor back to 0.
  await page.keyboard.type('5')
  await undo()
  expect(await shown()).toBe('2')
  await undo()
  await place(0)
  // Clicking the ruler takes the focus out of the field, and redo has to work from there too.
  await page.click('.ruler')
  await undo('Shift')
  await place(2)
  await app.idle()
  await page.click('.objectProperties .el-slider')
  const size = () => app.stored(stage => actor(stage).scale!.scaleX)
  await size().toBeGreaterThan(1)
  // two quick presses are two steps
  await undo()
  // Pressed directly, as `undo()` would wait for the first step to finish. One press takes back
  // the size, the other the position.
  await press('Control', 'z')
  await size().toBe(1)
  await place(0)
})

test('number after number, step after step and a press count while the stage saves, and no actor goes', async () => {
  const { page, press } = app
  const document = emptyDirectorDocument()
  document.scene.objectList = [{ ...newMannequinRecord('ann'), name: 'Ann' }]
  const frames = [0, 1, 2, 3].map(time => ({ time, position: vector(), rotation: vector() }))
  const walk = { ...newCameraPlan(document.scene.sceneConfig, 'Walk'), id: 'walk' }
  document.plans = [{ ...walk, tracks: [{ objectId: 'ann', frames }] }]
  await app.beginStage('numbers', document, STAGE, { selectedPlanId: 'walk' })
  await app.openEditor()
  const steps = async () => {
    for (let step = 0; step < 5; step++) await press('ArrowUp')
  }
  const plan = <Part>(pick: (plan: DirectorDocument['plans'][0]) => Part) =>
    app.stored(({ plans }) => pick(plans[0]!))
  const times = () => plan(({ tracks }) => tracks[0]!.frames.map(({ time }) => time))

  await app.use('展开项目资产', 'Ann')
  await page.locator('[aria-label="位置 X"]').click({ count: 3 })
  // From here on writes wait until the function behind `save` is called. Five steps fall before
  // that and five after it, and ten steps of 0.1 must come to exactly 1.
  let save = await holdWrites(page)
  await steps()
  await save.evaluate(go => go())
  await steps()
  await app.stored(stage => actor(stage).position.x).toBe(1)

  await app.use('角色录帧模式')
  await page.locator('.objectProperties [aria-label="位置 X"]').click({ count: 3 })
  save = await holdWrites(page)
  // Goes through the fields during one held save: 2 for x, 13 corrected to 1 for y, 3 for z. The
  // last Tab reaches the rotation about x, where five steps of 5 degrees make 25.
  for (const key of ['2', 'Tab', '1', '3', 'Backspace', 'Tab', '3', 'Tab'] as const) await press(key)
  await steps()
  await save.evaluate(go => go())
  await plan(({ tracks }) => tracks[0]!.frames[0]).toMatchObject({
    position: vector(2, 1, 3),
    rotation: { x: expect.closeTo((25 * Math.PI) / 180) },
  })
  await app.idle()
  await page.focus('.objectProperties [role=slider]')
  save = await holdWrites(page)
  await steps()
  await save.evaluate(go => go())
  // Five steps of 0.01 on the slider, set on all three axes.
  await plan(({ tracks }) => tracks[0]!.frames[0]!.scale).toEqual(vector(1.05, 1.05, 1.05))

  await app.idle()
  await page.locator('.lane.is-object .keyframe:last-child').click()
  await press('Delete')
  await times().toEqual([0, 1, 2])
  await app.idle()
  await page.locator('.lane.is-object .keyframe:last-child').click()
  await app.use('删除关键帧')
  await times().toEqual([0, 1])
  await app.idle()
  // With the keyframe gone, another Delete must not fall through to the selected actor. The count
  // of objects near the end checks this.
  await press('Delete')

  // Types a length without leaving the field, then presses a button. The press itself ends the
  // typing and starts a save, which disables the button before the mouse is let go. The editor has
  // to remember the press and carry it out once the save is through.
  const pressAfterLength = async (length: string, button: string) => {
    await app.idle()
    await page.locator('[aria-label="动画总时长"]').click({ count: 3 })
    save = await holdWrites(page)
    await page.keyboard.type(length)
    const { x, y } = await boxOf(button)
    await page.mouse.move(x + 9, y + 9)
    await page.mouse.down()
    await page.waitForSelector(`${button}:disabled`)
    await page.mouse.up()
  }
  // who does something else meanwhile no longer means it
  await pressAfterLength('0.7', '[aria-label="删除物体"]')
  // Escape takes back the remembered press on delete. The typed length is saved even so.
  await press('Escape')
  await save.evaluate(go => go())
  await plan(({ duration }) => duration).toBe(0.7)
  await pressAfterLength('0.5', '.exportVideoButton')
  await save.evaluate(go => go())
  await app.saved('Walk')
  await plan(({ duration }) => duration).toBe(0.5)
  // Neither the Delete key after the last keyframe nor the abandoned press on the delete button
  // has removed the actor.
  await app.stored(({ scene }) => scene.objectList.length).toBe(1)

  await app.idle()
  await page.locator('.objectProperties [aria-label="位置 X"]').click({ count: 3 })
  save = await holdWrites(page)
  // The 6 is still being typed when the editor is left during a held save, and it must be stored
  // along with the 5.
  for (const key of ['5', 'Tab', '6'] as const) await press(key)
  await page.click('.editor-header button')
  await save.evaluate(go => go())
  await plan(({ tracks }) => tracks[0]!.frames.map(({ position }) => position)).toContainEqual(
    expect.objectContaining({ x: 5, y: 6 }),
  )
})

test('an agent takes neither the actor in somebody’s hand, nor a number that is typed, nor the selection', async () => {
  const { page, press } = app
  const document = emptyDirectorDocument()
  document.scene.objectList = [{ ...newMannequinRecord('ann'), name: 'Ann' }]
  await app.beginStage('held', document)
  await app.openEditor()
  const add = () => app.call(STAGE, 'addDirectorMannequin')

  await app.use('Ann')
  await app.page.locator('[aria-label="位置 X"]').click()
  await page.keyboard.type('1.2')
  await expect(add()).rejects.toThrow('手动操作')
  // The refused call has left the field alone, so the typing goes on where it stopped: 1.2 and 345
  // make 1.2345.
  await page.keyboard.type('345\n')
  await app.stored(stage => actor(stage).position.x).toBe(1.2345)
  // The actor is now held in mid-drag, and the agent is refused until the mouse button is let go.
  await liftActor(false)
  await expect(add()).rejects.toThrow('手动操作')
  await page.mouse.up()
  await app.stored(stage => actor(stage).position.y).toBeGreaterThan(0.1)
  await add()
  await app.idle()
  // Delete removes what is selected. Ann goes and the agent's mannequin stays, so adding it did
  // not move the selection.
  await press('Delete')
  await app
    .stored(({ scene }) => scene.objectList.map(({ name }) => name))
    .toEqual([expect.not.stringMatching('Ann')])
})

test('small windows hold the whole header, also with large text and long words', async () => {
  const { page } = app
  const stage = emptyDirectorDocument()
  stage.plans = ['First', 'Second'].map(name => ({
    ...newCameraPlan(stage.scene.sceneConfig, name),
    id: name,
  }))
  await app.beginStage('small', stage, 'small', { selectedPlanId: 'First' })
  await app.openEditor('small')
  // as in Russian
  await page.$$eval('.editor-header .option-group > *', ([blocking, previz]) => {
    blocking!.textContent = 'Постановка сцены'
    previz!.textContent = 'Превизуализация'
  })
  for (const fontSize of ['100%', '125%'])
    for (const width of [900, 1024]) {
      await page.setViewport({ width, height: 600 })
      await page.evaluate(size => (document.documentElement.style.fontSize = size), fontSize)
      // The list names header buttons that can't be reached, and must be empty. The message tells
      // which of the four pairs of width and text size has failed.
      expect(await outOfReach(page, '.editor-header button'), `${width} ${fontSize}`).toEqual([])
    }
  await page.evaluate(() => (document.documentElement.style.fontSize = ''))

  // With the chosen plan deleted, the editor has to go on to the one that is left, and show its
  // name.
  await app.use('删除当前方案')
  await page.waitForSelector('.timeline-header .name input')
  expect(await page.$eval('.timeline-header .name input', field => (field as HTMLInputElement).value)).toBe(
    'Second',
  )
})
