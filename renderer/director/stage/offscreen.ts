import pLimit from 'p-limit'
import { isChosen } from '#director-document/camera/own-view'
import { bindingsOf, resolveViewTracking, type SnapshotRequest } from '#director-document/camera/tracking'
import { viewOf, type CameraView } from '#director-document/schema/camera'
import type { DirectorScene } from '#director-document/schema/scene'
import { createDirectorStage } from './director-stage.ts'
import { ownViewOf } from './own-view.ts'
import { buildPlanAnimation } from './plan-player.ts'
import type { DirectorStage, StageLook } from './stage-types.ts'

/** The browser drops its oldest graphics context, the editor's, when too many are alive. */
const inTurn = pLimit(3)

/** Builds a stage that nobody sees, lends it, and frees it whatever happens. The work must not ask for another. */
export const withOffscreenStage = <Result>(
  scene: DirectorScene,
  look: StageLook,
  work: (stage: DirectorStage) => Result | Promise<Result>,
  signal?: AbortSignal,
) =>
  inTurn(async () => {
    signal?.throwIfAborted()
    const stage = await createDirectorStage(document.createElement('canvas'), scene, look)
    try {
      signal?.throwIfAborted()
      return await work(stage)
    } finally {
      stage.dispose()
    }
  })

/** A view of the scene at rest: one that is bound to objects stands where they are. */
const resolveViewForTarget = (
  scene: DirectorScene,
  view: CameraView,
  look: StageLook,
  signal?: AbortSignal,
) => withOffscreenStage(scene, look, stage => resolveViewTracking(view, stage.resolveTarget), signal)

/**
 * What a scene's own camera shows, for whoever begins there; the stored view where the stage can't be built.
 */
export async function resolveOwnView(scene: DirectorScene, look: StageLook, signal?: AbortSignal) {
  const stored = viewOf(scene.sceneConfig)
  const chosen = isChosen(stored)
  if (chosen && !bindingsOf(stored).length) return stored
  try {
    if (chosen) return await resolveViewForTarget(scene, stored, look, signal)
    return await withOffscreenStage(scene, look, stage => ownViewOf(stage), signal)
  } catch {
    signal?.throwIfAborted()
    return stored
  }
}

/** Each view resolved at its own moment of its own plan; one stage for each plan. */
export async function resolvePlanViews(
  scene: DirectorScene,
  requests: SnapshotRequest[],
  look: StageLook,
  signal?: AbortSignal,
) {
  const views: CameraView[] = []
  for (const [plan, group] of Map.groupBy(requests.entries(), ([, { plan }]) => plan)) {
    const resolveGroup = (stage: DirectorStage) => {
      const player = plan && buildPlanAnimation(stage, plan)
      for (const [index, { view, time }] of group) {
        player?.setTime(time)
        views[index] = resolveViewTracking(view, stage.resolveTarget)
      }
    }
    await withOffscreenStage(scene, look, resolveGroup, signal)
  }
  return views
}
