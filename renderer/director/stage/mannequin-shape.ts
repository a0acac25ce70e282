/*
 * Describes the body as data: a list of joints, each with a pivot and a stack of rings that
 * `buildMannequinMesh` turns into a tube. The trunk is written out once, and the limbs come from
 * one function that mirrors their pivots for the two sides. Pivots add up along the chain: hips
 * 0.95, spine 0.15, neck 0.425, head 0.07 and its top ring 0.205 put the crown at 1.8, while hip,
 * knee, ankle and the lowest ring bring the sole to 0.
 */
import type { MannequinJoint } from '#director-document/schema/mannequin'

/** Its height along the joint's Y axis, its half-widths along X and Z, and how far it is shifted forward. */
export type Ring = [height: number, across: number, deep: number, forward?: number]
/**
 * Only the hips have no parent. Ring heights are measured from the joint's own pivot, about which
 * it turns, and run from lowest to highest: the tube builder closes the first ring as the bottom
 * and the last as the top, and another order would turn its faces inwards. Rings reach beyond the
 * pivot on both sides, so neighbouring segments overlap.
 */
export type JointShape = {
  joint: MannequinJoint
  parent?: MannequinJoint
  pivot: [x: number, y: number]
  rings: Ring[]
}

// prettier-ignore
const trunk: JointShape[] = [
  { joint: 'hips', pivot: [0, 0.95], rings: [
    [-0.12, 0.06, 0.065], [-0.07, 0.145, 0.095], [0.015, 0.175, 0.105], [0.1, 0.125, 0.085], [0.15, 0.115, 0.075],
  ] },
  { joint: 'spine', parent: 'hips', pivot: [0, 0.15], rings: [
    [-0.045, 0.12, 0.08], [0.04, 0.12, 0.075], [0.16, 0.16, 0.095], [0.28, 0.205, 0.105], [0.34, 0.19, 0.09],
    [0.385, 0.09, 0.06], [0.4, 0.048, 0.04],
  ] },
  { joint: 'neck', parent: 'spine', pivot: [0, 0.425], rings: [
    [-0.04, 0.048, 0.043], [0.045, 0.043, 0.04], [0.08, 0.052, 0.047],
  ] },
  { joint: 'head', parent: 'neck', pivot: [0, 0.07], rings: [
    [-0.045, 0.038, 0.043, 0.015], [-0.01, 0.072, 0.075, 0.008], [0.055, 0.092, 0.095], [0.125, 0.09, 0.09],
    [0.17, 0.075, 0.075], [0.198, 0.035, 0.036], [0.205, 0.002, 0.002],
  ] },
]

// prettier-ignore
const limbs = (side: 'left' | 'right', outward: number): JointShape[] => [
  { joint: `${side}Shoulder`, parent: 'spine', pivot: [0.235 * outward, 0.3], rings: [
    [-0.32, 0.04, 0.039], [-0.27, 0.045, 0.044], [-0.12, 0.064, 0.06], [-0.025, 0.073, 0.069], [0.035, 0.052, 0.049],
    [0.058, 0.008, 0.008],
  ] },
  { joint: `${side}Elbow`, parent: `${side}Shoulder`, pivot: [0, -0.3], rings: [
    [-0.28, 0.029, 0.028], [-0.24, 0.033, 0.032], [-0.14, 0.044, 0.042], [-0.065, 0.052, 0.048], [0, 0.04, 0.039],
    [0.022, 0.025, 0.026],
  ] },
  { joint: `${side}Wrist`, parent: `${side}Elbow`, pivot: [0, -0.26], rings: [
    [-0.14, 0.021, 0.016], [-0.12, 0.039, 0.022], [-0.04, 0.043, 0.026], [0.015, 0.029, 0.025],
  ] },
  { joint: `${side}Hip`, parent: 'hips', pivot: [0.105 * outward, -0.04], rings: [
    [-0.43, 0.047, 0.046], [-0.37, 0.057, 0.054], [-0.22, 0.087, 0.083], [-0.07, 0.097, 0.091], [0.015, 0.079, 0.078],
    [0.06, 0.045, 0.05],
  ] },
  { joint: `${side}Knee`, parent: `${side}Hip`, pivot: [0, -0.41], rings: [
    [-0.42, 0.031, 0.032], [-0.35, 0.037, 0.04], [-0.2, 0.061, 0.062], [-0.1, 0.066, 0.06], [-0.015, 0.05, 0.047],
    [0.025, 0.041, 0.04],
  ] },
  { joint: `${side}Ankle`, parent: `${side}Knee`, pivot: [0, -0.4], rings: [
    [-0.1, 0.051, 0.12, 0.045], [-0.07, 0.059, 0.132, 0.053], [-0.025, 0.048, 0.107, 0.032], [0.025, 0.032, 0.04],
  ] },
]

/** The standard body, in metres. A parent comes before its children, and a pivot is measured from the parent's. */
export const mannequinShape = [...trunk, ...limbs('left', 1), ...limbs('right', -1)]
