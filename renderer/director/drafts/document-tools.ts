/*
 * Gives a model its tools for reading and changing one draft, which holds a scene, an animation
 * plan, a selection and a report. Apart from `editDocument`, which goes through `draft.edit`, an
 * editing tool takes `draft.state`, has a helper work out the next scene or plan, and passes the
 * result to `draft.commit`, with a new selection where one is due. Replies carry IDs and receipts
 * instead of the whole scene or plan. `readSection` serves the reads, and `newObjects` makes what
 * `addStageAsset` puts on the stage.
 */
import { z } from 'zod'
import { failure } from '#contracts/errors'
import { sameJson } from '#contracts/json'
import {
  assemblyEditSchema,
  editAssembly,
  groupObjects,
  groupRequestSchema,
  listAssemblies,
} from '#director-document/edits/assemblies'
import { addObjects, selectionIdOf } from '#director-document/edits/objects'
import { applyPosePreset, posePresets } from '#director-document/library/poses'
import { recordPosePreset } from '#director-document/plans/timeline-operations'
import { mannequinBodyTypeIds } from '#director-document/schema/mannequin'
import type { CameraView } from '#director-document/schema/camera'
import { animationPlanSchema } from '#director-document/schema/plan'
import {
  directorSceneSchema,
  findObject,
  type DirectorScene,
  type SceneObject,
} from '#director-document/schema/scene'
import { timeSchema, trimmedSchema, vectorSchema } from '#director-document/schema/values'
import { directorGuideFor, guideRequestSchema } from '#renderer/director/drafts/guide'
import { animateStageAsset, assemblyMotionSchema } from '#renderer/director/motion/assembly-motion'
import type { CameraMovePlan } from '#renderer/director/motion/camera-move'
import { cameraMoveSchema, type CameraMove } from '#renderer/director/motion/camera-path'
import { buildStageAsset, propTemplateSchema } from '#renderer/director/motion/prop-templates'
import { translateUi } from '#renderer/i18n'
import type { DocumentDraft } from './document-draft.ts'
import { draftTool, jsonSchemaOf, noArguments } from './draft-tool.ts'
import { countedActor, libraryObjects, stageLibrary } from './library-objects.ts'
import {
  assertDraftSize,
  patchBatchSchema,
  readDocumentPath,
  readDocumentSchema,
  resolvePatchTarget,
  type Draft,
} from './patch.ts'

export type DocumentToolOptions = {
  /** The playhead when the turn began. */
  time: number
  /** Where a plan's camera begins. */
  view: CameraView
  /**
   * The returned `plan` replaces the one in the draft. All its other fields go back to the model
   * as the receipt.
   */
  planCameraMove(draft: Draft, move: CameraMove, signal?: AbortSignal): Promise<CameraMovePlan>
}

/**
 * Fields that don't suit the kind are accepted and ignored: `newObjects` reads `bodyType` for
 * actors alone, `presetId` for props and sets, and `name` for actors and props.
 */
const addAssetSchema = z.strictObject({
  kind: z.enum(['actor', 'prop', 'set']),
  presetId: z.string().min(1).optional(),
  bodyType: z.enum(mannequinBodyTypeIds).optional(),
  name: trimmedSchema(100).optional(),
  position: vectorSchema.optional(),
})

export const poseRequestSchema = z.strictObject({
  objectId: z.string().min(1).optional(),
  presetId: z.string().min(1),
  time: timeSchema.optional(),
})

export const POSE_WITHOUT_TIME = '基础场景姿势不使用动画时间'

export const documentSchemas = () => ({
  scene: jsonSchemaOf(directorSceneSchema),
  plan: jsonSchemaOf(animationPlanSchema),
})

/**
 * `actor` must be the very object in `scene.objectList`, since it is matched by identity. With a
 * copy of it, no object would be posed.
 */
export const withPose = (scene: DirectorScene, actor: SceneObject, presetId: string): DirectorScene => ({
  ...scene,
  objectList: scene.objectList.map(object => (object === actor ? applyPosePreset(object, presetId) : object)),
})

/**
 * After an ungroup the assembly is gone, so its first former part is selected: `['a', 'b', 'c']`
 * gives `['a']`. A removal leaves nothing to select.
 */
export const selectionAfter = ({ action, assetId, objectIds }: ReturnType<typeof editAssembly>) =>
  action === 'remove' ? [] : action === 'ungroup' ? objectIds.slice(0, 1) : [assetId]

