import { execFileSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import type { JsonRecord } from '#contracts/json'
import { newMannequinRecord } from '#director-document/edits/mannequins'
import { libraryBox } from '#director-document/library/templates'
import { vector, type Vector } from '#director-document/math/vectors'
import { newCameraPlan } from '#director-document/plans/plan-list'
import { emptyDirectorDocument } from '#director-document/schema/document'
import { openDirectorDesk, type DirectorDesk } from '#tests/support/director-desk'

let app: DirectorDesk
beforeAll(async () => {
  app = await openDirectorDesk()
  await app.page.setViewport({ width: 1200, height: 800 })
})
afterEach(() => expect(app.errors.splice(0)).toEqual([]))
afterAll(() => app[Symbol.asyncDispose]())

/** How far two pictures may differ, one of which is small and packed. */
const SAME = 3

/** Small and grey. */
function pixelsOf(file: string) {
  const scaled = [
    '-vf',
    'crop=iw*0.98:ih*0.98,scale=48:27,format=gray',
    '-frames:v',
    '1',
    '-f',
    'rawvideo',
    '-',
  ]
  return execFileSync('ffmpeg', ['-v', 'error', '-i', file, ...scaled])
}
const difference = (a: Buffer, b: Buffer) =>
  a.reduce((sum, grey, at) => sum + Math.abs(grey - b[at]!), 0) / a.length

/** The picture that a press adds to the canvas. */
async function taken(press: () => Promise<unknown>) {
  const pictures = async () =>
    (await app.nodes()).flatMap(({ data }) =>
      Object.values(data?.outputs ?? {}).map(({ value }) => value.url as string),
    )
  const before = await pictures()
  await press()
  const added = async () => (await pictures()).filter(path => !before.includes(path))
  await expect.poll(added).toHaveLength(1)
  return pixelsOf(await app.fetchFile((await added())[0]!))
}

/** The large picture as it is drawn next, without what lies over it. */
async function large() {
  await app.page.evaluate(async () => {
    for (const cover of document.querySelectorAll<HTMLElement>('.viewport .edge, .el-message'))
      cover.style.opacity = '0'
    for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame)
  })
  const path = app.at('large.png') as `${string}.png`
  await (await app.page.waitForSelector('.viewport canvas'))!.screenshot({ path })
  return pixelsOf(path)
}

/** The picture of a saved camera in the strip. */
async function small(place: number) {
  const picture = await app.page.waitForSelector(`.anchor-strip li:nth-child(${place}) img`)
  const url = await picture!.evaluate(image => (image as HTMLImageElement).src)
  writeFileSync(app.at('small.jpg'), Buffer.from(url.split(',')[1]!, 'base64'))
  return pixelsOf(app.at('small.jpg'))
}

