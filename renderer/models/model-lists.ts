import { watch } from 'vue'
import { mediaModelsApi, serviceApi } from '#contracts/api/service'
import { failure, statusOf } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { sameJson } from '#contracts/json'
import { customerModelGroupLabel, customerModelName } from '#contracts/models/model-display'
import { canvasSettings } from '#renderer/app-settings'
import { translateUi } from '#renderer/i18n'
import { tellPage } from '#renderer/page'
import { ask, createSharedRead, type ReadOptions } from '#renderer/requests'
import { setTypicalTimings } from './typical-timing.ts'

const FRESH_MS = 30_000
const failed = (status: number) => msg`模型列表读取失败（${status}）`

const mediaModels = createSharedRead(readMediaModels, FRESH_MS)
export const modelConfig = createSharedRead(
  force => ask(serviceApi.config, force ? { fresh: true } : {}, { failed }),
  FRESH_MS,
)

/** The models for images and videos. `quor-media-models` tells the window of a list that differs or couldn't be read before. */
export const loadMediaModels = (force = false, options: Omit<ReadOptions, 'force'> = {}) =>
  mediaModels.load({ force, ...options })

export const loadModelConfig = () => modelConfig.load()

function clearModelCaches() {
  mediaModels.forget()
  modelConfig.forget()
}

watch(() => JSON.stringify(canvasSettings.value.customProviders), clearModelCaches, { flush: 'sync' })

const RETRY_MS = 3_000
let retryIn = RETRY_MS
let retry: ReturnType<typeof setTimeout> | undefined

async function readMediaModels() {
  clearTimeout(retry)
  try {
    const models = await fetchMediaModels()
    retryIn = RETRY_MS
    return models
  } catch (error) {
    // who signs in begins anew
    if (statusOf(error) !== 401) retry = setTimeout(readAgain, retryIn)
    retryIn = Math.min(2 * retryIn, 60_000)
    throw error
  }
}

/** Whoever has asked for the list in vain hears of it as soon as it is there. */
async function readAgain() {
  const read = await mediaModels.load({ force: true }).catch(() => undefined)
  if (read) tellPage('quor-media-models')
}

async function fetchMediaModels() {
  const before = mediaModels.current.value
  const { code, message, data } = await ask(mediaModelsApi.list, {}, { failed })
  if (code !== 200 || !data) throw failure(message || '模型列表格式无效', 502)
  const models = data.map(model => ({
    ...model,
    label: customerModelName(model.modelId),
    note: customerModelGroupLabel(model.note, ''),
    providerLabel: customerModelGroupLabel(model.providerLabel, translateUi('模型')),
  }))
  setTypicalTimings(models)
  if (before && !sameJson(before, models)) queueMicrotask(() => tellPage('quor-media-models'))
  return models
}
