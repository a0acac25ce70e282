import { nextTick } from 'vue'
import { z } from 'zod'
import { failure } from '#contracts/errors'
import { chooseStill } from '#director-document/camera/still'
import { directorModeSchema, isDirectorActivityActive } from '#director-document/schema/activity'
import { aspectRatioSchema, stageLightingSchema, stageSettingsSchema } from '#director-document/schema/stage'
import { timeSchema } from '#director-document/schema/values'
import { noArguments } from '#renderer/director/drafts/draft-tool'
import { modelKey, type Assistant } from '#renderer/director/assistant/use-assistant'
import type { ExportResult } from '#renderer/director/model/export-to-node'
import { assertNobodyWrites } from '#renderer/keys'
import { refusals } from './descriptions.ts'
import { playhead, tool, waits } from './director-tool.ts'

const id = z.string().min(1)
const promptSchema = z.string().max(4000)

/** What the node shows, exports and asks its assistant. */
export function steeringTools(assistant: Assistant) {
  const { director, activities } = assistant
  const { store, data, editor, editorOpen, lighting, settings, aspect, aiMode } = director

  function anchorNamed(anchorId: string | undefined, refusal: string) {
    const anchor = store.anchors.value.find(({ id }) => id === anchorId)
    if (anchorId && !anchor) throw failure(refusal)
    return anchor
  }

  return {
    setDirectorEditor: tool([], z.strictObject({ open: z.boolean() }), async ({ open }, signal) => {
      await (open ? director.reload() : director.loaded())
      waits.ready(director, signal)
      if (open) assertNobodyWrites()
      editorOpen.value = open
      // the editor's own function must be there when the agent looks for it, and its code may have to load first
      if (open) await import('#renderer/director/editor/scene-editor.vue')
      await nextTick()
      signal.throwIfAborted()
      return { editorOpen: editorOpen.value }
    }),
    setDirectorOptions: tool(
      ['saved', 'ready'],
      z.strictObject({ lighting: stageLightingSchema.partial(), settings: stageSettingsSchema }).partial(),
      async (wanted, signal) => {
        await store.updateStage(
          {
            ...(wanted.lighting && { lighting: { ...lighting.value, ...wanted.lighting } }),
            ...(wanted.settings && {
              sceneSettings: { ...store.stage.value.sceneSettings, ...wanted.settings },
            }),
          },
          signal,
        )
        return { lighting: lighting.value, settings: settings.value }
      },
    ),
    setDirectorAspect: tool(
      ['free'],
      z.strictObject({ aspectRatio: aspectRatioSchema }),
      async (stage, signal) => {
        await director.updateStage(stage, signal)
        return { aspectRatio: director.aspectRatio.value }
      },
    ),
    selectDirectorPlan: tool(
      ['saved', 'ready'],
      z.strictObject({ planId: z.string().max(100) }),
      ({ planId }) => {
        if (planId && !store.plans.value.some(({ id }) => id === planId)) throw failure(refusals.unknownPlan)
        data.selectedPlanId = planId
        return { selectedPlanId: planId, mode: aiMode.value, plan: store.selectedPlan.value ?? null }
      },
    ),
    setDirectorMode: tool(
      ['saved', 'ready'],
      z.strictObject({ mode: directorModeSchema }),
      async ({ mode }) => {
        aiMode.value = mode
        await nextTick()
        return { mode, selectedPlanId: data.selectedPlanId ?? '' }
      },
    ),

    exportDirectorImage: tool(
      ['saved', 'ready'],
      z.strictObject({ anchorId: id, time: timeSchema }).partial(),
      async ({ anchorId, time }, signal) => {
        const anchor = anchorNamed(anchorId, refusals.unknownStillAnchor)
        const still = chooseStill(anchor ?? 'camera', { playhead: playhead(director) })
        time ??= still.time
        if (time > (store.selectedPlan.value?.duration ?? Infinity)) throw failure(refusals.afterThePlan)
        const request = director.exportImage({ ...still, time }, aspect.value, { signal })
        return exported(await request, refusals.noStill)
      },
    ),
    exportDirectorVideo: tool(
      ['loaded', 'available', 'free'],
      z.strictObject({ anchorId: id.optional() }),
      async ({ anchorId }, signal) => {
        const plan = store.selectedPlan.value
        if (director.exporting.value || director.running.value) throw failure(refusals.exportMustWait, 409)
        if (!plan) throw failure(refusals.nothingToFilm)
        const anchor =
          anchorNamed(anchorId, refusals.unknownFilmAnchor) ?? editor.value?.view.screen().selected
        return {
          ...exported(await director.exportVideo(aspect.value, anchor, { signal }), refusals.noFilm),
          duration: plan.duration,
        }
      },
    ),

    getDirectorModels: tool([], noArguments, async () => ({
      models: await assistant.fetchModels(),
      selected: assistant.chosenModel.value ?? null,
    })),
    setDirectorModel: tool([], z.strictObject({ providerId: id, modelId: id }), async pair => {
      if (!(await assistant.fetchModels()).map(modelKey).includes(modelKey(pair)))
        throw failure(refusals.unknownModel)
      data.model = modelKey(pair)
      return pair
    }),
    setDirectorPrompt: tool(['free'], z.strictObject({ text: promptSchema }), ({ text }) => {
      assistant.setPrompt(text)
      return { prompt: text }
    }),
    runDirector: tool(
      ['free'],
      z.strictObject({ instruction: promptSchema, mode: directorModeSchema }).partial(),
      async ({ instruction, mode }, signal) => {
        if (director.running.value) throw failure(refusals.alreadyRunning, 409)
        if (mode) aiMode.value = mode
        await nextTick()
        const result = await assistant.run(signal, mode, instruction)
        if (!result.ok) throw failure(result.error ?? refusals.runFailed)
        return result
      },
    ),
    stopDirectorTask: tool([], z.strictObject({ taskId: id.optional() }), ({ taskId }) => {
      const task = taskId ? activities.find(taskId) : director.tasks.value.find(isDirectorActivityActive)
      return {
        stopped: task ? activities.stop(task.id) : false,
        taskId: task?.id ?? null,
        state: activities.find(task?.id)?.state ?? null,
      }
    }),
  }
}

function exported(result: ExportResult | undefined, refusal: string) {
  if (!result?.ok) throw failure(result?.error ?? refusal)
  return result
}
