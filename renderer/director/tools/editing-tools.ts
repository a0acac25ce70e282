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
import { planEditSchema, planManageSchema } from '#director-document/plans/requests'
import { recordPosePreset } from '#director-document/plans/timeline-operations'
import { givenFields } from '#director-document/records'
import { inspectionOptionsSchema } from '#director-document/schema/activity'
import {
  cameraAnchorSchema,
  cameraViewSchema,
  easingSchema,
  MOST_ANCHORS,
  type CameraAnchor,
} from '#director-document/schema/camera'
import { mannequinBodyTypeIds } from '#director-document/schema/mannequin'
import { animationOf, durationSchema } from '#director-document/schema/plan'
import { findObject, type DirectorScene } from '#director-document/schema/scene'
import { timeSchema, trimmedSchema } from '#director-document/schema/values'
import { reorderAnchors } from '#renderer/director/drafts/camera-draft'
import {
  POSE_WITHOUT_TIME,
  poseRequestSchema,
  selectionAfter,
  withPose,
} from '#renderer/director/drafts/document-tools'
import { libraryObjects } from '#renderer/director/drafts/library-objects'
import { patchBatchSchema } from '#renderer/director/drafts/patch'
import type { Mutator } from '#renderer/director/document/document-types'
import { inScene } from '#renderer/director/model/scene-edits'
import type { Director } from '#renderer/director/model/use-director'
import { animateStageAsset, assemblyMotionSchema } from '#renderer/director/motion/assembly-motion'
import { planCameraMove } from '#renderer/director/motion/camera-move'
import { cameraMoveSchema } from '#renderer/director/motion/camera-path'
import { buildStageAsset, propTemplateSchema } from '#renderer/director/motion/prop-templates'
import { translateUi } from '#renderer/i18n'
import { commitCheckedPlan, commitPatches, withPlan } from './checked-edits.ts'
import { refusals } from './descriptions.ts'
import { commitOrFail, playhead, tool } from './director-tool.ts'

const GONE = '物体已不存在，请重新选择'
const NOT_MADE = '物体修改失败'
const id = z.string().min(1)
const nearby = z.number().min(-100).max(100)

const anchorEditSchema = z.strictObject({
  action: z.enum(['add', 'update', 'remove', 'reorder']),
  anchorId: id.optional(),
  name: trimmedSchema(100).optional(),
  anchorIds: z.array(id).max(100).optional(),
  view: cameraViewSchema.optional(),
  time: timeSchema.optional(),
})

