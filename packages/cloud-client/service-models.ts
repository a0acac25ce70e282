import { failure, statusOf } from '#contracts/errors'
import { OWN_TEXT_MODELS } from '#contracts/models/own-text-models'
import { type ServiceTextModels, usableServiceModels } from '#contracts/models/service-text-models'
import { TEXT_MODEL_FAILURES } from '#contracts/models/text-model-errors'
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
      const named = (models: readonly TextModelSource[]) => {
        const model = models.find(one => one.id === id)
        return model ? resolveOwnTextModel(model, process.env) : null
      }
      const known = named(await list().catch(() => [])) ?? ownTextModelById(id, process.env)
      if (known) return known
      // without an answer nobody can say that there is no such model
      return named(
        await read().catch(cause => {
          throw statusOf(cause) ? cause : failure(TEXT_MODEL_FAILURES.silent, 502, { cause })
        }),
      )
    },
  }
}
