import { until } from '@vueuse/core'
import { nextTick } from 'vue'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { VideoModel } from '#contracts/models/media-models'
import { wantedModel } from '#contracts/models/wanted-model'
import { useCanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { tiedPrompt } from '#renderer/canvas/core/ports/prompt-references'
import { totalPoints } from '#renderer/canvas/node-kit/generation/job/held-quote'
import { compactModelConfig } from '#renderer/canvas/node-kit/generation/models/compact-model-config'
import { storedModelKey } from '#renderer/canvas/node-kit/generation/models/model-key'
import { orderNotes } from '#renderer/canvas/node-kit/generation/order-notes'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import { generationModeOf } from '#renderer/canvas/tools/video/rules/mode-rules'
import { remakeLimits, remakeModels } from '#renderer/canvas/tools/video/rules/remake-draft'
import { translateUi } from '#renderer/i18n'
import {
  generateVideoTool,
  getConfigTool,
  setConfigTool,
  setPromptTool,
  setSegmentsTool,
} from './function-texts.ts'
import { keyframeImages } from './settings/keyframe-images.ts'
import { matchingVideoModes } from './settings/matching-modes.ts'
import { videoModeRequirement } from './settings/mode-requirement.ts'
import { videoModeLabel } from './settings/video-modes.ts'
import { wishedSettings } from './settings/wished-settings.ts'
import type { VideoGeneration } from './use-video-generation.ts'

const REMAKING = '重拍任务处理中，请先取回原任务'

/** Agents set the node up and generate with it, under the same checks as the user. */
export function useVideoFunctions({ node, nodeTools }: NodeContext, generation: VideoGeneration) {
  const { data, settings, remake, prepare } = generation
  const graph = useCanvasGraph()

  function present() {
    const setup = settings.setup.value
    const price = generation.quotes.held.value
    const draft = data.segmentRemakeDraft
    return {
      config: {
        providerId: setup?.model.providerId ?? '',
        modelId: setup?.model.modelId ?? '',
        duration: data.duration,
        resolution: data.resolution || undefined,
        ratio: data.ratio,
        mode: setup?.mode,
        generateAudio: data.generateAudio,
        parameters: setup?.parameters ?? {},
        referenceVoices: setup?.voices ?? [],
        keyframes: data.keyframes ?? [],
        pinnedFrames: data.pinnedFrames ?? {},
      },
      segmentRemake: draft && {
        ranges: draft.ranges,
        sourceDuration: draft.source.duration,
        maxRanges: remakeLimits.ranges,
        minDuration: remakeLimits.shortestChosen,
        maxDuration: remakeLimits.longest,
        phase: data.segmentRemakeRun?.phase ?? 'editing',
      },
      keyframeImages: keyframeImages(graph, settings.inputs.value).map(
        ({ mimeType: _type, ...image }) => image,
      ),
      ratios: setup?.ratios ?? [],
      matchingModes: setup?.matching ?? [],
      referenceMismatch: mismatch() || null,
      // `referenceMismatch` is for agents, and names what to connect in their words
      ...(generation.notice.value && { issue: generation.notice.value }),
      notes: orderNotes(graph, node),
      estimate: price
        ? { points: totalPoints(price.points, generation.count.value), source: price.source ?? 'server' }
        : null,
    }
  }

  function modeGuide(model: VideoModel) {
    const matching = matchingVideoModes(model, data, settings.inputs.value)
    const modes = model.mode.map(mode => ({
      mode,
      label: videoModeLabel(mode, model),
      requirement: videoModeRequirement(mode, model),
      hint: model.parameterRules?.hintsByMode?.[generationModeOf(mode)],
      fitsCurrentReferences: matching.includes(mode),
    }))
    return { providerId: model.providerId, modelId: model.modelId, modes }
  }

  function mismatch() {
    if (!settings.setup.value) return
    const { model, mode, fits } = settings.setup.value
    const { savedMode, frames, noMode } = settings.notices.value!
    const needs =
      mode && !fits && translateUi(msg`${videoModeLabel(mode, model)}：${videoModeRequirement(mode, model)}`)
    return savedMode || frames || needs || noMode
  }

  nodeTools.register({
    ...getConfigTool,
    async execute({ quote, modelId }, { signal }) {
      await prepare(signal)
      const hasFailed = quote && settings.model.value && (await generation.price(signal)) === null
      const { value: models } = settings.models
      const told = {
        ...present(),
        ...(hasFailed && { estimate: null }),
        models,
        modeGuide: models.map(modeGuide),
      }
      return compactModelConfig(told, settings.model.value?.modelId, modelId)
    },
  })

  function assertUnlocked() {
    if (generation.locked.value) throw failure('节点正在生成、取回原任务或删除，请稍后修改配置', 409)
  }
  nodeTools.register({
    ...setConfigTool,
    async execute({ providerId, modelId, ...wish }, { signal }) {
      await prepare(signal)
      await until(generation.confirming).toBe(false)
      assertUnlocked()
      const { value: models } = settings.models
      const model = modelId
        ? wantedModel(models, { providerId, modelId })
        : models.find(listed => storedModelKey(listed) === data.model)
      if (!model) throw failure('请选择 getConfig 返回的有效视频模型')
      const wished = wishedSettings(model, settings.own(), wish, settings.inputs.value)
      if (remake && (!remakeModels([model]).length || generationModeOf(wished.mode) !== 'edit'))
        throw failure('片段重拍需要使用 Seedance 2.5 视频编辑模式')
      data.model = storedModelKey(model)
      settings.store(wished)
      await nextTick()
      return present()
    },
  })

  nodeTools.register({
    ...setSegmentsTool,
    async execute({ ranges }, { signal }) {
      await prepare(signal)
      if (!remake) throw failure('请先从原视频创建片段重拍节点')
      if (remake.locked.value) throw failure(REMAKING, 409)
      if (ranges.some(({ start, end }) => end - start < remakeLimits.shortestChosen - 1e-5))
        throw failure('重拍片段不能少于 4.1 秒')
      const before = data.segmentRemakeDraft!.ranges
      remake.setRanges(
        ranges.map((range, index) => ({
          ...range,
          id: range.id ?? before[index]?.id ?? crypto.randomUUID(),
        })),
      )
      await nextTick()
      return present()
    },
  })

  nodeTools.register({
    ...setPromptTool,
    execute({ prompt }) {
      if (generation.deleting.value || remake?.wordsLocked.value) throw failure(REMAKING, 409)
      const tied = tiedPrompt(prompt, generation.references.mentions.value)
      if (remake) remake.setPrompt(tied.promptModel)
      else Object.assign(data, tied)
      return { prompt: data.prompt }
    },
  })

  nodeTools.register({
    ...generateVideoTool,
    async execute({ expectedGroupPoints }, { signal }) {
      if (remake || !generation.pending.value) await prepare(signal)
      return generation.startVideoGeneration({ signal, expectedPoints: expectedGroupPoints })
    },
  })
}
