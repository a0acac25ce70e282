/*
 * Compares a staged scene before and after an edit: what changed, which actors must then be in the
 * picture, and which collisions were there already. `compareStaged` only compares data, while
 * `collisionsBefore` also plays the earlier scene offscreen and keeps the deepest intrusion for
 * each pair of objects. The last measurement is kept in the module-level `latest`, so later calls
 * with the same start reuse it.
 */
import { sameJson } from '#contracts/json'
import { viewOf } from '#director-document/schema/camera'
import { animationPlanSchema, type AnimationPlan } from '#director-document/schema/plan'
import {
  findObject,
  isMannequin,
  type DirectorScene,
  type SceneObject,
} from '#director-document/schema/scene'
import { withOffscreenStage } from '#renderer/director/stage/offscreen'
import { buildPlanAnimation } from '#renderer/director/stage/plan-player'
import type { DirectorStage, StageLook } from '#renderer/director/stage/stage-types'
import { nextTurn } from '#renderer/page'
import type { KnownCollisions } from './checks.ts'
import { inspectStageSample } from './sample.ts'
import { sampleTimes } from './sample-times.ts'

/** A scene, and what plays in it. */
export type StagedScene = { scene: DirectorScene; plan?: Partial<AnimationPlan> }

/**
 * The plan's camera frames take precedence over the scene's own still view.
 */
const framingOf = ({ scene, plan }: StagedScene) => plan?.cameraFrames ?? viewOf(scene.sceneConfig)

/** What decides an object's place and shape in a picture. */
function fingerprint(object?: SceneObject) {
  // Without an object there is no fingerprint, so one that the edit added counts as changed.
  if (!object) return undefined
  // A property left out here, such as a name or a colour, can change without the object counting
  // as changed.
  const { objType, geometry, position, rotation, scale, pose, bodyType, hiddenParts, material } = object
  const { opacity, transparent, wireframe } = material
  return [
    ...[objType, geometry, position, rotation, scale, pose, bodyType, hiddenParts],
    ...[opacity, transparent, wireframe],
  ]
}

/** What an edit has made of a stage, whoever made it. */
export function compareStaged(after: StagedScene, before: StagedScene) {
  const tracksOf = ({ plan }: StagedScene, id: string) =>
    (plan?.tracks ?? []).filter(({ objectId }) => objectId === id)
  const isChanged = (id: string) =>
    !sameJson(fingerprint(findObject(after.scene, id)), fingerprint(findObject(before.scene, id)))
  return {
    reframed: !sameJson(framingOf(after), framingOf(before)),
    isAnimated: (id: string) => tracksOf(after, id).length > 0,
    isChanged,
    movesAsBefore: (id: string) => !isChanged(id) && sameJson(tracksOf(after, id), tracksOf(before, id)),
  }
}

/** Unless others were named, these must be in the picture: actors who have changed or move, or are framed anew. */
export function subjectsOfEdit(
  after: StagedScene,
  before: StagedScene,
  isFramedAnew: (id: string) => boolean = () => compareStaged(after, before).reframed,
) {
  // The default `isFramedAnew` ignores the id, so a new framing makes every mannequin in the scene
  // a subject, even those that stand still.
  const { isChanged, isAnimated } = compareStaged(after, before)
  return after.scene.objectList
    .filter(isMannequin)
    .map(({ halvixId }) => halvixId)
    .filter(id => isChanged(id) || isAnimated(id) || isFramedAnew(id))
}

/** What was there before an edit, which answers only for collisions that it makes or worsens. */
export async function collisionsBefore(
  after: StagedScene,
  before: StagedScene,
  look: StageLook,
  signal?: AbortSignal,
): Promise<KnownCollisions> {
  const { reframed, movesAsBefore } = compareStaged(after, before)
  const depths = await depthsIn(before, look, signal)
  return {
    depthOf: ids => depths.get(pairKey(ids)) ?? 0,
    // Needs no measuring: if neither the framing nor the object has changed, a camera inside it
    // now was inside it before.
    holdsCamera: id => !reframed && movesAsBefore(id),
  }
}

/** A run looks many times, and always beside the same start. */
let latest: { objects?: unknown; tracks?: unknown; depths: Map<string, number> } = { depths: new Map() }

async function depthsIn({ scene, plan }: StagedScene, look: StageLook, signal?: AbortSignal) {
  const { objectList: objects } = scene
  // Without tracks, or with a plan that fails the schema, the scene is measured once as it stands,
  // at time 0.
  const played = plan?.tracks?.length ? animationPlanSchema.safeParse(plan).data : undefined
  const tracks = played && plan?.tracks
  // Compared by identity, not by content, so changed objects or tracks must arrive as new arrays
  // to be measured again.
  if (latest.objects === objects && latest.tracks === tracks) return latest.depths
  const depths = new Map<string, number>()

  async function measure(stage: DirectorStage) {
    const player = played && buildPlanAnimation(stage, played)
    for (const time of played ? sampleTimes(played) : [0]) {
      player?.setTime(time)
      const options = { signal, subjects: new Set<string>(), mode: 'checks' } as const
      const { intersections } = await inspectStageSample(stage, scene, time, options)
      // Keeps the greatest depth over all sampled times: 0.01 and then 0.04 for one pair leaves
      // 0.04.
      for (const { objectIds, detectedDepth } of intersections)
        depths.set(pairKey(objectIds), Math.max(detectedDepth, depths.get(pairKey(objectIds)) ?? 0))
      await nextTurn()
    }
  }
  // Fewer than two objects can't collide, so no stage is set up for them.
  if (objects.length > 1) await withOffscreenStage(scene, look, measure, signal)
  // Set only after measuring has ended; a run that throws or is aborted leaves the former result
  // in place.
  latest = { objects, tracks, depths }
  return depths
}

/**
 * Sorted, so that a pair has one key whichever object is named first. `toSorted` leaves the
 * caller's order alone.
 */
const pairKey = (ids: string[]) => ids.toSorted().join('\n')
