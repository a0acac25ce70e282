/*
 * Plans a camera move around a subject and bakes it into keyframes. The scene is built on an
 * offscreen stage, the plan's existing animation is played to the time of each keyframe, and the
 * subject is measured there, so the camera follows what already moves. The starting view comes
 * from a preset, the request, the plan or the stage, and cameraPath turns it into positions over
 * time. A move is refused when its subject is missing or not visible, when it outlasts the plan,
 * or when a keyframe puts the camera inside a visible mesh. Because the stage is a single mutable
 * object, measuring and checking must happen right after it has been set to the time in question.
 */
import { Vector3 } from 'three'
import { boxCorners, type Box } from '#director-document/camera/frame-box'
import { frameShotPreset } from '#director-document/camera/shot-presets'
import { resolveViewTracking, withTracking } from '#director-document/camera/tracking'
import { membersOf } from '#director-document/edits/assemblies'
import { invert, lookRotation, radians, rotate } from '#director-document/math/rotations'
import {
  along,
  copyVector,
  distance,
  normalize,
  subtract,
  type Vector,
} from '#director-document/math/vectors'
import type { CameraFrame, CameraView } from '#director-document/schema/camera'
import { animationPlanSchema, type AnimationPlan } from '#director-document/schema/plan'
import { isMannequin, type DirectorScene } from '#director-document/schema/scene'
import { createBvhIntersector } from '#renderer/director/inspect/intersector'
import { visibleMeshesOf, worldPositionOf } from '#renderer/director/inspect/measure-objects'
import { withOffscreenStage } from '#renderer/director/stage/offscreen'
import { ownViewOf } from '#renderer/director/stage/own-view'
import { buildPlanAnimation } from '#renderer/director/stage/plan-player'
import type { DirectorStage, StageLook } from '#renderer/director/stage/stage-types'
import { translateUi } from '#renderer/i18n'
import {
  assertCoherentMove,
  cameraMoveSchema,
  cameraPath,
  PATH_ACCURACY,
  type CameraMove,
} from './camera-path.ts'

export type CameraMovePlan = Awaited<ReturnType<typeof planCameraMove>>
type Subject = ReturnType<typeof measure>

/**
 * Presets whose start is moved back, if need be, until the whole subject fits in the frame.
 */
const WIDE_SHOTS = ['frontWide', 'highWide', 'lowWide', 'birdsEye']
/** The share of the frame that a wide shot lets its subject fill. */
const FILL = 0.92

/** Bakes a move into linear camera keyframes, which replace those of the plan. What moves in the plan is followed. */
export async function planCameraMove(
  scene: DirectorScene,
  plan: Partial<AnimationPlan>,
  request: CameraMove,
  look: StageLook,
  signal?: AbortSignal,
) {
  const move = cameraMoveSchema.parse(request)
  const { kind, subjectObjectId, endSubjectObjectId, duration = plan.duration ?? 4 } = move
  assertCoherentMove(move)
  // Ids left out of the request are skipped. One that is given must match an object or an assembly
  // with at least one member.
  if (
    [subjectObjectId, move.lookAtObjectId, endSubjectObjectId].some(
      id => id && !membersOf(scene.objectList, id).length,
    )
  )
    throw new Error('Camera subject does not exist. Read current object and assembly IDs.')
  if (duration > (plan.duration ?? Infinity))
    throw new Error('The camera move exceeds the plan duration. Extend the plan explicitly first.')

  // A plan that doesn't yet pass the schema yields undefined here instead of an error; the scene
  // then stands still while the move is baked.
  const playing = animationPlanSchema.safeParse(plan).data
  const baked = await withOffscreenStage(scene, look, stage => bake(stage, move, duration, playing), signal)
  signal?.throwIfAborted()
  // Without a watched object, the subject itself is reported as the one looked at.
  const { cameraFrames, lookAtObjectId = subjectObjectId } = baked
  const { name = translateUi('运镜方案'), tracks = [] } = plan
  // Who should be seen when, which applies to a pan: the subject at the start and, if there is a
  // second one, that at the end. Other moves name their watched object as required throughout.
  const ends = [
    { time: 0, objectIds: [subjectObjectId] },
    ...(endSubjectObjectId ? [{ time: duration, objectIds: [endSubjectObjectId] }] : []),
  ]
  // The plan keeps its own duration. A move of 3 s in a plan of 10 s has its last keyframe at 3 s.
  return {
    plan: animationPlanSchema.parse({ name, duration: plan.duration ?? duration, tracks, cameraFrames }),
    kind,
    subjectObjectId,
    lookAtObjectId,
    cameraFrames: cameraFrames.length,
    procedureOffsetErrorMeters: PATH_ACCURACY,
    accuracyScope:
      'Analytic procedure offsets relative to the sampled subject. Existing body/bounds motion is checked by trajectory sampling.',
    easing: 'one-global-smoothstep-baked-to-linear',
    requiredSubjectObjectIds: kind === 'pan' ? [] : [lookAtObjectId],
    subjectSchedule: kind === 'pan' ? ends : [],
  }
}

