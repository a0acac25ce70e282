/*
 * Follows a stage's files through upload, export, sharing, copying and deletion, and a video
 * export through the sudden end of the app. The first test offers broken files before sound ones,
 * then uses the exported chair as its own upload, so its steps build on each other and can't be
 * reordered. The second starts the app twice on one desk: the first run leaves an export
 * unfinished, the second has to complete it. Both begin with a chair and a plan that holds the
 * camera still.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { buildChair } from '#director-document/library/templates'
import { newCameraPlan } from '#director-document/plans/plan-list'
import { emptyDirectorDocument } from '#director-document/schema/document'
import { makeMedia } from '#media-core/testing/media'
import { openDirectorDesk, STAGE, type DirectorDesk } from '#tests/support/director-desk'
import { openServer } from '#tests/support/open-server'

// each has a desk of its own, so that a second try begins as the first did
let app: DirectorDesk
beforeEach(async () => {
  app = await openDirectorDesk()
  await app.page.setViewport({ width: 1000, height: 700 })
})
afterEach(() => app[Symbol.asyncDispose]())

/**
 * The plan has a fixed id to be selected by, and a name that the exported video carries on the
 * canvas. The chair has six parts, so the first object added to it gets index 6.
 */
function chairAndPlan(duration: number) {
  const document = emptyDirectorDocument()
  document.scene.objectList = buildChair()
  document.plans = [{ ...newCameraPlan(document.scene.sceneConfig, 'Hold', duration), id: 'hold' }]
  return document
}

/**
 * Builds the smallest GLB: a header of 12 bytes, then one JSON chunk. The twelve `#` hold the
 * place of three numbers at offsets 4, 8 and 12: the version, the whole length and the chunk's
 * length. Text padded to 400 gives 2, 420 and 400. The spaces also keep the chunk a multiple of 4,
 * as the format asks. Lengths are counted in characters, so the JSON must stay ASCII.
 */
function glbOf(json: object) {
  const text = JSON.stringify(json).padEnd(400)
  const head = Buffer.from('glTF############JSON')
  for (const [at, number] of [2, 20 + text.length, text.length].entries())
    head.writeUInt32LE(number, 4 + at * 4)
  return Buffer.concat([head, Buffer.from(text)])
}

async function give(name: string, ...buttons: string[]) {
  // The wait for the chooser has to begin before the click that opens it, so both start together.
  const [chooser] = await Promise.all([app.page.waitForFileChooser(), app.use(...buttons)])
  await chooser.accept([app.at(name)])
}

