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
const FIRST_PAUSE_MS = 3000
const LONGEST_PAUSE_MS = 60_000
const failed = (status: number) => msg`模型列表读取失败（${status}）`

/** Whoever has asked for the list in vain hears of it as soon as it is there. */
const mediaModels = createInsistentRead(fetchMediaModels, () => tellPage('quor-media-models'))
export const modelConfig = createInsistentRead(force =>
  ask(serviceApi.config, force ? { fresh: true } : {}, { failed }),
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

/** What couldn't be read is read again by itself, after growing pauses. */
function createInsistentRead<Value>(read: (force: boolean) => Promise<Value>, isThere = () => {}) {
  let pause = FIRST_PAUSE_MS
  let next: ReturnType<typeof setTimeout> | undefined

  async function insist(force: boolean) {
    clearTimeout(next)
    try {
      const value = await read(force)
      pause = FIRST_PAUSE_MS
      return value
    } catch (error) {
      // who signs in begins anew
      if (statusOf(error) !== 401) next = setTimeout(readAgain, pause)
      pause = Math.min(2 * pause, LONGEST_PAUSE_MS)
      throw error
    }
  }
  const readAgain = () => void shared.load({ force: true }).then(isThere, () => {})
  const shared = createSharedRead(insist, FRESH_MS)
  return shared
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
