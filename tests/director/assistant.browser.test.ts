/*
 * Leads the director's assistant and its agent functions through a real browser page, and checks
 * both what they answer and what the stage has saved. One desk serves the whole file, so the tests
 * share a page, an account and a canvas, and stay apart by giving their stages different ids.
 * Calls go through the page's conversation as `node:` tools. The assistant itself follows scripts,
 * where a `!call` line names a tool with its arguments and a `!say` line gives its words. Page
 * errors gather in one list, which is checked and emptied after each test.
 */
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { VIDEO_REVIEW_CONTENT } from '#contracts/agent/tool-definition'
import type { JsonRecord } from '#contracts/json'
import { cameraPoseAt } from '#director-document/camera/camera-pose'
import { offsetObjects } from '#director-document/edits/assemblies'
import { newMannequinRecord } from '#director-document/edits/mannequins'
import { applyPosePreset } from '#director-document/library/poses'
import {
  buildPropTemplate,
  buildScenePreset,
  libraryBox,
  scenePresets,
} from '#director-document/library/templates'
import { vector } from '#director-document/math/vectors'
import { emptyDirectorDocument } from '#director-document/schema/document'
import { mannequinBodyTypeIds } from '#director-document/schema/mannequin'
import type { SceneObject } from '#director-document/schema/scene'
import { directorPreviewContent } from '#media-core/agent-tools/director-preview'
import { expectAccessible } from '#tests/support/accessibility'
import { openDirectorDesk, STAGE, type DirectorDesk } from '#tests/support/director-desk'
import { directorScripts } from '#tools/local-cloud/text/director'

let app: DirectorDesk
beforeAll(async () => {
  app = await openDirectorDesk()
  await app.signIn()
  // the desk finds the last canvas under the first account that it sees
  await app.page.evaluate(() =>
    Object.keys(localStorage).forEach(key => key.includes('canvas.active') && localStorage.removeItem(key)),
  )
  await app.open()
  await app.page.setViewport({ width: 1000, height: 700 })
})
// `splice(0)` empties the list while it hands it over. The desk is shared, so with a plain read
// one error would fail the later tests too.
afterEach(() => expect(app.errors.splice(0)).toEqual([]))
afterAll(async () => {
  await app[Symbol.asyncDispose]()
})

/**
 * Takes the node first and the function second, so that a test binds its stage once. The names are
 * given without `node:`, which is added here.
 */
const functionsOf =
  (nodeId: string) =>
  (name: string, args: JsonRecord = {}) =>
    app.conversation()('nodeTools', { nodeId, name: `node:${name}`, args })

/**
 * `:last-child` ties the wait to the newest run. Without it, an older run in the same state would
 * answer at once.
 */
const lastRun = (state: string) => app.page.waitForSelector(`.run.is-${state}:last-child`)
const textOf = async (run: ReturnType<typeof lastRun>) => (await run)!.evaluate(row => row.textContent)

