import { watch } from 'vue'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { MediaModel } from '#contracts/models/media-models'
import { customerModelGroupLabel, customerModelName } from '#contracts/models/model-display'
import type { ProviderProtocol, TextModelInput, ThinkingLevel } from '#contracts/models/text-models'
import { canvasSettings } from '#renderer/app-settings'
import { translateUi } from '#renderer/i18n'
import { tellPage } from '#renderer/page'
import { requestJson, createSharedRead, type ReadOptions } from '#renderer/requests'
import { setTypicalTimings } from './typical-timing.ts'

/** What the page reads of the service's configuration. */
export type ModelConfig = {
  textModels?: CloudTextModel[]
  defaultTextModel?: string
  /** False when the service's own text models are switched off. */
  textEnabled?: boolean
}

type CloudTextModel = {
  id: string
  label?: string
  note?: string
  configured?: boolean
  paused?: boolean
  protocol?: ProviderProtocol
  input?: TextModelInput[]
  contextWindow?: number
  maxOutputTokens?: number
  reasoning?: boolean
  reasoningEffort?: ThinkingLevel
  reasoningEfforts?: ThinkingLevel[]
}

const FRESH_MS = 30_000
const failed = (status: number) => msg`模型列表读取失败（${status}）`

const mediaModels = createSharedRead(readMediaModels, FRESH_MS)
export const modelConfig = createSharedRead(
  force => requestJson(`/api/imagine/config${force ? '?fresh=1' : ''}`, { failed }) as Promise<ModelConfig>,
  FRESH_MS,
)

/** The models for images and videos. `quor-media-models` tells the window when a new list differs. */
export const loadMediaModels = (force = false, options: Omit<ReadOptions, 'force'> = {}) =>
  mediaModels.load({ force, ...options })

export const loadModelConfig = () => modelConfig.load()

export function clearModelCaches() {
  mediaModels.forget()
  modelConfig.forget()
}

watch(() => JSON.stringify(canvasSettings.value.customProviders), clearModelCaches, { flush: 'sync' })

async function readMediaModels() {
  const before = mediaModels.current.value
  const { code, message, data } = await requestJson('/api/ai/media/models', { failed })
  if (code !== 200 || !Array.isArray(data)) throw failure(String(message || '模型列表格式无效'), 502)
  const models = (data as MediaModel[]).map(model => ({
    ...model,
    label: customerModelName(model.modelId),
    note: customerModelGroupLabel(model.note, ''),
    providerLabel: customerModelGroupLabel(model.providerLabel, translateUi('模型')),
  }))
  setTypicalTimings(models)
  if (before && JSON.stringify(before) !== JSON.stringify(models))
    queueMicrotask(() => tellPage('quor-media-models'))
  return models
}
