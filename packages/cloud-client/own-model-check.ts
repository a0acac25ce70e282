// i18n-ignore-file: for the log
import { OWN_TEXT_MODELS } from '#contracts/models/own-text-models'
import { ownTextModelById, type TextModelEntry } from '#contracts/models/text-model-registry'
import { PROVIDER_PROTOCOLS } from '#contracts/models/text-models'

const LIMITS = ['KVT_TEXT_CONTEXT_WINDOW', 'KVT_TEXT_MAX_OUTPUT_TOKENS']

/**
 * Settles the app's own models at start, so that a wrong limit in the environment shows before the first request. The
 * log tells of them only where the environment sets a limit: else they are what their table says.
 */
export function assertOwnTextModelRegistry(environment = process.env) {
  const models = OWN_TEXT_MODELS.map(({ id }) => ownTextModelById(id, environment)!)
  const stray = models.find(({ protocol }) => protocol !== 'openai-responses')
  if (stray) throw new Error(`内置模型 ${stray.id} 必须使用 openai-responses`)
  if (LIMITS.some(name => environment[name])) logModels(models)
  return models
}

function logModels(models: readonly TextModelEntry[]) {
  for (const { id, protocol, contextWindow, maxOutputTokens, sources } of models) {
    const limits = `contextWindow=${contextWindow} maxOutputTokens=${maxOutputTokens}`
    console.log(`[registry] model=${id} protocol=${protocol} ${limits} sources=${JSON.stringify(sources)}`)
  }
  for (const { protocol, status, models: ids } of protocolUsage(models))
    console.log(`[registry] protocol=${protocol} status=${status} models=${ids.join(',') || '—'}`)
}

function protocolUsage(entries: readonly TextModelEntry[]) {
  return PROVIDER_PROTOCOLS.map(protocol => {
    const models = entries.filter(entry => entry.protocol === protocol).map(({ id }) => id)
    return { protocol, models, status: models.length ? '有模型使用' : '暂无模型使用' }
  })
}
