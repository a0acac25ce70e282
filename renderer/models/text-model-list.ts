/*
 * Puts the service's text models and those of the user's providers into one list of one shape.
 * getModels waits for both reads first: the service's models come from the config that it gets
 * back, while usableProviderModels looks into the shared list that loadProviders fills. When
 * either read rejects, or the project changes meanwhile, the whole call rejects instead of giving
 * half a list.
 */
import {
  OFFICIAL_PROVIDER_ID,
  type ProviderProtocol,
  type TextModelInput,
} from '#contracts/models/text-models'
import { usableServiceModels } from '#contracts/models/service-text-models'
import { workInScope } from '#renderer/scope'
import { loadModelConfig } from './model-lists.ts'
import { usableProviderModels } from './text-model-options.ts'
import { loadProviders } from './text-providers.ts'

/** A text model as nodes and the director ask for it. */
export type ListedTextModel = {
  providerId: string
  providerLabel: string
  /**
   * The provider's apiUrl; the service's own models have none.
   */
  iconProvider?: string
  modelId: string
  label: string
  protocol: ProviderProtocol
  /**
   * When a model names none, a provider's counts as text only, while the service's gets an empty
   * list.
   */
  input: TextModelInput[]
  contextWindow?: number
  maxOutputTokens?: number
}

/** Every text model that can write now: the service's own, then those of the user's providers. */
export async function getModels(): Promise<ListedTextModel[]> {
  const work = workInScope()
  const [config] = await work.step(Promise.all([loadModelConfig(), loadProviders()]))
  return [
    ...usableServiceModels(config).map(
      ({ id, label = id, protocol, input = [], contextWindow, maxOutputTokens }) => ({
        providerId: OFFICIAL_PROVIDER_ID,
        providerLabel: 'Quorvex',
        modelId: id,
        label,
        protocol,
        input,
        contextWindow,
        maxOutputTokens,
      }),
    ),
    ...usableProviderModels().map(({ provider, model }) => ({
      providerId: provider.id,
      providerLabel: provider.label,
      iconProvider: provider.apiUrl,
      modelId: model.id,
      label: model.label || model.id,
      protocol: model.protocol ?? provider.protocol ?? 'openai-completions',
      input: model.input ?? ['text' as const],
      contextWindow: model.contextWindow,
      maxOutputTokens: model.maxOutputTokens,
    })),
  ]
}
