import { failure } from '#contracts/errors'
import { sameJson } from '#contracts/json'
import { radians } from '#director-document/math/rotations'
import { vector } from '#director-document/math/vectors'
import {
  mannequinBodyTypes,
  mannequinJoints,
  type MannequinJoint,
  type Pose,
} from '#director-document/schema/mannequin'
import { isMannequin, type SceneObject } from '#director-document/schema/scene'

/** `height`: how far the pose lowers a body of standard length, in metres. */
export type PosePreset = { id: string; name: string; pose: Pose; height?: number }

function preset(
  id: string,
  name: string,
  angles: { [Joint in MannequinJoint]?: number[] },
  height?: number,
): PosePreset {
  const joints = Object.entries(angles).map(([joint, turn]) => [joint, vector(...turn.map(radians))])
  return { id, name, pose: Object.fromEntries(joints) as Pose, ...(height && { height }) }
}

/** Degrees about X, Y and Z. The order of the joints counts: a pose is recognised by its text. */
// prettier-ignore
export const posePresets = [
  preset('stand', '自然站立', {}),
  preset('walk', '行走', {
    leftHip: [-28], rightHip: [28], leftKnee: [15], rightKnee: [25], leftShoulder: [25], rightShoulder: [-25],
  }),
  preset('run', '奔跑', {
    spine: [14], leftHip: [-55], rightHip: [38], leftKnee: [65], rightKnee: [85],
    leftShoulder: [40], rightShoulder: [-45], leftElbow: [-85], rightElbow: [-85],
  }),
  preset('sit', '坐姿', {
    leftHip: [-90], rightHip: [-90], leftKnee: [90], rightKnee: [90], leftElbow: [-25], rightElbow: [-25],
  }, -0.43),
  preset('wave', '挥手', { rightShoulder: [0, 0, -125], rightElbow: [-35], rightWrist: [0, 0, -20] }),
  preset('point', '指向', { rightShoulder: [-85], rightElbow: [-10], head: [0, -15] }),
  preset('talk', '交谈', {
    leftShoulder: [-25, 0, 15], leftElbow: [-65], rightShoulder: [-15, 0, -15], rightElbow: [-45], head: [0, -10],
  }),
  preset('arms', '平举双臂', { leftShoulder: [0, 0, 90], rightShoulder: [0, 0, -90] }),
  preset('crouch', '下蹲', {
    spine: [25], leftHip: [-85], rightHip: [-85], leftKnee: [115], rightKnee: [115],
    leftAnkle: [-30], rightAnkle: [-30], leftShoulder: [-45], rightShoulder: [-45],
  }, -0.5),
  preset('look', '回头', { spine: [0, 25], neck: [0, 25], head: [0, 35] }),
]

// prettier-ignore
export const jointLabels: Record<MannequinJoint, string> = {
  hips: '骨盆', spine: '躯干', neck: '颈部', head: '头部',
  leftShoulder: '左肩', leftElbow: '左肘', leftWrist: '左腕',
  rightShoulder: '右肩', rightElbow: '右肘', rightWrist: '右腕',
  leftHip: '左髋', leftKnee: '左膝', leftAnkle: '左踝',
  rightHip: '右髋', rightKnee: '右膝', rightAnkle: '右踝',
}

/** Puts a pose on a mannequin, and lowers or lifts it so that it stays on its floor. */
export function applyPosePreset(object: SceneObject, presetId: string): SceneObject {
  if (!isMannequin(object)) throw failure('只有人偶支持姿势预设')
  const preset = posePresets.find(({ id }) => id === presetId)
  if (!preset) throw failure('姿势预设不存在')
  const posePresetHeight = heightOn(object, preset)
  return {
    ...object,
    position: { ...object.position, y: object.position.y + posePresetHeight - poseHeightOf(object) },
    pose: structuredClone(preset.pose),
    posePresetHeight,
  }
}

export const presetOfPose = (pose: Pose = {}) => posePresets.find(preset => sameJson(preset.pose, pose))

/** How much of a mannequin's height above the floor comes from its pose. */
export const poseHeightOf = (object: SceneObject) =>
  object.posePresetHeight ?? heightOn(object, presetOfPose(object.pose))

/** Names all sixteen joints, so that those at rest are recorded as well. */
export const wholePose = (pose: Pose = {}) =>
  Object.fromEntries(mannequinJoints.map(joint => [joint, pose[joint] ?? vector()])) as Required<Pose>

const heightOn = ({ bodyType = 'standard' }: SceneObject, preset?: PosePreset) =>
  (preset?.height ?? 0) * mannequinBodyTypes[bodyType].length
