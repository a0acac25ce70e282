import { OWN_TEXT_MODELS } from '#contracts/models/own-text-models'
import { type ServiceTextModels, usableServiceModels } from '#contracts/models/service-text-models'
import { ownTextModelById, resolveOwnTextModel } from '#contracts/models/text-model-registry'
import type { TextModelSource } from '#contracts/models/text-model-entry'
import type { CloudGateway } from './cloud-gateway.ts'

const FRESH_MS = 5 * 60_000

/** The service's own text models. It describes them in its configuration, and may offer new ones at any time. */
export function createServiceModels(cloud: CloudGateway) {
  let last: { authRevision: number; readAt: number; models: Promise<readonly TextModelSource[]> } | undefined

  function read() {
    const models = cloud
      .json('/api/imagine/config')
      .then(config => usableServiceModels(config as ServiceTextModels))
    const asked = { authRevision: cloud.authRevision, readAt: Date.now(), models }
    last = asked
    models.catch(() => {
      if (last === asked) last = undefined
    })
    return models
  }

  function list() {
    const isFresh = last?.authRevision === cloud.authRevision && Date.now() - last.readAt < FRESH_MS
    return isFresh ? last!.models : read()
  }

  return {
    /** Without an answer those that the app knows. */
    list: () => list().catch(() => OWN_TEXT_MODELS),

    /** What a request to the model needs to know; null for one that can't be used. */
    async find(id: string) {
      const named = async (models: Promise<readonly TextModelSource[]>) => {
        const model = (await models.catch(() => [])).find(one => one.id === id)
        return model ? resolveOwnTextModel(model, process.env) : null
      }
      return (await named(list())) ?? ownTextModelById(id, process.env) ?? (await named(read()))
    },
  }
}