test('each button takes the picture that the editor shows', async () => {
  const { page, use } = app
  const document = emptyDirectorDocument()
  const view = (position: Vector) => ({
    camera: { position, fov: 40, near: 0.1, far: 1000 },
    controls: { target: vector(0, 1) },
  })
  document.scene.objectList = [{ ...newMannequinRecord('ann'), name: 'Ann' }]
  document.anchors = [
    { ...view(vector(0, 1, 4)), id: 'front', name: 'Front', time: 0 },
    { ...view(vector(0, 6, 1)), id: 'above', name: 'Above', time: 0 },
  ]
  const frames = [-1, 1].map((x, index) => ({ time: index / 2, position: vector(x), rotation: vector() }))
  const plan = { ...newCameraPlan(view(vector(6, 1, 6)), 'Walk', 0.5), id: 'walk' }
  document.plans = [{ ...plan, tracks: [{ objectId: 'ann', frames }] }]
  const data = { selectedPlanId: 'walk', sceneSettings: { labelsVisible: false } }
  await app.beginStage('stills', document, 'stills', data)
  await app.openEditor('stills')
  const agent = (name: string, args: JsonRecord) => app.call('stills', name, args)
  const seek = (time: number) => agent('controlDirectorView', { action: 'seek', time })
  const [shot, still] = [() => use('截取当前视窗'), () => use('导出机位截图')]

  // looked through, with the playhead elsewhere
  await use('查看机位 1')
  await seek(0.5)
  const frontAtEnd = await large()
  expect(difference(await taken(shot), frontAtEnd)).toBeLessThan(SAME)
  expect(difference(await taken(still), frontAtEnd)).toBeLessThan(SAME)
  const front = await small(1)
  expect(difference(front, frontAtEnd)).toBeGreaterThan(2 * SAME)
  expect(difference(await taken(() => use('发送机位 1 截图到画布')), front)).toBeLessThan(SAME)

  // moved
  await page.mouse.move(500, 300)
  await page.mouse.wheel({ deltaY: -100 })
  await page.waitForSelector('.anchor-strip li:not(.is-selected)')
  for (let notch = 0; notch < 6; notch++) await page.mouse.wheel({ deltaY: -100 })
  const closer = await large()
  expect(difference(closer, frontAtEnd)).toBeGreaterThan(2 * SAME)
  expect(difference(await taken(shot), closer)).toBeLessThan(SAME)
  expect(difference(await taken(still), closer)).toBeLessThan(SAME)

  // chosen beside the stage, while another one films
  await use('查看机位 1', '导演视角')
  await agent('controlDirectorView', { action: 'selectAnchor', anchorId: 'above' })
  await seek(0.5)
  const [shotFromAbove, fromAbove] = [await taken(shot), await taken(still)]
  const film = await taken(() => agent('exportDirectorVideo', {}))
  await use('查看机位 2')
  await seek(0.5)
  const aboveAtEnd = await large()
  expect(difference(shotFromAbove, aboveAtEnd)).toBeLessThan(SAME)
  expect(difference(fromAbove, aboveAtEnd)).toBeLessThan(SAME)
  const ownTime = await taken(() => agent('exportDirectorImage', { anchorId: 'above' }))
  for (const begin of [ownTime, film]) expect(difference(begin, await small(2))).toBeLessThan(SAME)

  // nothing chosen: the picture is the one that would be recorded
  await use('导演视角')
  await page.mouse.click(100, 500)
  await page.waitForSelector('.anchor-strip li:not(.is-selected):nth-child(2)')
  const around = await taken(shot)
  await use('记录机位')
  expect(difference(around, await small(3))).toBeLessThan(SAME)
})

test('the picture of a scene whose camera nobody has chosen shows what there is', async () => {
  const document = emptyDirectorDocument()
  const box = { ...libraryBox('far away', [150, 2, -90], [4, 4, 4], '#ffffff'), halvixId: 'box' }
  document.scene.objectList = [box]
  await app.beginStage('far', document, 'far')
  const brightest = async () => Math.max(...(await taken(() => app.call('far', 'exportDirectorImage'))))
  expect(await brightest()).toBeGreaterThan(150)
  await app.openEditor('far')
  await app.use('机位视角')
  expect(Math.max(...(await large()))).toBeGreaterThan(150)
  await app.use('返回')

  const { camera } = document.scene.sceneConfig
  document.scene.sceneConfig.camera = { ...camera, fov: 54 }
  await app.beginStage('chosen', document, 'chosen')
  const kept = await taken(() => app.call('chosen', 'exportDirectorImage'))
  expect(Math.max(...kept)).toBeLessThan(100)
})

test('agents read where the camera of the picture stands, and it stays there when they change its lens', async () => {
  const document = emptyDirectorDocument()
  const actor = (id: string, x: number) => ({ ...newMannequinRecord(id), position: vector(x) })
  document.scene.objectList = [actor('ann', 0), actor('ben', 6)]
  await app.beginStage('lens', document, 'lens')
  const agent = (name: string, args: JsonRecord = {}) => app.call('lens', name, args)
  async function pictured() {
    const { camera } = (await agent('inspectScene', { timestamps: [0] })).summary.samples[0]
    const { shownView } = await agent('readDirector')
    for (const axis of ['x', 'y', 'z'])
      expect(shownView.camera.position[axis]).toBeCloseTo(camera.position[axis], 5)
    return camera
  }
  const edit = (op: 'add' | 'replace', path: string, value: unknown) =>
    agent('editDirector', {
      operations: [{ section: 'scene', op, path: ['sceneConfig', 'camera', path], value }],
    })

  const before = await pictured()
  expect(await edit('replace', 'fov', 60)).toMatchObject({ saved: true })
  expect(await pictured()).toEqual({ ...before, fov: 60 })

  const follow = { objectId: 'ben', point: 'root', offset: vector(0, 1, 5) }
  expect(await edit('add', 'tracking', { follow })).toMatchObject({ saved: true })
  expect((await pictured()).position).toEqual({ x: 6, y: 1, z: 5 })
})