test('models and panoramas come in only when they are sound, and go with copies and previews', async () => {
  const { page, use, stored, says, at } = app
  // Counts the requests that reach a server outside the desk. `foreign.glb` names it as the place
  // of its buffer, and the count has to stay 0.
  let asked = 0
  await using stranger = createServer((_, response) => response.end(String(++asked)))
  const uri = `${await openServer(stranger)}/a.bin`
  writeFileSync(at('text.glb'), 'only words')
  writeFileSync(at('foreign.glb'), glbOf({ asset: { version: '2.0' }, buffers: [{ uri, byteLength: 1 }] }))
  writeFileSync(at('empty.glb'), glbOf({ asset: { version: '2.0' } }))
  for (const size of ['400x210', '400x200'])
    makeMedia(at(`${size}.png`), `testsrc2=s=${size}`, ['-frames:v', '1'])

  await app.beginStage('files', chairAndPlan(1))
  await app.openEditor()
  await give('text.glb', '布景库', '上传素材')
  await says('无法读取这个 GLB 模型')
  await give('foreign.glb', '上传素材')
  await says('模型引用了外部文件')
  await give('empty.glb', '上传素材')
  await says('没有可见的物体')
  await give('400x210.png', '上传')
  await says('全景图需要 2:1 比例')
  // None of the four refused files has been stored: the stage's folder holds its model and nothing
  // else.
  expect([asked, await app.assets()]).toEqual([0, [`assets/${STAGE}/model.json`]])

  await give('400x200.png', '上传')
  await says('移除全景背景')
  await use('导出', '3D 资产', '下载')
  const download = join(app.desk.downloads, '未命名导演场景.glb')
  await expect.poll(() => existsSync(download)).toBe(true)
  // The capital extension is on purpose: it has to be accepted, and cut off from the name that the
  // object gets.
  writeFileSync(at('Seat.GLB'), readFileSync(download))
  await give('Seat.GLB', '上传素材')
  await stored(({ scene }) => scene.objectList[6]).toMatchObject({ name: 'Seat', objType: 'external' })

  // a link shows the stage as it is, in a window that can only read
  await use('预览', '复制链接')
  const link = await page.$eval('[aria-label=分享链接]', field => (field as HTMLInputElement).value)
  const address = link.replace('/?directorShare=', '/api/imagine/director/shares/')
  // Node's `fetch` carries none of the browser's cookies, so the address of a share gives nothing
  // to somebody who isn't signed in.
  expect((await fetch(address)).status).toBe(401)
  // The window is found by its address. A preview still open from before would match as well, so
  // each is closed after use.
  async function openPreview(ask: () => Promise<void>) {
    await ask()
    return (await (await page.browser().waitForTarget(target => target.url() === link)).page())!
  }
  const preview = await openPreview(() => use('打开预览'))
  await preview.locator('.share-stage .controls > button').click()
  await preview.waitForSelector('::-p-text(00:01.00 / 00:01.00)')
  await preview.waitForFunction(() =>
    performance.getEntriesByType('resource').some(({ name }) => /shares\/.*\/assets\//.test(name)),
  )
  expect(await preview.$('[role=alert]')).toBeNull()
  // What the share answers must not show where the stage keeps its files, though the preview has
  // just loaded them through the share's own address.
  expect(await preview.evaluate(async address => (await fetch(address)).text(), address)).not.toContain(
    'assets/',
  )
  await preview.close()
  await app.press('Escape')
  await use('复制物体')
  // Six parts, the uploaded seat and its copy make 8. The change must be saved before the link is
  // opened again, since it is what ends the share.
  await stored(({ scene }) => scene.objectList).toHaveLength(8)
  const later = await openPreview(() => page.evaluate(link => void open(link), link))
  await later.waitForSelector('::-p-text(分享已失效或场景已更新)')
  await later.close()

  await use('返回')
  await page.click('.node-head')
  await app.press('Control', 'd')
  // The copy counts as ready once it has a model path, not when its node appears.
  const findCopy = async () => (await app.nodes()).find(({ id, data }) => id !== STAGE && data?.modelPath)
  await expect.poll(findCopy).toBeDefined()
  const { id, data } = (await findCopy())!
  const ownFile = expect.stringContaining(`assets/${id}/`)
  expect([data!.panorama, (await app.model(id)).scene.objectList[7]]).toMatchObject([
    { url: ownFile },
    { assetPath: ownFile },
  ])
  // With the original deleted, the copy still opens without page errors, because its panorama and
  // model lie in its own folder.
  await app.openEditor(STAGE)
  await use('项目菜单')
  await page.locator('::-p-text(删除当前导演场景)').click()
  await expect.poll(app.labels).toHaveLength(1)
  await app.openEditor(id)
  await use('返回')
  expect(app.errors).toEqual([])
})

test('an export that a crash has ended is finished afterwards, with its own plan', async () => {
  await app.beginStage('crash', chairAndPlan(1), 'crash', { selectedPlanId: 'hold', aspectRatio: '9:16' })
  await app.openEditor('crash')
  // the export has its job, and gets no further
  await app.page.evaluate(() => (VideoEncoder.isConfigSupported = () => new Promise(() => {})))
  await app.page.locator('.exportVideoButton').click()
  await expect.poll(app.labels).toContain('Hold')
  await app.page.locator('.editor-header button').click()
  await app.press('Control', 'z')
  await app.says('节点正在处理任务') // undone, it would end without a word
  // The app ends while the job is open. The encoder that never answers was only patched into this
  // page, so the next start has a working one.
  await app.desk.endApps()

  const { page } = await app.desk.start({ settings: { page: '/?canvas' } })
  // the page's storage wasn't written either
  await page.locator('button::-p-text(crash)').click()
  await page.evaluate(() => (localStorage['quorvex.director3dTour'] = 'true'))
  await page.locator('[data-id=crash] .card').click()
  await page.locator('.editor-header button:enabled::-p-text(场景调度)').click()
  await page.locator('.retry button').click()
  await page.waitForSelector('::-p-text(视频已导出到画布)')
  await page.waitForSelector('.retry', { hidden: true })
  await page.locator('.editor-header button').click()
  // A width of 540 comes from the 9:16 ratio and the length of 1 second from the plan `Hold`, so
  // the finished video follows the settings with which the export began.
  await page.waitForFunction(() =>
    [...document.querySelectorAll('video')].some(
      ({ videoWidth, duration }) => videoWidth === 540 && duration === 1,
    ),
  )
  expect(await page.$$eval('.vue-flow__node', nodes => nodes.length)).toBe(2) // none still waits
})
