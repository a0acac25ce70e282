/*
 * Plays whole turns in which a fixed list of tool calls stands in for the model. The rendering
 * services are stubs whose pictures always pass, so a rejected turn is due to what was or wasn't
 * looked at, and not to a picture. play() returns the running turn together with two arrays that
 * fill up meanwhile, so the tests await the turn before they read the answers or the offered
 * tools.
 */
import { expect, test } from 'vitest'
import { DIRECTOR_STAGE_TOOLS } from '#contracts/agent/director-tools'
import type { JsonRecord } from '#contracts/json'
import { newMannequinRecord } from '#director-document/edits/mannequins'
import { vector } from '#director-document/math/vectors'
import { newCameraPlan } from '#director-document/plans/plan-list'
import type { DirectorMode } from '#director-document/schema/activity'
import { viewOf } from '#director-document/schema/camera'
import { defaultDirectorScene } from '#director-document/schema/scene'
import { stageLightingFromScene } from '#director-document/schema/stage'
import { directorGuideFor } from '#renderer/director/drafts/guide'
import { runDirectorTurn } from './run-director-turn.ts'
import type { StageServices } from './turn-types.ts'

type Call = [name: string, args?: JsonRecord]

const scene = { ...defaultDirectorScene(), objectList: [newMannequinRecord('a')] }
/** What the camera shows that nobody has chosen. */
const shown = {
  camera: { ...scene.sceneConfig.camera, position: vector(1, 2, 9) },
  controls: { target: vector(0, 1) },
}
/**
 * Its only sample is at time 0, so a passed trajectory marks the pose at 0 as seen and no other.
 * The case of the unseen pose at 2 depends on this.
 */
const report = { checks: { passed: true, issues: [] }, summary: { samples: [{ time: 0 }] }, frames: [] }

/** A turn whose model makes these calls, on a stage where every picture passes. */
function play(mode: DirectorMode, ...calls: Call[]) {
  const answers: unknown[] = []
  const offered: string[] = []
  const { signal } = new AbortController()
  const services = {
    inspect: async () => report,
    inspectTrajectory: async () => report,
    resolveOwnView: async () => shown,
    // Hands each requested view back as it came, so bindings don't move a camera in these tests.
    resolveViews: async (_: unknown, requests: { view: unknown }[]) => requests.map(({ view }) => view),
  } as unknown as StageServices
  const turn = runDirectorTurn({
    mode,
    scene,
    signal,
    services,
    anchors: [],
    lookOf: () => ({}),
    plan: mode === 'animation' ? newCameraPlan(scene.sceneConfig, 'Plan') : undefined,
    stage: { lighting: stageLightingFromScene(scene), settings: {}, aspectRatio: '16:9' },
    async runModel(tools) {
      offered.push(...tools.map(({ name }) => name))
      // All calls are started without waiting for one another, and the turn has to run them in the
      // order given. Being async, this turns even an unknown tool name into a rejected promise.
      const made = calls.map(async ([name, args = {}]) =>
        tools.find(tool => tool.name === name)!.execute(args, signal),
      )
      // An error becomes its message, so later calls still get their answers and a string among
      // the answers means that a call failed.
      answers.push(...(await Promise.all(made.map(answer => answer.catch((error: Error) => error.message)))))
      return { text: 'Done.' }
    },
  })
  return { turn, answers, offered }
}

/**
 * The section is set before the operation is spread, so an operation can name another one, as the
 * case of the read-only plan does.
 */
const patch = (...operations: JsonRecord[]): Call => [
  'editDocument',
  { operations: operations.map(operation => ({ section: 'scene', ...operation })) },
]
const moveTo = (x: number) => ({ objectId: 'a', op: 'replace', path: ['position', 'x'], value: x })
const look = (more = {}): Call => ['inspectDocument', { timestamps: [0], ...more }]
/**
 * Follows the mannequin, which lets a later test delete it and see what becomes of the camera.
 */
const addCamera: Call = ['editCameras', { operations: [{ action: 'add', followObjectId: 'a' }] }]
const sit: Call = ['applyActorPose', { objectId: 'a', presetId: 'sit', time: 2 }]

// Each case leaves out exactly one look. Of two new cameras, a look without anchorId covers only
// the selected one. In the animation cases, looking at 2 seconds settles the pose but not the
// path, and following the path settles the picture but not the pose at 2.
test.for<[string, DirectorMode, Call[], string]>([
  ['never looked at', 'scene', [patch(moveTo(1))], '尚未完成画面检查'],
  ['seen from above', 'scene', [patch(moveTo(1)), look({ view: 'top' })], '尚未完成画面检查'],
  ['changed after the look', 'scene', [patch(moveTo(1)), look(), patch(moveTo(2))], '尚未完成画面检查'],
  ['lit after the look', 'scene', [look(), ['editStage', { lightingPreset: '月光' }]], '尚未完成画面检查'],
  ['seen through one of two new cameras', 'scene', [addCamera, addCamera, look()], '尚未完成画面检查'],
  ['never followed along its path', 'animation', [sit, look({ timestamps: [2] })], '动画轨迹尚未通过'],
  ['posed at a time that nobody saw', 'animation', [sit, ['inspectTrajectory']], '最新姿势尚未'],
])('a draft that was %s is not handed back', async ([, mode, calls, reason]) => {
  await expect(play(mode, ...calls).turn).rejects.toThrow(reason)
})

