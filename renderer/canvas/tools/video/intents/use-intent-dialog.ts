import { computed, ref, shallowRef, toRef, watch } from 'vue'
import { msg } from '#contracts/i18n/message'
import type { VideoModel } from '#contracts/models/media-models'
import { useCanvasGraph, type GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import { useCanvasWork } from '#renderer/canvas/core/services/canvas-work'
import { storedModelKey } from '#renderer/canvas/node-kit/generation/models/model-key'
import { videoEditModels, type VideoIntent } from '#renderer/canvas/tools/video-intents'
import {
  editDefaults,
  editInputLimits,
  editReferenceRange,
  editResolutions,
  validateEditMaterials,
} from '#renderer/canvas/tools/video/rules/edit-material'
import { resolutionLike } from '#renderer/canvas/tools/video/rules/like-source'
import { durationsForMode, inheritedParametersForMode } from '#renderer/canvas/tools/video/rules/mode-rules'
import { translateUi } from '#renderer/i18n'
import { describeError, showErrorToast, untilNextRun, useKept } from '#renderer/kit'
import { loadMediaModels } from '#renderer/models'
import { composeEditPrompt, isTooLong, TOO_LONG } from './edit-node-data.ts'
import { editReferences } from './edit-references.ts'
import { NO_MODEL, SOURCE_CHANGED, useEditNodes, type ProbedOutput } from './use-edit-nodes.ts'

export type IntentDialog = ReturnType<typeof useIntentDialog>

export const MODEL_MISFIT = '所选模型不支持当前素材，请重新选择模型'

/** What the user chooses for an edit, for as long as its dialog is open, and what still keeps it from being made. */
export function useIntentDialog(node: GraphNode, video: MediaValue, intent: VideoIntent) {
  const graph = useCanvasGraph()
  const nodes = useEditNodes(node)
  const beginWork = useCanvasWork()
  const work = beginWork({ nodes: [node], message: SOURCE_CHANGED })
  const failed = ref('')
  const fail = (error: unknown) =>
    (failed.value = describeError(error, '准备编辑节点失败')?.message ?? failed.value)

  const loading = ref(true)
  const models = shallowRef<VideoModel[]>([])
  const source = shallowRef<ProbedOutput>()
  const modelKey = ref('')
  work
    .step(Promise.all([loadMediaModels(), nodes.probeSource(work, video)]))
    .then(([all, probed]) => {
      models.value = videoEditModels(all)
      source.value = probed
    }, fail)
    .finally(() => (loading.value = false))

  const candidates = computed(() => editReferences(graph))
  const referenceKeys = ref<string[]>([])
  const attached = computed(() =>
    referenceKeys.value.flatMap(key => candidates.value.find(one => one.key === key) ?? []),
  )
  /** Nothing while they are being read, or can't be. */
  const references = shallowRef<ProbedOutput[] | undefined>([])
  watch(
    () => attached.value.map(({ key }) => key).join(),
    async () => {
      const signal = untilNextRun()
      references.value = undefined
      if (source.value) failed.value = ''
      const probing = beginWork({ signal })
      await probing
        .step(Promise.all(attached.value.map(one => nodes.probe(probing, one))))
        .then(all => (references.value = all), fail)
    },
  )

  const misfit = (model: VideoModel) =>
    source.value ? validateEditMaterials(model, { source: source.value, references: references.value }) : ''
  const choices = computed(() => (source.value ? models.value.filter(model => !misfit(model)) : []))
  const model = computed(() => choices.value.find(one => storedModelKey(one) === modelKey.value))
  watch(choices, ([first]) => (modelKey.value = first ? modelKey.value || storedModelKey(first) : ''))

  const duration = ref<number>()
  const resolution = ref('')
  const resolutions = computed(() => (model.value ? editResolutions(model.value, duration.value) : []))
  watch(modelKey, () => {
    const defaults = model.value && editDefaults(model.value, source.value!)
    duration.value = defaults?.duration
    resolution.value = defaults?.resolution ?? ''
  })
  watch(duration, () => {
    if (!resolutions.value.includes(resolution.value))
      resolution.value = resolutionLike(source.value!, resolutions.value) ?? ''
  })

  const { written, forget } = useKept(`${node.id} ${intent.id}`, { requirement: translateUi(intent.prompt) })
  const requirement = toRef(written, 'requirement')
  const prompt = computed(() => composeEditPrompt(intent, requirement.value))
  const error = computed(() => {
    if (failed.value || !source.value || !references.value) return failed.value
    if (!models.value.length) return translateUi(NO_MODEL)
    if (!choices.value.length) return translateUi('没有兼容当前素材的编辑模型，请调整素材后重试')
    if (!model.value) return translateUi(MODEL_MISFIT)
    return isTooLong(model.value, prompt.value) ? translateUi(TOO_LONG) : ''
  })

  const preparing = ref(false)
  const canPrepare = computed(
    () => Boolean(model.value && references.value && requirement.value.trim()) && !error.value,
  )

  /** Gives whether the node is there. */
  async function prepare() {
    if (!canPrepare.value || preparing.value) return false
    preparing.value = true
    try {
      await nodes.createLinkedEditNode(work, {
        intent,
        prompt: prompt.value,
        model: model.value!,
        duration: duration.value,
        resolution: resolution.value,
        source: source.value!,
        references: references.value,
      })
      forget()
      return true
    } catch (cause) {
      showErrorToast(cause, '准备编辑节点失败')
      return false
    } finally {
      preparing.value = false
    }
  }

  return {
    ...{ loading, source, candidates, referenceKeys, attached, choices, modelKey, model },
    ...{ duration, resolution, resolutions, requirement, error, preparing, canPrepare, prepare, forget },
    durations: computed(() => (model.value ? durationsForMode(model.value, 'edit') : [])),
    inherited: computed(() => (model.value ? inheritedParametersForMode(model.value, 'edit') : [])),
    /** What each model takes, and why it doesn't take this, in lines. */
    modelHelp: computed(() => {
      const { width = 0, height = 0 } = source.value ?? {}
      const size = width ? [translateUi(msg`原视频：${width} × ${height}，${width * height} 像素`)] : []
      return [...size, ...models.value.flatMap(one => limitLines(one, misfit(one)))]
    }),
  }
}

function limitLines(model: VideoModel, misfit: string) {
  const { minPixels } = editInputLimits(model, 'video')
  const { formats = [] } = editInputLimits(model, 'audio')
  const [images, audios] = (['image', 'audio'] as const).map(kind => editReferenceRange(model, kind)[1])
  const limits = [
    minPixels && msg`最低总像素：${minPixels}`,
    msg`附加图片上限：${images}；附加音频上限：${audios}`,
    formats.length && msg`参考音频格式：${formats.join(' / ').toUpperCase()}`,
    model.parameterRules?.hintsByMode?.edit,
  ]
  return [
    misfit ? `${model.label} · ${misfit}` : model.label,
    ...limits.flatMap(line => (line ? translateUi(line) : [])),
  ]
}
