/*
 * Keeps a private copy of a scene and its animation plan and applies patches to it, checking each
 * result before it becomes the current state. Patches and camera reconciliation both end in
 * `commit`, which validates, replaces the state whole and raises the revision. Outside animation
 * mode the plan is read-only: patches to it are refused and its frames are left out of
 * reconciliation. Comparisons with `start` tell the caller whether scene or plan differ from what
 * was handed in.
 */
import { failure } from '#contracts/errors'
import { sameJson } from '#contracts/json'
import { validateTrackingTargets, type SnapshotRequest } from '#director-document/camera/tracking'
import { listAssemblies, membersOf } from '#director-document/edits/assemblies'
import { expandTurnKeyframes } from '#director-document/plans/turns'
import { copyJson } from '#director-document/records'
import type { DirectorMode } from '#director-document/schema/activity'
import { viewOf, type CameraView } from '#director-document/schema/camera'
import {
  animationOf,
  animationPlanSchema,
  planFieldsSchema,
  type AnimationPlan,
  type StoredPlan,
} from '#director-document/schema/plan'
import { directorSceneSchema, type DirectorScene } from '#director-document/schema/scene'
import {
  applyDocumentPatch,
  assertDraftSize,
  validateDocumentDraft,
  type DocumentPatchOperation,
  type Draft,
} from './patch.ts'

export type DocumentDraft = ReturnType<typeof createDocumentDraft>
export type DocumentDraftOptions = {
  scene: DirectorScene
  plan?: AnimationPlan
  plans?: StoredPlan[]
  mode?: DirectorMode
  selectedObjectIds?: string[]
}

/** Frees views from deleted objects, so that they keep their framing. */
export type DetachViews = (
  requests: SnapshotRequest[],
) => Promise<{ views: CameraView[]; detachedBindings: number; changedIndices: number[] }>

