/*
 * Animates all parts of an assembly so that they move, turn and scale together about the
 * assembly's pivot. Since keyframes are joined by straight lines while a turning part runs along
 * an arc, the number of keyframes is worked out from how strongly the paths can bend. Every part
 * then gets the same number of evenly spaced frames, each computed by carrying the part along with
 * the moved pivot. The new tracks replace those the same parts had in the plan, and other tracks
 * and an existing camera are kept.
 */
import { z } from 'zod'
import { carryPart } from '#director-document/edits/assemblies'
import { radians } from '#director-document/math/rotations'
import { along, AXES, byAxis, distance, mix, vector } from '#director-document/math/vectors'
import type { Translate } from '#director-document/records'
import { viewOf, type CameraView } from '#director-document/schema/camera'
import {
  animationPlanSchema,
  countKeyframes,
  durationSchema,
  MOST_PLAN_FRAMES,
  MOST_TRACK_FRAMES,
  type AnimationPlan,
} from '#director-document/schema/plan'
import {
  asRotation,
  assemblySchema,
  rotationVector,
  scaleVector,
  type DirectorScene,
  type SceneObject,
} from '#director-document/schema/scene'
import { textSchema, vectorSchema } from '#director-document/schema/values'

export const assemblyMotionSchema = z.strictObject({
  assetId: textSchema(100),
  duration: durationSchema.optional(),
  translation: vectorSchema.optional(),
  rotationDegrees: vectorSchema.optional(),
  scaleFactor: assemblySchema.shape.scale.default(1),
})

/** How far a part may stray from its true path between two keyframes, in metres. */
const ACCURACY = 0.005

/** Moves a prop as one body, by a track for each of its parts. */
export function animateStageAsset(
  scene: DirectorScene,
  plan: Partial<AnimationPlan>,
  request: z.input<typeof assemblyMotionSchema>,
  /** Films a plan that has no camera yet. */
  view: CameraView,
  translate: Translate,
) {
  const {
    assetId,
    duration = plan.duration ?? 4,
    translation = vector(),
    rotationDegrees = vector(),
    scaleFactor,
  } = assemblyMotionSchema.parse(request)
  const parts = scene.objectList.filter(({ assembly }) => assembly?.id === assetId)
  // The pivot's state is read off the first part and used for all of them.
  const start = parts[0]?.assembly
  if (!start) throw new Error('Assembly not found. Read the current asset IDs before animating.')
  // A plan without a duration sets no limit, and takes on that of the motion.
  if (duration > (plan.duration ?? Infinity))
    throw new Error('The motion exceeds the current plan duration. Extend the plan explicitly first.')

  const turn = byAxis(axis => radians(rotationDegrees[axis]))
  // The sum over the axes is an upper bound for the whole turn: 90 degrees about two axes counts
  // as 180.
  const angle = AXES.reduce((sum, axis) => sum + Math.abs(turn[axis]), 0)
  const reach = Math.max(
    ...parts.map(part => distance(part.position, start.position) + primitiveBoundingRadius(part)),
  )
  // A bound on the second derivative of a part's path, with time running from 0 to 1. The first
  // term comes from turning, the second from turning and scaling at once. Translation runs
  // straight and adds nothing.
  const curvature = reach * (Math.max(1, scaleFactor) * angle ** 2 + 2 * Math.abs(scaleFactor - 1) * angle)
  // Straight pieces stray by at most curvature / (8 * steps²), solved here for steps. A reach of 1
  // m and a turn of 90 degrees give 2.47 / 0.04, about 61.7, whose root 7.85 becomes 8 steps. The
  // last term keeps a step under half a turn, beyond which a rotation between two keyframes would
  // go the short way round; a full turn thus takes at least 3 steps, however small the prop.
  const steps = Math.max(1, Math.ceil(Math.sqrt(curvature / (8 * ACCURACY))), Math.ceil(angle / radians(170)))
  // One more than the steps, as both ends have a frame.
  const framesPerPart = steps + 1
  if (framesPerPart > MOST_TRACK_FRAMES)
    throw new Error(
      'Rigid motion needs more than 120 frames per part at 5 mm accuracy. Reduce the angle or scale change, or split the motion into separate plans.',
    )
  const objectIds = parts.map(({ halvixId }) => halvixId)
  // Tracks of the same parts are dropped before counting, so animating a prop again doesn't use up
  // the frame limit twice.
  const kept = (plan.tracks ?? []).filter(({ objectId }) => !objectIds.includes(objectId))
  if (countKeyframes(kept) + parts.length * framesPerPart > MOST_PLAN_FRAMES)
    throw new Error(
      'Rigid motion exceeds the 2000-frame plan limit. Reduce the part count or split the motion into separate plans.',
    )

  const frameOf = (part: SceneObject, share: number) => {
    const pivot = {
      position: along(start.position, translation, share),
      rotation: asRotation(along(rotationVector(start.rotation), turn, share)),
      scale: start.scale * mix(1, scaleFactor, share),
    }
    // Where carryPart gives no rotation or scale, the part keeps its own.
    const { position, rotation = part.rotation, scale = part.scale } = carryPart(part, start, pivot)
    return { time: duration * share, position, rotation: rotationVector(rotation), scale: scaleVector(scale) }
  }
  const tracks = parts.map(part => ({
    objectId: part.halvixId,
    frames: Array.from({ length: framesPerPart }, (_, step) => frameOf(part, step / steps)),
  }))
  return {
    plan: animationPlanSchema.parse({
      name: plan.name ?? translate('整体道具动画'),
      duration: plan.duration ?? duration,
      tracks: [...kept, ...tracks],
      cameraFrames: plan.cameraFrames?.length
        ? plan.cameraFrames
        : [{ time: 0, view: viewOf(view), easing: 'linear' }],
    }),
    assetId,
    objectIds,
    framesPerPart,
    maxPositionErrorMeters: ACCURACY,
  }
}

/**
 * The radius of a sphere about the part's own centre that holds it, used to find how far from the
 * pivot its surface can lie. Too large costs frames, too small would break the accuracy promised.
 */
function primitiveBoundingRadius({ objType, geometry, scale }: SceneObject) {
  const {
    radius = 1,
    outerRadius = 1,
    tube = 1,
    length = 1,
    width = 1,
    height = 1,
    depth = 1,
    radiusTop = 0,
    radiusBottom = radius,
  } = geometry as Partial<Record<string, number>>
  // Half the height and the wider end make the longest line from the centre: radius 0.5 and height
  // 2 give about 1.12.
  const round = Math.hypot(Math.max(radiusTop, radiusBottom), height / 2)
  const radii: Partial<Record<string, number>> = {
    sphere: radius,
    ring: outerRadius,
    torus: radius + tube,
    capsule: radius + length / 2,
    cylinder: round,
    cone: round,
    plane: Math.hypot(width, height) / 2,
  }
  // Shapes outside the table count as a box, with half its diagonal. The largest scale of the
  // three axes applies in all directions, which keeps the bound on the high side.
  return (
    (radii[objType] ?? Math.hypot(width, height, depth) / 2) *
    Math.max(...Object.values(scaleVector(scale)).map(Math.abs))
  )
}
