/*
 * Runs timeline operations, pose recording and plan list edits on one small scene with a mannequin
 * `a` and a box. Most cases start from the same empty plan of 4 seconds with a single camera frame
 * at 0, so the expected times follow from that length. Where a translator is needed, `String`
 * stands in and leaves plain text as it is.
 */
import { expect, test } from 'vitest'
import { newMannequinRecord } from '#director-document/edits/mannequins'
import { libraryBox } from '#director-document/library/templates'
import { vector } from '#director-document/math/vectors'
import { viewOf, type Easing } from '#director-document/schema/camera'
import { defaultDirectorScene } from '#director-document/schema/scene'
import {
  editPlanList,
  editStoredPlan,
  newAnchorMotion,
  newCameraPlan,
  uniqueDisplayNames,
  uniquePlanName,
} from './plan-list.ts'
import type { TimelineOperation } from './requests.ts'
import { applyTimelineOperations, recordPosePreset } from './timeline-operations.ts'
import { sampleObjectState } from './track-sampling.ts'

const box = { ...libraryBox('box', [0, 0, 0], [1, 1, 1]), halvixId: 'box' }
const scene = { ...defaultDirectorScene(), objectList: [newMannequinRecord('a'), box] }
const empty = newCameraPlan(scene.sceneConfig, 'P')
/**
 * Each call starts from the empty plan again, so nothing carries over between calls, while
 * operations within one call build on each other.
 */
const apply = (...operations: TimelineOperation[]) => applyTimelineOperations(scene, empty, operations)
const [body, camera] = [{ kind: 'object', objectId: 'a' }, { kind: 'camera' }] as const
const track = { action: 'addTrack', objectId: 'a' } as const
/**
 * The transform the mannequin already has. Spread with a time and one changed field, it records
 * just that difference.
 */
const standing = {
  action: 'recordPose',
  objectId: 'a',
  position: vector(),
  rotation: vector(),
  scale: vector(1, 1, 1),
} as const
const timesOf = (frames: { time: number }[]) => frames.map(({ time }) => time)

// Each operation runs after a body track has been added, which has two keyframes, so index 1 is
// the last and index 2 does not exist. A rotation of 1000 radians is about 159 turns, too many to
// expand into keyframes.
test.each<[TimelineOperation, string]>([
  [{ action: 'insert', target: body, time: 5 }, '不能超过方案时长'],
  [{ action: 'move', target: body, index: 0, time: 1 }, '首帧必须保持'],
  [{ action: 'move', target: body, index: 1, time: 0 }, '与其他帧重复'],
  [{ action: 'remove', target: body, index: 1 }, '请保留必要关键帧'],
  [{ action: 'remove', target: body, index: 2 }, '关键帧已不存在'],
  [{ action: 'update', target: camera, index: 0, scale: vector() }, '请修改取景参数'],
  [{ action: 'update', target: body, index: 0, easing: 'cut' }, '不使用镜头过渡'],
  [{ action: 'addTrack', objectId: 'box', joint: 'head' }, '只有人偶'],
  [{ action: 'duration', duration: 2, rescale: false }, '不超过场景时长'],
  [{ ...standing, time: 1, rotation: vector(0, 1000, 0) }, '超过轨道上限'],
])('%o is refused', (operation, reason) => expect(() => apply(track, operation)).toThrow(reason))

// The body goes from X 0 to 8 in 4 seconds, so the frame inserted at 1 gets X 2. The end frame
// then moves to 0.5 and comes before it. Halving the duration halves the times: 0.25 and 0.5 for
// the body, 1.5 for the camera.
test('keyframes are inserted as they play, pass each other, and scale with the plan', () => {
  const { tracks, cameraFrames } = apply(
    { ...standing, time: 4, position: vector(8, 0, 0) },
    { action: 'insert', target: body, time: 1 },
    { action: 'insert', target: camera, time: 3 },
    { action: 'move', target: body, index: 2, time: 0.5 },
    { action: 'duration', duration: 2 },
  )
  expect(tracks[0]!.frames.map(({ time, position }) => [time, position!.x])).toEqual([
    [0, 0],
    [0.25, 8],
    [0.5, 2],
  ])
  expect(timesOf(cameraFrames)).toEqual([0, 1.5])
})