/** A private copy of a scene and a plan. Its `state` is only ever replaced whole, so an earlier one is a checkpoint. */
export function createDocumentDraft({
  scene,
  plan,
  plans = [],
  mode = 'animation',
  selectedObjectIds = [],
}: DocumentDraftOptions) {
  const animates = mode === 'animation'
  // The input is copied first, so the caller's records stay untouched. A missing plan becomes one
  // without tracks or camera frames.
  const first = validateDocumentDraft(
    copyJson({ scene, plan: plan ? animationOf(plan) : { tracks: [], cameraFrames: [] } }),
    mode,
  )
  const start = { ...first.draft, report: first.report, selection: selectedObjectIds, revision: 0 }
  const owner = { state: start }
  const current = (): Draft => ({ scene: owner.state.scene, plan: owner.state.plan })
  // Ids whose objects have gone are filtered on reading and stay in the state, so they count again
  // when the objects return.
  const selected = () =>
    owner.state.selection.filter(id => membersOf(owner.state.scene.objectList, id).length)

  // Validation comes before the assignment, so a refused change leaves state and revision as they
  // were. Sections that aren't given are taken from the current state.
  function commit(changes: Partial<Draft>, selection = owner.state.selection) {
    const { draft, report } = validateDocumentDraft({ ...current(), ...changes }, mode)
    owner.state = { ...draft, report, selection, revision: owner.state.revision + 1 }
    return report
  }

  /** All or nothing. */
  function edit(operations: DocumentPatchOperation[]) {
    assertDraftSize({ operations })
    if (!animates && operations.some(({ section }) => section === 'plan'))
      throw failure('本轮只编辑基础场景，动画方案只读；需要动画时请选择 animation 模式')
    const before = current()
    // Only the outer object is new here. Each section that an operation touches must be copied
    // before patching, or the patch would change the current state and any checkpoint sharing it.
    const copy = { ...before }
    // copying the other section, too, would take as long as all the rest
    for (const section of new Set(operations.map(({ section }) => section)))
      Object.assign(copy, { [section]: copyJson(before[section]) })
    for (const operation of operations) applyDocumentPatch(copy, operation)
    const edited = directorSceneSchema.parse(copy.scene)
    const known = new Map(before.scene.objectList.map(({ assembly }) => [assembly?.id, assembly]))
    // An object may carry an assembly record only if it equals the one already known under that
    // id. Patches can therefore neither alter such a record nor introduce a new one, though they
    // may remove objects.
    if (edited.objectList.some(({ assembly }) => assembly && !sameJson(assembly, known.get(assembly.id))))
      throw failure('整体道具变换请使用 updateStageAsset，保留零件之间的关系')
    // tracks that are malformed are left for the validation to word
    const expands = animates && planFieldsSchema.shape.tracks.safeParse(copy.plan?.tracks).success
    // The earlier tracks go along, so that the expansion can compare the patched keyframes with
    // what was there before.
    const plan = expands
      ? expandTurnKeyframes(copy.plan, edited, { tracks: before.plan.tracks ?? [] })
      : copy.plan
    return { applied: operations.length, ...commit({ scene: edited, plan }) }
  }

  async function reconcileCameraViews(detach: DetachViews) {
    const { scene, plan, revision } = owner.state
    const frames = (animates && plan.cameraFrames) || []
    // The scene's own camera goes first, so views are shifted by one: frame 0 takes `views[1]`.
    const { views, detachedBindings } = await detach([
      { view: viewOf(scene.sceneConfig), time: 0 },
      ...frames,
    ])
    // Detaching is asynchronous, and an edit made meanwhile would be lost if the old scene were
    // committed over it.
    if (revision !== owner.state.revision) throw failure('草稿已更新，请重新读取')
    validateTrackingTargets(scene, views)
    const cameraFrames = frames.map((frame, index) => ({ ...frame, view: views[index + 1]! }))
    // If no binding was dropped, nothing is committed and the revision stays. Without frames the
    // plan is passed on as it is, so that frames left out in scene mode aren't replaced by an
    // empty list.
    if (detachedBindings)
      commit({
        scene: { ...scene, sceneConfig: { ...scene.sceneConfig, ...views[0] } },
        plan: frames.length ? { ...plan, cameraFrames } : plan,
      })
    return detachedBindings
  }

  // Gives counts in place of keyframes and camera frames, which keeps the result short however
  // long the animation is.
  function summary() {
    const { scene, plan, revision, report } = owner.state
    return {
      mode,
      revision,
      assets: listAssemblies(scene.objectList),
      selectedObjectIds: selected(),
      objects: scene.objectList.map(({ halvixId, name, objType, bodyType }) => ({
        halvixId,
        name,
        objType,
        bodyType,
      })),
      plan: {
        name: plan.name,
        duration: plan.duration,
        tracks: plan.tracks?.map(({ objectId, joint, frames }) => ({
          objectId,
          joint,
          frames: frames.length,
        })),
        cameraFrames: plan.cameraFrames?.length,
      },
      history: plans.map(({ id, name, duration, tracks, cameraFrames }) => ({
        id,
        name,
        duration,
        tracks: tracks.length,
        cameraFrames: cameraFrames.length,
      })),
      ...report,
    }
  }

  return Object.assign(owner, {
    mode,
    plans,
    start,
    commit,
    edit,
    selected,
    summary,
    reconcileCameraViews,
    // Compares content, so a scene edited and then put back counts as unchanged.
    sceneChanged: () => !sameJson(owner.state.scene, start.scene),
    planChanged: () => animates && !sameJson(owner.state.plan, start.plan),
    /** The plan, once it can be played. */
    playable: () =>
      animates && owner.state.report.planReady ? (owner.state.plan as AnimationPlan) : undefined,
    /** Fails while the plan is unfinished. */
    finishedPlan: () => animationPlanSchema.parse(validateDocumentDraft(current(), mode, true).draft.plan),
  })
}
