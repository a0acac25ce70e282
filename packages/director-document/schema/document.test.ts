/*
 * Checks which stage files, scenes and plans are refused, and with which message. Small builders
 * make valid pieces, and each table row changes just enough to break one rule. The scene and plan
 * tables compare the complete list of messages, so a row also fails when its input raises a second
 * issue.
 */
import { expect, test } from 'vitest'
import { newMannequinRecord } from '#director-document/edits/mannequins'
import { buildChair, libraryBox } from '#director-document/library/templates'
import { vector } from '#director-document/math/vectors'
import { cameraAnchorListSchema, viewOf } from './camera.ts'
import { emptyDirectorDocument, parseDirectorDocumentText } from './document.ts'
import { animationPlanSchema } from './plan.ts'
import { defaultDirectorScene, directorSceneSchema } from './scene.ts'

const view = viewOf(defaultDirectorScene().sceneConfig)
const box = (fields = {}) => ({ ...libraryBox('box', [0, 0, 0], [1, 1, 1]), ...fields })
const shot = (time: number) => ({ time, view, easing: 'cut' })
/**
 * Times run 0, 0.01, 0.02 and so on, so 60 frames end at 0.59 and 100 frames at 0.99.
 */
const frames = (count: number, fields = {}) =>
  Array.from({ length: count }, (_, at) => ({ time: at / 100, rotation: vector(), ...fields }))
/**
 * A successful parse has no error and gives an empty list, which is what a row without a message
 * expects.
 */
const messages = ({ error }: { error?: { issues: { message: string }[] } }) =>
  error?.issues.map(({ message }) => message) ?? []

// A numeric version 2 is reported as newer even though its scene is invalid too. The string "2"
// isn't an integer and gets the general message.
test.each([
  ['{"version":2,"scene":0}', '更新版本创建'],
  ['{"version":"2"}', '不完整或版本不兼容'],
  [JSON.stringify({ ...emptyDirectorDocument(), more: 1 }), '不完整或版本不兼容'],
  ['{"version":1', '无法解析'],
])('the file %s is refused', (text, reason) => expect(() => parseDirectorDocumentText(text)).toThrow(reason))

/**
 * Real parts of one assembly, so the rows can upset a single detail: a scale that is off in one
 * part, or another object using the assembly's ID as its own.
 */
const [seat, back] = buildChair()
// The last row is the accepted case: the `.GLB` ending may be in capitals, and a geometry without
// segment counts is fine.
test.each([
  [[box({ halvixId: 'a' }), box({ halvixId: 'a' })], '物体 ID 不能重复'],
  [[seat, { ...back, assembly: { ...back!.assembly, scale: 1.0001 } }], '整体道具的信息不一致'],
  [[seat, box({ halvixId: seat!.assembly!.id })], '整体道具的信息不一致'],
  [[box({ geometry: { radialSegments: 65 } })], '细分段数必须是 1～64 的整数'],
  [[box({ pose: {} })], '仅人偶支持关节姿态、体型和部位隐藏'],
  [[box({ objType: 'external', assetPath: 'a.gltf' })], '外部资产必须绑定工作区 GLB 或分享资产 ID'],
  [[box({ objType: 'external', assetPath: 'a.GLB', geometry: { openEnded: true } })], undefined],
])('objects %#: %s', (objectList, message) =>
  expect(messages(directorSceneSchema.safeParse({ ...defaultDirectorScene(), objectList }))).toEqual(
    message ? [message] : [],
  ),
)

// The 60 frames overrun a duration of 0.5. In the last row 21 tracks of 100 frames make 2100,
// above the plan's 2000, while no track breaks a rule of its own.
test.each([
  [{ cameraFrames: [shot(0.5)] }, '镜头时间必须从 0 开始，且不超过方案时长'],
  [{ cameraFrames: [shot(0), shot(0)] }, '镜头时间必须递增'],
  [
    { tracks: [{ objectId: 'a', joint: 'head', frames: frames(2, { scale: vector() }) }] },
    '关节动画仅填写 rotation，位置和缩放由骨架固定',
  ],
  [{ tracks: ['a', 'a'].map(objectId => ({ objectId, frames: frames(2) })) }, '同一物体或关节只能有一条轨道'],
  [
    { duration: 0.5, tracks: [{ objectId: 'a', frames: frames(60) }] },
    '关键帧时间必须从 0 开始、严格递增，且不超过场景时长',
  ],
  [
    { tracks: [...Array(21).keys()].map(id => ({ objectId: `${id}`, frames: frames(100) })) },
    '场景动画最多包含 2000 个关键帧',
  ],
])('plan %#', (fields, message) => {
  // The row's fields come last, so they replace the valid defaults.
  const plan = { name: 'p', duration: 2, tracks: [], cameraFrames: [shot(0)], ...fields }
  expect(messages(animationPlanSchema.safeParse(plan))).toEqual([message])
})

test('a pose keeps the order of its joints, and an anchor gets an id and loses what is unknown', () => {
  const objectList = [{ ...newMannequinRecord('a'), pose: { leftKnee: vector(), head: vector() } }]
  const [mannequin] = directorSceneSchema.parse({ ...defaultDirectorScene(), objectList }).objectList
  // `toEqual` on the pose itself would ignore key order, so the keys are compared as a list.
  expect(Object.keys(mannequin!.pose!)).toEqual(['leftKnee', 'head'])
  expect(cameraAnchorListSchema.parse([{ ...view, more: 1 }])).toEqual([{ ...view, id: expect.any(String) }])
})
