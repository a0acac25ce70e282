import { recordsOf } from '#contracts/json'
import { LIMIT_SOURCES, OWN_TEXT_MODELS } from './own-text-models.ts'
import type { TextModelSource } from './text-model-entry.ts'
import {
  OFFICIAL_PROVIDER_ID,
  type ProviderProtocol,
  TEXT_MODEL_INPUTS,
  THINKING_LEVELS,
} from './text-models.ts'

/** What the service's configuration says of its own text models. It may name kinds that this app doesn't know. */
export type ServiceTextModels = {
  textModels?: {
    id: string
    label?: string
    note?: string
    configured?: boolean
    paused?: boolean
    protocol?: string
    input?: string[]
    contextWindow?: number
    maxOutputTokens?: number
    reasoning?: boolean
    reasoningEffort?: string
    reasoningEfforts?: string[]
  }[]
  defaultTextModel?: string
  /** False when the service's own text models are switched off. */
  textEnabled?: boolean
}

type ServiceTextModel = NonNullable<ServiceTextModels['textModels']>[number]

/** The service passes on requests of these kinds. */
const RELAYED: readonly ProviderProtocol[] = ['openai-responses', 'openai-completions']

/** The service's own models that can be used now, the default one first. */
export function usableServiceModels({ textModels, textEnabled, defaultTextModel }: ServiceTextModels = {}) {
  if (textEnabled === false) return []
  const usable = (recordsOf(textModels) as ServiceTextModel[]).flatMap(model => readModel(model) ?? [])
  const isDefault = ({ id }: { id: string }) => id === defaultTextModel
  return [...usable.filter(isDefault), ...usable.filter(model => !isDefault(model))]
}

/** What the service says of a model, and for the rest what this app knows of it. */
function readModel(model: ServiceTextModel): (TextModelSource & { note?: string }) | undefined {
  const known = OWN_TEXT_MODELS.find(({ id }) => id === model.id)
  const protocol = RELAYED.find(name => name === (model.protocol ?? known?.protocol ?? 'openai-completions'))
  if (!model.id || !protocol || model.configured === false || model.paused === true) return
  const { id, note, label = known?.label, reasoning = known?.reasoning } = model
  const reasoningEfforts = among(THINKING_LEVELS, model.reasoningEfforts) ?? known?.reasoningEfforts
  const [reasoningEffort = known?.reasoningEffort] = among(THINKING_LEVELS, [model.reasoningEffort]) ?? []
  return {
    ...known,
    ...{ id, note, label, protocol, reasoning, reasoningEfforts, reasoningEffort },
    provider: OFFICIAL_PROVIDER_ID,
    input: among(TEXT_MODEL_INPUTS, model.input) ?? known?.input ?? ['text'],
    // one that offers no "off" thinks in any case
    thinkingLevelMap: reasoningEfforts?.includes('off') ? {} : { off: null },
    ...(isCount(model.contextWindow) && {
      contextWindow: model.contextWindow,
      contextSource: LIMIT_SOURCES.service,
    }),
    ...(isCount(model.maxOutputTokens) && {
      maxOutputTokens: model.maxOutputTokens,
      maxOutputSource: LIMIT_SOURCES.service,
    }),
  }
}

const among = <Known extends string>(known: readonly Known[], named: unknown) =>
  Array.isArray(named) ? named.filter((one): one is Known => known.includes(one)) : undefined

const isCount = (value: unknown) => Number.isSafeInteger(value) && Number(value) > 0
