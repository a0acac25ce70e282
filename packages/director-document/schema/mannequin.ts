import { z } from 'zod'
import { vectorSchema } from './values.ts'

/** Left and right are the mannequin's own: it faces +Z, and its left is +X. */
// prettier-ignore
export const mannequinJoints = [
  'hips', 'spine', 'neck', 'head',
  'leftShoulder', 'leftElbow', 'leftWrist', 'rightShoulder', 'rightElbow', 'rightWrist',
  'leftHip', 'leftKnee', 'leftAnkle', 'rightHip', 'rightKnee', 'rightAnkle',
] as const
export type MannequinJoint = (typeof mannequinJoints)[number]

/** Factors for the length and girth of limbs, and for the size of the head. */
export const mannequinBodyTypes = {
  standard: { name: '标准男性', length: 1, girth: 1, head: 1 },
  female: { name: '标准女性', length: 0.94, girth: 0.88, head: 0.97 },
  athletic: { name: '健硕', length: 1.01, girth: 1.22, head: 1 },
  slim: { name: '纤细', length: 1.02, girth: 0.82, head: 0.98 },
  teen: { name: '少年', length: 0.88, girth: 0.86, head: 1.03 },
  child: { name: '儿童', length: 0.66, girth: 0.8, head: 1.2 },
  broad: { name: '宽厚', length: 0.98, girth: 1.35, head: 1.05 },
  chibi: { name: '二头身', length: 0.55, girth: 1.05, head: 2.1 },
}
export type BodyType = keyof typeof mannequinBodyTypes
export const mannequinBodyTypeIds = Object.keys(mannequinBodyTypes) as [BodyType, ...BodyType[]]

export const jointSchema = z.enum(mannequinJoints)
/** Keeps the joints in the order given: presets are recognised by their text. */
export const poseSchema = z.partialRecord(jointSchema, vectorSchema)
export const poseHeightSchema = z.number().min(-2).max(2)
export type Pose = z.infer<typeof poseSchema>