export function documentTools(draft: DocumentDraft, options: DocumentToolOptions) {
  // Read once, so the list of tools is settled here. The two motion tools are offered in animation
  // mode alone.
  const { mode } = draft

  const motionTools = [
    draftTool('planCameraMove', cameraMoveSchema, async (move, signal) => {
      const { plan, ...receipt } = await options.planCameraMove(draft.state, move, signal)
      draft.commit({ plan }, [move.subjectObjectId])
      return receipt
    }),
    draftTool('animateStageAsset', assemblyMotionSchema, motion => {
      const { state } = draft
      const { plan, ...receipt } = animateStageAsset(
        state.scene,
        state.plan,
        motion,
        options.view,
        translateUi,
      )
      draft.commit({ plan })
      return receipt
    }),
  ]

  return [
    draftTool('readDocument', readDocumentSchema, request => {
      // A read has the same size limit as a draft, so a section that is too large must be read in
      // parts with a narrower path.
      const value = readSection(draft, request)
      assertDraftSize(value)
      return { value, selectedObjectIds: draft.state.selection, ...draft.state.report }
    }),
    draftTool('editDocument', patchBatchSchema, ({ operations }) => draft.edit(operations)),
    ...(mode === 'animation' ? motionTools : []),
    draftTool('getDirectorGuide', guideRequestSchema, request =>
      directorGuideFor(request, draft.state.scene),
    ),
    draftTool('buildStageAsset', propTemplateSchema, request => {
      const { scene, assetId, objectIds, kind, parts } = buildStageAsset(
        draft.state.scene,
        request,
        translateUi,
      )
      return { assetId, objectIds, kind, parts, ...draft.commit({ scene }, [assetId]) }
    }),
    draftTool('createStageAssembly', groupRequestSchema, request => {
      const { scene, assetId, objectIds } = groupObjects(draft.state.scene, request)
      return {
        assetId,
        objectIds,
        assets: listAssemblies(scene.objectList),
        ...draft.commit({ scene }, [assetId]),
      }
    }),
    draftTool('getStageLibrary', noArguments, () => ({
      ...stageLibrary,
      poses: posePresets.map(({ id, name }) => ({ id, name })),
    })),

    draftTool('addStageAsset', addAssetSchema, request => {
      const added = newObjects(draft.state.scene, request)
      // `added[0]!` relies on `newObjects` failing for an unknown preset instead of giving an
      // empty list.
      const report = draft.commit({ scene: addObjects(draft.state.scene, added) }, [selectionIdOf(added[0]!)])
      return {
        assets: listAssemblies(added),
        objectIds: added.map(({ halvixId }) => halvixId),
        objects: added.length,
        ...report,
      }
    }),

    draftTool('updateStageAsset', assemblyEditSchema, request => {
      const edit = editAssembly(draft.state.scene, request, translateUi)
      const { scene, ...receipt } = edit
      const { plan } = draft.state
      // An edit can take objects out of the scene, and `validateDocumentDraft` refuses a track
      // whose object is missing, so those tracks go in the same commit. In scene mode this is
      // `false` and the plan passes as it is. An emptied list is still truthy, so `[]` replaces
      // the old tracks.
      const tracks =
        mode === 'animation' && plan.tracks?.filter(({ objectId }) => findObject(scene, objectId))
      // Without a change nothing is committed, and the selection stays as it was.
      if (edit.changed)
        draft.commit({ scene, plan: tracks ? { ...plan, tracks } : plan }, selectionAfter(edit))
      // Read from `draft.state` again, because a commit above may have brought a new report.
      return { ...receipt, ...draft.state.report }
    }),

    draftTool('applyActorPose', poseRequestSchema, ({ objectId, presetId, time }) => {
      const { scene, plan, selection } = draft.state
      // The selection stands in for a missing `objectId` only when it holds exactly one ID; with
      // two or more the target would be ambiguous.
      const actor = findObject(scene, objectId ?? (selection.length === 1 ? selection[0] : undefined))
      if (!actor) throw failure('请先读取草稿并指定真实的人偶 objectId')
      // A time of 0 passes, as it is falsy.
      if (mode === 'scene' && time) throw failure(translateUi(POSE_WITHOUT_TIME))
      const playable = draft.playable()
      if (mode === 'animation' && !playable) throw failure(translateUi('请先补齐动画方案，再按时间录入姿势'))
      time ??= options.time
      // A playable plan gets the pose as a recording at `time`, and the scene stays as it is.
      // Otherwise the pose goes into the scene itself, which is parsed again so that an invalid
      // result fails before the commit.
      const posed = playable
        ? { scene, plan: recordPosePreset(scene, playable, actor.halvixId, presetId, time) }
        : { scene: directorSceneSchema.parse(withPose(scene, actor, presetId)), plan }
      // Applying a pose that is already there commits nothing and reports `changed: false`.
      const changed = !sameJson(posed, { scene, plan })
      if (changed) draft.commit(posed)
      return {
        objectId: actor.halvixId,
        presetId,
        mode,
        ...(playable && { time }),
        changed,
        ...draft.state.report,
      }
    }),
  ]
}

function readSection(
  { state, plans }: DocumentDraft,
  { section, planId, path, ...target }: z.output<typeof readDocumentSchema>,
) {
  // Schemas hold no objects, tracks or old plans, so an ID has nothing to point at here. Only
  // `path` applies.
  if (section === 'schema') {
    if (target.objectId || target.joint || planId) throw failure('schema 不支持 objectId、joint 或 planId')
    return readDocumentPath(documentSchemas(), path)
  }
  if (section !== 'history' && planId) throw failure('planId 仅用于只读 history')
  // A history read without `planId` finds no plan either, and ends in the failure below.
  const root = section === 'history' ? plans.find(({ id }) => id === planId) : state[section]
  if (!root) throw failure('历史方案不存在，请从摘要中选择有效 planId')
  // An old plan has its tracks where the current one has them, so history resolves as a plan. If
  // the track of the given object is at index 2, the path `['frames']` becomes `['tracks', 2,
  // 'frames']`.
  return readDocumentPath(root, [
    ...resolvePatchTarget(root, { ...target, section: section === 'scene' ? section : 'plan' }),
    ...path,
  ])
}

function newObjects(
  scene: DirectorScene,
  { kind, presetId, bodyType, name, position }: z.output<typeof addAssetSchema>,
) {
  const objects =
    kind === 'actor' ? countedActor(scene, bodyType, position) : libraryObjects(kind, presetId, position)
  // `countedActor` gives a list in every case, so this concerns props and sets, including a
  // request without `presetId`.
  if (!objects)
    throw failure(
      kind === 'prop'
        ? '道具预设不存在，请先读取 getStageLibrary'
        : '场景预设不存在，请先读取 getStageLibrary',
    )
  if (!name || kind === 'set') return objects
  // Parts of an assembly keep their own names. The requested name goes on the `assembly` record of
  // each part, so that the parts agree on it.
  return objects.map(object =>
    object.assembly ? { ...object, assembly: { ...object.assembly, name } } : { ...object, name },
  )
}
