// i18n-ignore-file: for the log
import { OWN_TEXT_MODELS } from '#contracts/models/own-text-models'
import { ownTextModelById, type TextModelEntry } from '#contracts/models/text-model-registry'
import { PROVIDER_PROTOCOLS } from '#contracts/models/text-models'

/** Settles the app's own models at start, so that a wrong limit in the environment shows before the first request. */
export function assertOwnTextModelRegistry(environment = process.env) {
  const models = OWN_TEXT_MODELS.map(({ id }) => ownTextModelById(id, environment)!)
  for (const { id, protocol, contextWindow, maxOutputTokens, sources } of models) {
    if (protocol !== 'openai-responses') throw new Error(`内置模型 ${id} 必须使用 openai-responses`)
    const limits = `contextWindow=${contextWindow} maxOutputTokens=${maxOutputTokens}`
    console.log(`[registry] model=${id} protocol=${protocol} ${limits} sources=${JSON.stringify(sources)}`)
  }
  for (const { protocol, status, models: ids } of protocolUsage(models))
    console.log(`[registry] protocol=${protocol} status=${status} models=${ids.join(',') || '—'}`)
  return models
}

export function protocolUsage(entries: readonly TextModelEntry[]) {
  return PROVIDER_PROTOCOLS.map(protocol => {
    const models = entries.filter(entry => entry.protocol === protocol).map(({ id }) => id)
    return { protocol, models, status: models.length ? '有模型使用' : '暂无模型使用' }
  })
}
