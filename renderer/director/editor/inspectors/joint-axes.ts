/*
 * Translates between a joint's stored rotation in radians and sliders in degrees, whose labels
 * name the movement. `jointAxisLabels` picks labels and signs by the joint's name, and the two
 * converters apply the sign in opposite directions.
 */
import { degrees, radians } from '#director-document/math/rotations'
import { AXES, roundTo, type Axis } from '#director-document/math/vectors'
import type { MannequinJoint } from '#director-document/schema/mannequin'

/** With its sign, a positive angle does what the label says. */
export type JointAxis = { axis: Axis; label: string; sign: number }

/** `outward`: the last axis turns the other way on the right side. */
const kinds: { joints: RegExp; labels: string[]; forward: number; outward?: true }[] = [
  { joints: /^(head|neck)$/, labels: ['点头', '转头', '歪头'], forward: 1 },
  { joints: /^(spine|hips)$/, labels: ['前倾', '转体', '侧倾'], forward: 1 },
  { joints: /Shoulder$/, labels: ['前举', '扭转', '外展'], forward: -1, outward: true },
  { joints: /Elbow$/, labels: ['屈肘', '扭转', '侧摆'], forward: -1 },
  { joints: /Wrist$/, labels: ['屈腕', '扭转', '侧摆'], forward: -1 },
  { joints: /Hip$/, labels: ['前抬', '扭转', '外展'], forward: -1, outward: true },
  { joints: /Knee$/, labels: ['屈膝', '扭转', '侧摆'], forward: 1 },
  { joints: /Ankle$/, labels: ['勾脚', '转向', '侧倾'], forward: -1 },
]

export function jointAxisLabels(joint: MannequinJoint): JointAxis[] {
  const { labels, forward, outward } = kinds.find(({ joints }) => joints.test(joint))!
  // Left shoulder: -1, 1, 1. Right shoulder: -1, 1, -1, so that a positive last slider moves
  // either arm outward.
  const signs = [forward, 1, outward && !joint.startsWith('left') ? -1 : 1]
  return AXES.map((axis, index) => ({ axis, label: labels[index]!, sign: signs[index]! }))
}

/**
 * Adding 0 turns -0 into 0, which a sign of -1 gives for an angle of 0. An elbow at -π/2 shows as
 * 90.
 */
export const jointSliderDegrees = ({ sign }: JointAxis, angle = 0) => roundTo(degrees(angle * sign), 2) + 0
export const jointSliderRadians = ({ sign }: JointAxis, angle: number) => radians(angle * sign)