test('only what differs is recorded', () => {
  // A joint recorded at rest while it plays at rest leaves no track.
  expect(apply({ ...standing, time: 1, pose: { head: vector() } }).tracks).toEqual([])
  const { tracks } = apply({ ...standing, time: 0, pose: { neck: vector(), head: vector(1, 0, 0) } })
  // A joint first recorded at time 0 gets a second frame at the end of the plan, here 4. The neck
  // does not differ and gets no track.
  expect(tracks.map(({ joint, frames }) => [joint, timesOf(frames)])).toEqual([['head', [0, 4]]])
})

test('a full turn goes all the way round, and is not expanded twice', () => {
  const turned = apply({ ...standing, time: 3, rotation: vector(0, 2 * Math.PI, 0) })
  // 360° in 3 seconds is split into steps of 120°. At 2.75 the body stands at 330°, which reads as
  // −30°.
  expect(timesOf(turned.tracks[0]!.frames)).toEqual([0, 1, 2, 3])
  expect(sampleObjectState(scene, turned, 'a', 2.75).rotation.y).toBeCloseTo(-Math.PI / 6)
  // An operation that has nothing to do with rotation still passes the whole plan through, and
  // must not add frames again.
  expect(applyTimelineOperations(scene, turned, [{ action: 'rename', name: 'P' }])).toEqual(turned)
})

test('who has been turned past 90° goes on turning upright', () => {
  const upsideDown = vector(Math.PI, Math.PI / 6, Math.PI) // Y 150°, as earlier versions stored it
  const { tracks } = apply(
    { ...standing, time: 1, rotation: upsideDown },
    { ...standing, time: 3, rotation: vector(0, 2 * Math.PI, 0) },
  )
  // Frames exist between the two recorded ones because the full turn is expanded. X and Z at 0 in
  // them show that the turn goes about Y alone and does not tumble.
  const onTheWay = tracks[0]!.frames.filter(({ time }) => time > 1 && time < 3)
  expect(onTheWay.length).toBeGreaterThan(0)
  for (const { rotation } of onTheWay) expect([rotation.x, rotation.z]).toEqual([0, 0])
})

test('one who sits down stays seated in later keyframes', () => {
  const walking = apply({ ...standing, time: 3, position: vector(3, 0, 0) })
  // The frame at 3 was recorded standing, so it has to be lowered along with the new one at 1,
  // while the one at 0 stays.
  const { frames } = recordPosePreset(scene, walking, 'a', 'sit', 1).tracks[0]!
  expect(frames.map(({ position }) => position!.y)).toEqual([0, -0.43, -0.43])
})

test('a move arrives at its last camera at the end, and cuts give each camera the same time', () => {
  // All three anchors share one view, as only the times matter here.
  const anchors = ['a', 'b', 'c'].map(id => ({ ...viewOf(scene.sceneConfig), id }))
  const times = (easing: Easing) =>
    timesOf(newAnchorMotion([], { id: 'm', anchors, duration: 3, easing }, String).cameraFrames)
  expect([times('smooth'), times('cut')]).toEqual([
    [0, 1.5, 3],
    [0, 1, 2],
  ])
})

test('plans never share a name, and an edit that changes nothing keeps the list', () => {
  const translate = String
  const plans = ['A', 'A', 'A · 1'].map((name, index) => ({ ...empty, name, id: `${index}` }))
  expect([...uniqueDisplayNames(plans).values()]).toEqual(['A · 2', 'A · 3', 'A · 1'])
  // The 90 letters are cut to 80, which is taken. The suffix needs 4 characters, so 76 letters
  // remain.
  expect(uniquePlanName([{ name: 'x'.repeat(80) }], 'x'.repeat(90), translate)).toBe(`${'x'.repeat(76)} · 2`)
  expect(editPlanList(plans, '0', { action: 'copy', planId: '2' }, translate, () => 'n')).toMatchObject({
    selectedPlanId: 'n',
    plan: { name: 'A · 1 · 副本' },
  })
  expect(editPlanList(plans, '0', { action: 'remove', planId: '0' }, translate).selectedPlanId).toBe('')
  // The camera already has a frame at 0, so the insertion has no effect and the very same list
  // comes back.
  expect(
    editStoredPlan({ scene, plans }, '2', [{ action: 'insert', target: camera, time: 0 }], translate),
  ).toBe(plans)
})