test('the assistant saves what it has looked at as one step, and nothing else', async () => {
  const call = functionsOf(STAGE)
  // The lines become the stage's prompt, and the real send button is pressed. The wait for idle
  // lets the prompt settle first, and the selector also passes over a button that is enabled but
  // marked `aria-disabled`.
  async function send(lines: string[]) {
    await call('setDirectorPrompt', { text: lines.join('\n') })
    await app.idle()
    await app.page.locator('.chatFooter .send-button:enabled:not([aria-disabled])').click()
  }
  await app.beginStage('assistant')
  await app.openEditor()

  await send(directorScripts.scene)
  expect(await textOf(lastRun('succeeded'))).toContain('场景已更新')
  const built = await app.model()
  expect([built.scene.objectList.length, built.anchors?.length]).toEqual([12, 1])
  await expectAccessible(app.page, '.assistant-panel')

  // This script changes the stage and ends without looking at it. The run has to fail with the
  // message that the latest change has not been checked in the picture, and the prompt stays in
  // place to be sent again.
  const unseen = ['!call addStageAsset {"kind":"prop","presetId":"box"}', '!say Done.']
  await send(unseen)
  expect(await textOf(lastRun('failed'))).toContain('最新修改尚未完成画面检查')
  expect(await call('readDirector', { section: 'prompt' })).toMatchObject({ prompt: unseen.join('\n') })
  await send(['!fail 402', '!say Done.'])
  await app.page.waitForSelector('.run.is-failed ::-p-text(积分不足)')

  // The same change, then a long pause, so that the run is still open while the next lines work.
  // Waiting for a first step puts the refused edit and the stop in the middle of the run.
  await call('setDirectorPrompt', { text: `${unseen[0]}\n!slow 60\n!say Late.` })
  await app.page.locator('.chatFooter .send-button:enabled:not([aria-disabled])').click()
  await app.page.waitForSelector('.run.is-running .steps > *')
  await expect(call('addDirectorMannequin')).rejects.toThrow('导演台正在生成或导出')
  expect(await call('stopDirectorTask')).toMatchObject({ stopped: true })
  await lastRun('cancelled')

  // Somebody who has scrolled up to read stays there: the place in the list and the button to the
  // latest run both outlast a change of tabs.
  await app.page.$eval('.runs', list => list.scrollTo(0, 0))
  await app.page.waitForSelector('.latest')
  await app.use('项目资产', '导演助手')
  await app.page.waitForSelector('.latest')
  expect(await app.page.$eval('.runs', ({ scrollTop }) => scrollTop)).toBe(0)
  // Two failed runs and a cancelled one have gone by since `built` was read, and none of them has
  // left anything on the stage.
  expect(await app.model()).toEqual(built)

  // One undo takes back the whole scene script, and nothing is left to undo. So its many calls
  // made one step, and the runs that came to nothing made none.
  expect(await call('restoreDirectorHistory', { direction: 'undo' })).toMatchObject({
    changed: true,
    canUndo: false,
  })
  // A run that an agent starts brings its own instruction, and must not write over the words in
  // the prompt field.
  await call('setDirectorPrompt', { text: 'What the user is writing' })
  const { planId } = await call('runDirector', {
    mode: 'animation',
    instruction: directorScripts.animation.join('\n'),
  })
  expect(await call('readDirector', { section: 'prompt' })).toMatchObject({
    prompt: 'What the user is writing',
  })
  await app
    .stored(({ scene, plans }) => [scene.objectList.length, plans.map(({ id }) => id)])
    .toEqual([1, [planId]])
  await app.idle()
  expect(await call('controlDirectorView', { action: 'seek', time: 3 })).toMatchObject({
    time: 3,
    sampledState: { objects: [{ position: { z: 6 } }] },
  })
})

test('every set and every body on every seat passes, and no run answers for a collision that was there', async () => {
  const call = functionsOf('seats')
  const document = emptyDirectorDocument()
  const { objectList } = document.scene
  // Seats stand 3 apart, a row for chairs and a row for sofas, so that no pair touches its
  // neighbour. The third body type on a sofa, for example, is at (6, 0, 3). Seat and body get the
  // same spot, and the sitting pose has to fit the one to the other.
  for (const [row, seat] of ['chair', 'sofa'].entries()) {
    for (const [place, bodyType] of mannequinBodyTypeIds.entries()) {
      const spot = vector(place * 3, 0, row * 3)
      const body = { ...newMannequinRecord(`${seat} ${bodyType}`), bodyType, position: spot }
      objectList.push(...offsetObjects(buildPropTemplate(seat), spot), applyPosePreset(body, 'sit'))
    }
  }
  for (const [place, { id }] of scenePresets.entries())
    objectList.push(...offsetObjects(buildScenePreset(id), vector(place * 12, 0, 20)))
  // The one collision that is meant: a mannequin standing at the very place of a table.
  const inTable = { ...newMannequinRecord('in table'), position: vector(0, 0, -6) }
  objectList.push(...offsetObjects(buildPropTemplate('table'), inTable.position), inTable)
  await app.beginStage('seats', document, 'seats')
  const { checks, summary } = await call('inspectScene', { timestamps: [0] })
  expect(JSON.stringify(summary).length).toBeLessThan(130_000)
  // `toMatchObject` also compares the length of an array, so this allows exactly one error in the
  // whole scene. Issues of lower severity are filtered out and may occur.
  expect(checks.issues.filter(({ severity }: { severity: string }) => severity === 'error')).toMatchObject([
    { code: 'penetration', objectIds: [expect.anything(), 'in table'] },
  ])

  // The lines are followed by an inspection and a closing word, so a run is not refused merely for
  // leaving its change unseen.
  const run = (...lines: string[]) =>
    call('runDirector', {
      mode: 'scene',
      instruction: [...lines, '!call inspectDocument {"timestamps":[0]}', '!say Done.'].join('\n'),
    })
  // The mannequin is still in the table, yet a change of light goes through, because the run did
  // not cause that collision.
  expect(await run('!call editStage {"lightingPreset":"月光"}')).toMatchObject({ ok: true, changed: true })
  // The sets stand at z 20, so z 17 brings the sitting body up against the first of them. Emptying
  // the list of subjects in the same run does not excuse the new collision.
  const inWall = { section: 'scene', objectId: 'chair slim', op: 'replace', path: ['position'] }
  const operations = [{ ...inWall, value: vector(0, 0, 17) }]
  const moved = `!call editDocument ${JSON.stringify({ operations })}`
  const unseen = '!call setDirectorRequirements {"subjectObjectIds":[]}'
  await expect(run(moved, unseen)).rejects.toThrow('发生穿插')
})

