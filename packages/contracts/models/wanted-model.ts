import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { modelIdentifierText } from './model-display.ts'

type Listed = { providerId: string; modelId: string }

/** The model that an agent means by an id that any list gives: alone, with its provider, or both as nodes store them. */
export function wantedModel<Model extends Listed>(
  models: readonly Model[],
  { providerId, modelId: given }: Partial<Listed>,
): Model {
  const modelId = modelIdentifierText(given)
  const stored = modelId && modelId !== given?.trim() ? JSON.parse(given!)[0] : undefined
  const provider = providerId ?? stored
  const found = models.find(
    model => model.modelId === modelId && (!provider || model.providerId === provider),
  )
  if (found) return found
  if (!models.length) throw failure('暂无可用模型', 404)
  const offered = [...new Set(models.map(({ modelId }) => modelId))].join(', ')
  throw failure(msg`未知模型 ${modelId || String(given)}，可用模型：${offered}`, 404)
}