/**
 * Runs inside the offscreen stage. The start view is settled once at time zero, then one pass over
 * the path measures, checks and stores each keyframe.
 */
function bake(stage: DirectorStage, move: CameraMove, duration: number, playing?: AnimationPlan) {
  const { kind, subjectObjectId, endSubjectObjectId, startShotPresetId: presetId } = move
  const player = playing && buildPlanAnimation(stage, playing)
  // measure reads world positions, so the matrices must be brought up to date after each jump,
  // also when there is no player.
  const goTo = (time: number) => (player?.setTime(time), stage.scene.updateMatrixWorld())
  const measured = (id?: string) => (id ? measure(stage, id) : undefined)
  goTo(0)
  const subject = measure(stage, subjectObjectId)
  if (kind === 'push' && subject.headless)
    throw new Error(
      'The character head is hidden. Restore it or choose a wider move instead of a face close-up.',
    )
  const overShoulder = presetId?.startsWith('overShoulder')
  // An over-the-shoulder shot needs a second person. If the request names none, the nearest
  // visible mannequin is taken.
  const lookAtObjectId = move.lookAtObjectId ?? (overShoulder ? nearestPartner(stage, subject) : undefined)

  // A preset comes before a view in the request, then the first camera keyframe of the plan, then
  // the stage's own view.
  const given = presetId
    ? presetView(presetId, subject, stage.camera.aspect, measured(lookAtObjectId)?.head)
    : (move.startView ?? playing?.cameraFrames[0]!.view ?? ownViewOf(stage))
  // Turns a view bound to objects into fixed positions, as they are at time zero, because the path
  // is computed from plain points.
  const resolved = resolveViewTracking(given, stage.resolveTarget)
  const start = WIDE_SHOTS.includes(presetId ?? '')
    ? widened(resolved, subject.bounds, stage.camera.aspect)
    : resolved
  const path = cameraPath(move, start, subject)

  // One frame more than the steps, so that both ends are included. With 8 steps over 4 s, step 2
  // falls at 1 s.
  const cameraFrames = Array.from({ length: path.steps + 1 }, (_, step): CameraFrame => {
    const time = duration * (step / path.steps)
    goTo(time)
    // Both are measured at the same moment, after goTo; a measurement kept from an earlier step
    // would lag behind a moving subject.
    const [now, watched] = [measure(stage, subjectObjectId), measured(lookAtObjectId)]
    const { position, target: ahead } = path.at(
      { ...now, end: measured(endSubjectObjectId)?.centre },
      step / path.steps,
    )
    // Over the shoulder the camera aims at the other's head, otherwise at the watched object's
    // centre. Without a watched object the path says where to look.
    const target = (overShoulder ? watched?.head : watched?.centre) ?? ahead
    // The stage still stands at this frame's time, so the check sees moving objects where they are
    // then. Positions between keyframes aren't tested.
    assertClear(stage, position, time)
    // Apart from a pan, position and target are stored relative to the objects as well, so the
    // view can go on following them. A pan keeps fixed points, as its aim may pass from one
    // subject to another.
    const tracking =
      kind === 'pan' ? {} : { follow: boundTo(now, position), lookAt: boundTo(watched ?? now, target) }
    // Lens and roll stay those of the start view; only position and target change along the way.
    return {
      time,
      easing: 'linear',
      view: withTracking({ camera: { ...start.camera, position }, controls: { target } }, tracking),
    }
  })
  return { cameraFrames, lookAtObjectId }
}