test('agents measure a scene whose truth is known, and a move through a wall is refused', async () => {
  const call = functionsOf('known')
  const box = (halvixId: string, ...shape: [Triple, Triple]): SceneObject => ({
    ...libraryBox(halvixId, ...shape),
    halvixId,
  })
  type Triple = [number, number, number]
  const document = emptyDirectorDocument()
  // The camera looks straight along z at x 0, and `screen` spans x 0 to 1 in front of `half`,
  // which spans -0.5 to 0.5. So the right half of the box is hidden, and the fraction to be
  // measured is 0.5.
  document.scene.sceneConfig.camera.position = vector(0, 0.5, 5)
  document.scene.sceneConfig.controls.target = vector(0, 0.5, 0)
  document.scene.objectList = [
    box('half', [0, 0.5, 0], [1, 1, 1]),
    box('screen', [0.5, 0.7, 2], [1, 1.4, 0.1]),
    box('lower', [-3, 0.5, 0], [1, 1, 1]),
    box('upper', [-3, 1.3, 0], [0.6, 0.6, 0.6]),
    { ...box('core', [-3, 0.5, 0], [1, 1, 1]), objType: 'sphere', geometry: { radius: 0.2 } },
    box('floating', [3, 2, -2], [0.5, 0.5, 0.5]),
    { ...newMannequinRecord('actor'), position: vector(20) },
    box('wall', [24, 2, 0], [2, 4, 2]),
  ]
  await app.beginStage('known', document, 'known')

  const requirements = { subjectObjectIds: ['half', 'actor'], groundedObjectIds: ['upper', 'floating'] }
  const report = await call('inspectScene', { timestamps: [0], requirements })
  const { objects, intersections } = report.summary.samples[0]
  expect(objects[0].visibility.occludedFraction).toBeCloseTo(0.5, 1)
  // `lower` ends at y 1, where `upper` begins (1.3 - 0.3), so they touch without a collision.
  // `core`, with a radius of 0.2, lies wholly inside `lower`: no surfaces cross, and it must be
  // found all the same.
  expect(intersections).toMatchObject([
    { objectIds: ['lower', 'upper'], touching: true, confirmed: false },
    { objectIds: ['lower', 'core'], surfaceCrossing: false, confirmed: true },
  ])
  expect(report.checks.issues).toMatchObject([
    { code: 'outOfFrame', objectIds: ['actor'] },
    { code: 'penetration', severity: 'error' },
    { code: 'groundGap', objectIds: ['upper'], severity: 'warning' },
    { code: 'groundGap', objectIds: ['floating'], severity: 'error' },
  ])
  expect(directorPreviewContent(report)[VIDEO_REVIEW_CONTENT]).toContainEqual(
    expect.objectContaining({ mimeType: 'image/jpeg' }),
  )

  // At x -3 the actor would stand inside `lower`. The edit is answered with `saved: false` instead
  // of an exception, and the scene stays as it was.
  const moved = (x: number) => ({
    operations: [{ section: 'scene', objectId: 'actor', op: 'replace', path: ['position', 'x'], value: x }],
  })
  expect(await call('editDirector', moved(-3))).toMatchObject({ saved: false, originalScenePreserved: true })
  expect(
    await call('editDirector', {
      operations: [{ section: 'scene', objectId: 'core', op: 'remove', path: [] }],
    }),
  ).toMatchObject({ saved: true, planId: null })

  // The wall begins at x 23, only 3 from the actor at x 20, so a circle with a radius of 4 can run
  // into it. The default turn does and leaves no plan behind, while a turn of -40 degrees keeps
  // clear.
  const orbit = { kind: 'orbit', subjectObjectId: 'actor', startShotPresetId: 'frontWide', duration: 0.5 }
  await expect(call('planDirectorCameraMove', { ...orbit, distance: 4 })).rejects.toThrow(
    'Camera enters object wall',
  )
  expect((await app.model('known')).plans).toEqual([])
  expect(await call('planDirectorCameraMove', { ...orbit, distance: 4, angleDegrees: -40 })).toMatchObject({
    saved: true,
  })
  const { cameraFrames } = (await app.model('known')).plans[0]!
  // Taken near the middle of the move, where a straight line between the ends would show: it would
  // pass at 4 × cos 20° ≈ 3.76 from the actor, far outside the tolerance of 0.05.
  const { position } = cameraPoseAt(cameraFrames, 0.26)
  expect(Math.abs(Math.hypot(position.x - 20, position.z) - 4)).toBeLessThan(0.05)
})
