import { z } from 'zod'
import { failure } from '#contracts/errors'
import { listAssemblies } from '#director-document/edits/assemblies'
import { posePresets } from '#director-document/library/poses'
import { uniqueDisplayNames } from '#director-document/plans/plan-list'
import {
  inspectionOptionsSchema,
  reasonSchema,
  type DirectorActivity,
} from '#director-document/schema/activity'
import { isMannequin } from '#director-document/schema/scene'
import { stageBackgroundColor } from '#director-document/schema/stage'
import { textSchema } from '#director-document/schema/values'
import { documentSchemas } from '#renderer/director/drafts/document-tools'
import { jsonSchemaOf, noArguments } from '#renderer/director/drafts/draft-tool'
import { stageLibrary } from '#renderer/director/drafts/library-objects'
import { patchOperationSchema } from '#renderer/director/drafts/patch'
import { directorGuideFor, guideRequestSchema } from '#renderer/director/drafts/guide'
import { LIMITATION_CHOICES } from '#renderer/director/assistant/texts/tool-descriptions'
import { keyframeInspectionSchema, renderInspectionKeyframes } from '#renderer/director/inspect/keyframes'
import { inspectTrajectory, trajectoryInspectionSchema } from '#renderer/director/inspect/trajectory'
import type { Director } from '#renderer/director/model/use-director'
import { translateUi } from '#renderer/i18n'
import { refusals } from './descriptions.ts'
import { tool, waits } from './director-tool.ts'

const readSchema = z.strictObject({
  section: z.enum(['summary', 'scene', 'plan', 'prompt', 'schema']).default('summary'),
  planId: textSchema(100).optional(),
})

/** They may run beside a change. */
export function readingTools(director: Director) {
  const { store, data, look } = director
  const { scene, plans, selectedPlan, anchors, modelError } = store

  return {
    getDirectorAssets: tool([], noArguments, () => ({ ...stageLibrary, poses: posePresets })),
    getDirectorGuide: tool(['loaded'], guideRequestSchema, request => ({
      ...directorGuideFor(request, modelError.value ? undefined : scene.value, 'canvas'),
      documentAvailable: !modelError.value,
      ...(modelError.value && { documentError: translateUi(modelError.value) }),
    })),
    reportDirectorLimitation: tool(['saved'], reasonSchema, ({ reason }) => ({
      reason,
      thisToolChangedScene: false,
      documentAvailable: !modelError.value,
      previousCommittedStepsRetained: true,
      ...(modelError.value
        ? { error: translateUi(modelError.value) }
        : {
            selectedPlanId: data.selectedPlanId ?? '',
            objects: scene.value.objectList.length,
            plans: plans.value.length,
          }),
      choices: LIMITATION_CHOICES,
    })),

    inspectScene: tool(
      ['loaded', 'available'],
      keyframeInspectionSchema.extend({ requirements: inspectionOptionsSchema.optional() }),
      (request, signal) =>
        renderInspectionKeyframes(scene.value, selectedPlan.value, request, look.value, signal),
    ),
    inspectDirectorTrajectory: tool(['saved', 'available'], trajectoryInspectionSchema, (request, signal) => {
      if (!selectedPlan.value) throw failure('请先选择动画方案')
      const selected = director.selectedObjectIds.value
      const subjectObjectIds = selected.length
        ? selected
        : scene.value.objectList.filter(isMannequin).map(({ halvixId }) => halvixId)
      return inspectTrajectory(
        scene.value,
        selectedPlan.value,
        { ...request, requirements: request.requirements ?? { subjectObjectIds } },
        look.value,
        signal,
      )
    }),

    readDirector: tool([], readSchema, async ({ section, planId }, signal) => {
      if (section === 'schema') return { ...documentSchemas(), operation: jsonSchemaOf(patchOperationSchema) }
      await waits.saved(director)
      signal.throwIfAborted()
      if (director.isDisposed()) throw failure('导演台已关闭', 409)
      waits.available(director)
      const written = { prompt: data.prompt ?? '', anchors: anchors.value }
      if (section === 'prompt') return written
      if (section === 'summary')
        return { ...written, ...summaryOf(director), shownView: await director.ownView(signal) }
      if (section === 'scene') return { scene: scene.value, shownView: await director.ownView(signal) }
      const plan = planId ? plans.value.find(({ id }) => id === planId) : selectedPlan.value
      if (planId && !plan) throw failure(refusals.noSuchPlan(planId))
      return plan ? { plan } : { plan: null, message: refusals.noPlanYet }
    }),
  }
}

function summaryOf({ host, editor, editorOpen, selectedObjectIds, session }: Director) {
  const {
    scene,
    plans,
    tasks,
    sceneSettings: settings,
    selectedPlanId,
    aspectRatio,
    lighting,
    aiMode,
    canUndo,
    canRedo,
  } = host
  const names = uniqueDisplayNames(plans)
  const open = session()
  return {
    objects: scene.objectList.map(({ halvixId, name = '', objType, position, bodyType }) => ({
      id: halvixId,
      name,
      type: objType,
      position,
      bodyType,
    })),
    assets: listAssemblies(scene.objectList),
    camera: scene.sceneConfig.camera,
    lights: scene.sceneConfig.lights.length,
    plans: plans.map(({ id, name, duration, tracks, cameraFrames, instruction = '' }) => ({
      id,
      name,
      displayName: names.get(id),
      duration,
      tracks: tracks.length,
      cameraFrames: cameraFrames.length,
      instruction,
    })),
    ...{ selectedPlanId, aspectRatio, settings, lighting, aiMode, canUndo, canRedo },
    appearance: { backgroundColor: stageBackgroundColor(scene, settings) },
    editorOpen: editorOpen.value,
    loading: host.documentLoading,
    tasks: tasks.slice(-5).map(shortRun),
    taskCount: tasks.length,
    tasksTruncated: tasks.length > 5,
    durableJobs: host.durableJobs.map(
      ({ id, type, state, progress, sourceRevision, outputPaths, updatedAt }) => ({
        id,
        type,
        state,
        progress,
        sourceRevision,
        outputPaths,
        updatedAt,
      }),
    ),
    directorSession: open
      ? { id: open.id, status: open.status, revision: open.revision, updatedAt: open.updatedAt }
      : null,
    error: '',
    selectedObjectIds: selectedObjectIds.value,
    editor: editor.value?.getContext() ?? null,
  }
}

const shortRun = ({ traces, instruction, summary, ...run }: DirectorActivity) => ({
  ...run,
  stepCount: traces.length,
  recentSteps: traces
    .slice(-4)
    .map(({ label, target, status, outcome }) => ({ label, target, status, outcome })),
  instruction: instruction.slice(0, 500),
  summary: summary?.slice(0, 1500),
  summaryTruncated: (summary?.length ?? 0) > 1500,
})
