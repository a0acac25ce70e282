import { z } from 'zod'
import { shotPresets } from '#director-document/camera/shot-presets'
import { quaternionOf, radians, rotate } from '#director-document/math/rotations'
import {
  add,
  along,
  cross,
  dot,
  lengthOf,
  mixVectors,
  normalize,
  subtract,
  times,
  vector,
  type Vector,
} from '#director-document/math/vectors'
import { cameraViewSchema, type CameraView } from '#director-document/schema/camera'
import { durationSchema } from '#director-document/schema/plan'
import { coordinateSchema, textSchema } from '#director-document/schema/values'

export const shotPresetIdSchema = z.enum(shotPresets.map(({ id }) => id))

export const cameraMoveSchema = z.strictObject({
  kind: z.enum(['push', 'pull', 'orbit', 'truck', 'rise', 'follow', 'pan']),
  subjectObjectId: textSchema(100),
  lookAtObjectId: textSchema(100).optional(),
  endSubjectObjectId: textSchema(100).optional(),
  duration: durationSchema.optional(),
  distance: z.number().positive().max(10000).optional(),
  angleDegrees: coordinateSchema.optional(),
  riseMeters: z.number().min(-1000).max(1000).optional(),
  startShotPresetId: shotPresetIdSchema.optional(),
  startView: cameraViewSchema.optional(),
})
export type CameraMove = z.infer<typeof cameraMoveSchema>

/** Where the subject is at a moment, and the subject at which a pan ends. */
export type PathMoment = { centre: Vector; head: Vector; end?: Vector }

/** How far the camera may stray from its true path between two keyframes, in metres. */
export const PATH_ACCURACY = 0.01
/** The closing share of a move in which it rises. */
const RISING = 0.35
/** The share of a person's height that a close-up shows. */
const CLOSE_UP = 0.24
const UP = vector(0, 1, 0)

export function assertCoherentMove({
  kind,
  startShotPresetId,
  startView,
  lookAtObjectId,
  endSubjectObjectId,
  distance,
  angleDegrees,
}: CameraMove) {
  const [pans, angled] = [kind === 'pan', angleDegrees !== undefined]
  const faults: [unknown, string][] = [
    [startShotPresetId && startView, 'Choose a start shot preset or a start view, not both.'],
    [pans && lookAtObjectId, 'Use endSubjectObjectId for a pan between subjects.'],
    [endSubjectObjectId && angled, 'Choose a pan end subject or an angle, not both.'],
    [pans && distance, 'Pan uses an angle or an end subject, not distance.'],
    [!pans && endSubjectObjectId, 'endSubjectObjectId is only used for a pan between two subjects.'],
    [angled && !pans && kind !== 'orbit', 'angleDegrees is used for orbit and pan moves.'],
  ]
  const fault = faults.find(([applies]) => applies)
  if (fault) throw new Error(fault[1])
}

/** A move as a curve around its subject, and the number of straight steps that follow it closely enough. */
export function cameraPath(
  move: CameraMove,
  { camera, controls }: CameraView,
  subject: { centre: Vector; height: number },
) {
  const { kind, distance, riseMeters = 0, angleDegrees = kind === 'orbit' ? 180 : 45 } = move
  const offset = startOffset(move, subtract(camera.position, subject.centre))
  const aim = subtract(controls.target, subject.centre)
  const [far, radius] = [lengthOf(offset), Math.hypot(offset.x, offset.z)]
  if (far < 0.05)
    throw new Error('The start camera is at the subject center. Choose a safe start shot preset.')
  if (kind === 'orbit' && radius < 0.1)
    throw new Error('An orbit requires horizontal clearance. Choose a front or side start shot.')

  const back = normalize(offset)
  const across = cross(UP, back)
  const right = dot(across, across) < 1e-8 ? vector(1, 0, 0) : normalize(across)
  const angle = radians(angleDegrees)
  const travel = distance ?? 2 * subject.height
  const closest = Math.max(
    camera.near + 0.2,
    (CLOSE_UP * subject.height) / (2 * Math.tan(radians(camera.fov) / 2)),
  )
  const push = distance ?? Math.max(0.1, far - closest)
  const tripod = add(subject.centre, offset)
  const turned = (arm: Vector, share: number) => rotate(arm, quaternionOf(vector(0, angle * share, 0)))
  const shifted =
    (direction: Vector) =>
    ({ centre }: PathMoment, share: number) =>
      along(add(centre, offset), direction, travel * share)

  type Course = (moment: PathMoment, share: number) => Vector
  /** `bend` bounds the curve's second derivative. Without a `target` the camera keeps its aim. */
  const courses: Record<CameraMove['kind'], { bend: number; position: Course; target?: Course }> = {
    follow: { bend: 0, position: ({ centre }) => add(centre, offset) },
    orbit: {
      bend: radius * (2.25 * angle ** 2 + 6 * Math.abs(angle)),
      position: ({ centre }, share) => add(centre, turned(offset, share)),
    },
    push: {
      bend: 6 * (far + subject.height),
      position: ({ centre, head }, share) =>
        mixVectors(add(centre, offset), along(head, back, far - push), share),
      target: ({ centre, head }, share) => mixVectors(add(centre, aim), head, share),
    },
    pull: {
      bend: 6 * travel,
      position: shifted(back),
      target: ({ centre }, share) => along(centre, aim, 1 - share),
    },
    truck: { bend: 6 * travel, position: shifted(right) },
    rise: { bend: 6 * travel, position: shifted(UP) },
    pan: {
      bend: 0,
      position: () => tripod,
      target: ({ centre, end }, share) =>
        end ? mixVectors(centre, end, share) : subtract(tripod, turned(offset, share)),
    },
  }
  const { bend, position, target } = courses[kind]

  const curvature = bend + (6 * Math.abs(riseMeters)) / RISING ** 2
  const forAngle = kind === 'orbit' || kind === 'pan' ? Math.ceil(Math.abs(angleDegrees) / 20) : 1
  const steps = Math.max(24, Math.ceil(Math.sqrt(curvature / (8 * PATH_ACCURACY))), forAngle)
  if (steps >= 120)
    throw new Error(
      'This camera curve exceeds 120 frames at 1 cm path accuracy. Reduce the orbit angle or radius, or split the move.',
    )
  if (kind === 'push' && push >= far - 0.05)
    throw new Error('The push would cross the subject. Reduce distance or use a wider end shot.')

  return {
    steps,
    /** At a share of the move's time. */
    at: (moment: PathMoment, share: number) => ({
      position: along(
        position(moment, smooth(share)),
        UP,
        riseMeters * smooth(Math.max(0, 1 - (1 - share) / RISING)),
      ),
      target: target?.(moment, smooth(share)) ?? add(moment.centre, aim),
    }),
  }
}

const smooth = (share: number) => share * share * (3 - 2 * share)

function startOffset({ kind, distance }: CameraMove, offset: Vector) {
  if (distance && kind === 'follow') return times(normalize(offset), distance)
  if (!distance || kind !== 'orbit') return offset
  const radius = Math.hypot(offset.x, offset.z)
  if (radius < 0.1) throw new Error('Choose a front or side start shot before setting an orbit radius.')
  return { ...times(offset, distance / radius), y: offset.y }
}