/** Each of them is one step of undo. */
export function editingTools(director: Director) {
  const { store, data, selectedObjectId } = director

  /** What an agent adds takes the selection from nobody who has chosen something on the open stage. */
  function offer(id: string) {
    if (!director.editor.value?.selection.isSomethingChosen()) selectedObjectId.value = id
  }

  /** Commits an edit of a prop, and gives its receipt. */
  async function editProp<Edit extends { scene: DirectorScene; assetId: string }>(
    change: (scene: DirectorScene) => Edit,
    commit: (mutate: Mutator) => Promise<unknown>,
    select = (edit: Edit) => [edit.assetId],
  ) {
    let edit!: Edit
    await commit(inScene(scene => (edit = change(scene)).scene))
    offer(select(edit)[0] ?? '')
    const { scene, ...receipt } = edit
    return { saved: true, ...receipt }
  }

  return {
    editDirectorTimeline: tool(['saved', 'ready'], planEditSchema, async request => {
      await director.editTimeline(request, true)
      return { saved: true, planId: data.selectedPlanId, plan: store.selectedPlan.value }
    }),
    manageDirectorPlans: tool(['saved', 'ready'], planManageSchema, async request => {
      await director.managePlan(request, true)
      return {
        saved: true,
        selectedPlanId: data.selectedPlanId ?? '',
        plans: store.plans.value.map(({ id, name, duration }) => ({ id, name, duration })),
      }
    }),
    addDirectorMannequin: tool(
      ['loaded', 'ready'],
      z.strictObject({ bodyType: z.enum(mannequinBodyTypeIds), crowd: z.boolean() }).partial(),
      (request, signal) => director.addMannequin(request, { signal, select: offer }),
    ),

    planDirectorCameraMove: tool(['saved', 'free'], cameraMoveSchema, (move, signal) =>
      commitCheckedPlan(director, signal, async (scene, current) => {
        const { plan, ...receipt } = await planCameraMove(scene, current, move, director.look.value, signal)
        return {
          plan,
          receipt,
          requirements: {
            subjectObjectIds: receipt.requiredSubjectObjectIds,
            subjectSchedule: receipt.subjectSchedule,
          },
        }
      }),
    ),
    animateDirectorAssembly: tool(['saved', 'free'], assemblyMotionSchema, (motion, signal) =>
      commitCheckedPlan(director, signal, async (scene, current) => {
        const view = current.cameraFrames?.[0]?.view ?? (await director.ownView(signal))
        const { plan, ...receipt } = animateStageAsset(scene, current, motion, view, translateUi)
        return { plan, receipt, requirements: { subjectObjectIds: [motion.assetId] } }
      }),
    ),
    editDirector: tool(
      ['saved', 'ready'],
      patchBatchSchema.extend({ requirements: inspectionOptionsSchema.optional() }),
      ({ operations, requirements }, signal) => commitPatches(director, operations, requirements, signal),
    ),

    buildDirectorAsset: tool(['loaded', 'ready'], propTemplateSchema, (request, signal) =>
      editProp(
        scene => buildStageAsset(scene, request, translateUi),
        mutate => store.commit(mutate, { signal }),
      ),
    ),
    createDirectorAssembly: tool(['loaded', 'ready'], groupRequestSchema, (request, signal) =>
      editProp(
        scene => groupObjects(scene, request),
        mutate => store.commit(mutate, { signal }),
      ),
    ),
    updateDirectorAsset: tool(['free'], assemblyEditSchema, request =>
      editProp(
        scene => editAssembly(scene, request, translateUi),
        mutate => commitOrFail(director, mutate),
        selectionAfter,
      ),
    ),

    addDirectorAsset: tool(
      ['loaded', 'ready'],
      z.strictObject({
        kind: z.enum(['prop', 'set']),
        id,
        position: z.strictObject({ x: nearby, y: nearby, z: nearby }).optional(),
      }),
      async ({ kind, id, position }) => {
        const objects = libraryObjects(kind, id, position)
        if (!objects) throw failure(GONE)
        if (!(await director.addObjects(objects, offer))) throw failure(NOT_MADE)
        return {
          saved: true,
          assets: listAssemblies(objects),
          objectIds: objects.map(({ halvixId }) => halvixId),
          objectCount: store.scene.value.objectList.length,
        }
      },
    ),

    createDirectorCameraMotion: tool(
      ['free'],
      z.strictObject({ duration: durationSchema, easing: easingSchema.default('smooth') }),
      ({ duration, easing }) => director.createMotion(duration, easing),
    ),

    applyDirectorPose: tool(
      ['saved', 'ready'],
      poseRequestSchema.extend({ target: z.enum(['scene', 'animation']).optional(), planId: id.optional() }),
      async request => {
        const {
          presetId,
          objectId = director.selectedObjectIds.value[0],
          time = playhead(director),
          planId = data.selectedPlanId,
        } = request
        const {
          target = request.time !== undefined || request.planId || director.editor.value?.recording.target
            ? 'animation'
            : 'scene',
        } = request
        if (target === 'scene' && (request.planId || request.time)) throw failure(POSE_WITHOUT_TIME)
        const pose: Mutator = document => {
          const { scene, plans } = document
          const [actor, plan] = [findObject(scene, objectId), plans.find(({ id }) => id === planId)]
          if (!actor) throw failure(GONE)
          if (target === 'scene') return { ...document, scene: withPose(scene, actor, presetId) }
          if (!plan) throw failure('请先选择动画方案')
          const recorded = recordPosePreset(scene, plan, actor.halvixId, presetId, time)
          return sameJson(recorded, animationOf(plan))
            ? document
            : { ...document, plans: withPlan(plans, plan.id, { ...recorded, source: 'manual' }) }
        }
        await commitOrFail(director, pose, { selectedPlanId: target === 'scene' ? undefined : planId })
        return { saved: true, objectId, presetId, target, ...(target === 'animation' && { time, planId }) }
      },
    ),

    restoreDirectorHistory: tool(
      ['saved', 'ready'],
      z.strictObject({ direction: z.enum(['undo', 'redo']) }),
      async ({ direction }) => {
        const changed = await director.history(direction)
        if (changed === false) throw failure(NOT_MADE)
        return { changed: changed ?? false, canUndo: director.host.canUndo, canRedo: director.host.canRedo }
      },
    ),

    editDirectorAnchors: tool(['saved', 'ready'], anchorEditSchema, async (request, signal) => {
      const view = request.view ?? (request.action === 'add' ? await director.ownView(signal) : undefined)
      const { anchors, anchor } = editAnchors(store.anchors.value, { ...request, view })
      await store.commit(document => document, { anchors, signal })
      return { anchor, anchorIds: anchors.map(({ id }) => id), count: anchors.length }
    }),
  }
}

function editAnchors(
  anchors: CameraAnchor[],
  { action, anchorId, anchorIds, view, name, time }: z.infer<typeof anchorEditSchema>,
) {
  if (action === 'reorder') {
    const ordered = reorderAnchors(anchors, anchorIds)
    if (!ordered) throw failure(refusals.badOrder)
    return { anchors: ordered }
  }
  const edited = (base: object) =>
    cameraAnchorSchema.parse({ ...base, ...view, ...givenFields({ name, time }) })
  if (action === 'add') {
    if (anchors.length >= MOST_ANCHORS) throw failure(refusals.tooManyAnchors)
    const anchor = edited({ time: 0 })
    return { anchors: [...anchors, anchor], anchor }
  }
  const index = anchors.findIndex(({ id }) => id === anchorId)
  if (index < 0) throw failure(refusals.unknownAnchor)
  if (action === 'remove') return { anchors: anchors.toSpliced(index, 1) }
  const anchor = edited(anchors[index]!)
  return { anchors: anchors.with(index, anchor), anchor }
}