/** An object, or all parts of a prop, as they stand now. */
function measure(stage: DirectorStage, id: string) {
  // The bounds cover all parts, while id, origin, head and direction are taken from the first one.
  // The id must have members, or records[0] is undefined; planCameraMove has checked this for the
  // ids in the request.
  const records = membersOf(stage.source.objectList, id)
  const first = stage.objectOf(records[0]!.halvixId)
  if (!first) throw new Error('Camera subject could not be resolved in the rendered scene.')
  const { box } = createBvhIntersector()
  const bounds = box(records.flatMap(({ halvixId }) => visibleMeshesOf(stage.objectOf(halvixId))))
  if (bounds.isEmpty()) throw new Error('The camera subject has no visible geometry.')
  // When no visible head is found, the centre of the whole body stands in for it. For a mannequin
  // that is marked as headless, which rules out a push.
  const head = box(visibleMeshesOf(first.getObjectByName('head')))
  const facing = first.getWorldDirection(new Vector3())
  // Yaw is zero when facing along +z and a quarter turn when facing along +x.
  return {
    id: records[0]!.halvixId,
    bounds,
    centre: copyVector(bounds.getCenter(new Vector3())),
    head: copyVector((head.isEmpty() ? bounds : head).getCenter(new Vector3())),
    headless: isMannequin(records[0]) && head.isEmpty(),
    height: bounds.max.y - bounds.min.y,
    origin: worldPositionOf(first),
    yaw: Math.atan2(facing.x, facing.z),
  }
}

/**
 * The offset is taken in world axes from the object's origin: a camera at (1, 1.5, 5) and an
 * origin at (1, 0, 2) give (0, 1.5, 3).
 */
const boundTo = ({ id, origin }: Subject, point: Vector) => ({
  objectId: id,
  point: 'root' as const,
  offset: subtract(point, origin),
})

/**
 * Hidden mannequins are filtered out before measuring, because measure throws when nothing is
 * visible. Distance runs from centre to centre.
 */
function nearestPartner(stage: DirectorStage, { id, centre }: Subject) {
  const [partner] = stage.source.objectList
    .filter(object => isMannequin(object) && !object.hidden && object.halvixId !== id)
    .map(({ halvixId }) => measure(stage, halvixId))
    .sort((a, b) => distance(a.centre, centre) - distance(b.centre, centre))
  if (!partner)
    throw new Error(
      'An over-the-shoulder move needs another visible subject. Add one or specify lookAtObjectId.',
    )
  return partner.id
}

/**
 * The root handed on is the centre of the bounds brought down to their lowest point, which can
 * differ from the object's origin.
 */
const presetView = (
  presetId: string,
  { id, centre, bounds, origin, height, yaw }: Subject,
  aspect: number,
  other?: Vector,
) =>
  frameShotPreset(presetId, { id, root: { ...centre, y: bounds.min.y }, origin, height, yaw, other }, aspect)

/** Steps back along the line of sight until all of a box is in the frame. */
function widened({ camera, controls }: CameraView, bounds: Box, aspect: number): CameraView {
  // How far off the axis a point may lie for each metre of depth. With a field of view of 40
  // degrees it is 0.92 * tan 20°, about 0.335.
  const slope = FILL * Math.tan(radians(camera.fov) / 2)
  // Brings corners into camera axes, where the camera looks along -z and a positive z means nearer
  // to it.
  const toCamera = invert(lookRotation(camera.position, controls.target, camera.roll))
  // The distance from the target that each corner asks for. A corner 1 m above the axis and 0.5 m
  // nearer needs 0.5 + 1 / 0.335, about 3.49 m. The last term keeps corners near the axis in front
  // of the near plane.
  const needs = boxCorners(bounds)
    .map(corner => rotate(subtract(corner, controls.target), toCamera))
    .map(
      ({ x, y, z }) => z + Math.max(Math.abs(x) / (slope * aspect), Math.abs(y) / slope, camera.near + 0.05),
    )
  // The present distance is among the candidates, so the camera can move back but not closer.
  const far = Math.max(distance(camera.position, controls.target), ...needs)
  return {
    camera: {
      ...camera,
      position: along(controls.target, normalize(subtract(camera.position, controls.target)), far),
    },
    controls,
  }
}

/**
 * Throws on the first object with a visible mesh around the camera. The caller must have set the
 * stage to the given time, which is used here for the message alone.
 */
function assertClear({ source, objectOf }: DirectorStage, position: Vector, time: number) {
  const { inside } = createBvhIntersector()
  const point = new Vector3().copy(position)
  const hit = source.objectList.find(({ halvixId }) =>
    visibleMeshesOf(objectOf(halvixId)).some(mesh => inside(mesh, point)),
  )
  if (hit)
    throw new Error(
      `Camera enters object ${hit.halvixId} at ${time.toFixed(3)} s. Increase clearance or choose another start shot.`,
    )
}