// The two moves before the last operation are valid, so the position would end up at 2 if a batch
// were applied in part.
test.for<[JsonRecord, string]>([
  [{ objectId: 'a', op: 'add', path: ['name'], value: 'B' }, '字段已存在，请使用 replace：objectList.0.name'],
  [{ op: 'remove', path: ['objectList', '-'] }, '数组位置不存在：objectList.-'],
  [{ op: 'replace', path: ['objectList', 'length', 'x'], value: 0 }, '路径不存在：objectList.length'],
  [{ op: 'add', path: ['__proto__', 'x'], value: 0 }, '路径不允许访问原型'],
  [{ objectId: 'b', op: 'remove', path: [] }, '找不到物体：b'],
  [{ section: 'plan', op: 'add', path: ['name'], value: 'B' }, '动画方案只读'],
])('a batch that ends with %j changes nothing', async ([operation, reason]) => {
  // No look is needed here: a draft without edits is handed back as it was.
  const { turn, answers } = play('scene', patch(moveTo(1), moveTo(2), operation))
  expect(await turn).toMatchObject({ changed: false, readOnly: true, scene })
  expect(answers[0]).toContain(reason)
})

test('a camera outlives the object that it followed', async () => {
  const { turn, answers } = play('scene', addCamera, patch({ objectId: 'a', op: 'remove', path: [] }), look())
  const { anchors, changed } = await turn
  expect([changed, anchors[0]!.camera]).toEqual([true, shown.camera])
  // Losing its target changes the camera, so it is due for a look; the call that follows provides
  // it, and the turn can be saved.
  expect(answers[1]).toMatchObject({
    detachedAnchorIds: [anchors[0]!.id],
    pendingCameraChecks: [anchors[0]!.id],
  })
})

test('a camera that nobody has chosen stays where it shows the scene when only its lens or target is changed', async () => {
  const edit = (path: string[], value: unknown) =>
    patch({ op: 'replace', path: ['sceneConfig', ...path], value })
  // Ends with a look, because the edited scene would be refused without one.
  const viewAfter = async (...edits: Call[]) =>
    viewOf((await play('scene', ...edits, look()).turn).scene.sceneConfig)
  const lens = (fov: number) => edit(['camera', 'fov'], fov)
  const zoomed = { ...shown, camera: { ...shown.camera, fov: 70 } }
  // The first lens edit has to take over the shown position, and the second must build on that.
  // The result differs from what was shown in nothing but the field of view, 70.
  expect(await viewAfter(lens(60), patch(moveTo(1)), lens(70))).toEqual(zoomed)
  const turned = { target: vector(5) }
  expect(await viewAfter(edit(['controls'], turned))).toEqual({ ...shown, controls: turned })
})

test('giving up takes all back, and ends the editing', async () => {
  const { turn, answers } = play(
    'scene',
    patch(moveTo(1)),
    addCamera,
    ['reportDirectorLimitation', { reason: 'No' }],
    patch(moveTo(2)),
  )
  // The position is back at the origin and the new camera is gone, although both edits had
  // succeeded before the model gave up.
  expect(await turn).toMatchObject({
    incomplete: true,
    limitation: 'No',
    changed: false,
    anchors: [],
    scene: { objectList: [{ position: vector() }] },
  })
  // The fourth call comes after giving up, so it has to be refused.
  expect(answers[3]).toContain('abandoned')
})

test('both modes together offer the tools that the server takes, and the guide calls them rightly', async () => {
  type Procedure = { tool: string; parameters: JsonRecord }
  const procedures = (['furniture', 'architecture'] as const).flatMap(
    topic => directorGuideFor({ topic }).procedures as Procedure[],
  )
  // The building turn runs the guide's own parameters through the real tools, so an example that
  // no longer fits a schema fails here. The animation turn makes no calls and only serves to
  // collect its tools.
  const [building, animating] = [
    play('scene', ...procedures.map(({ tool, parameters }): Call => [tool, parameters]), look()),
    play('animation'),
  ]
  await Promise.all([building.turn, animating.turn])
  expect(building.answers.filter(answer => typeof answer === 'string')).toEqual([])
  // Compared as sets, since many tools are offered in both modes and would otherwise be counted
  // twice.
  expect(new Set([...building.offered, ...animating.offered])).toEqual(new Set(DIRECTOR_STAGE_TOOLS))
})
