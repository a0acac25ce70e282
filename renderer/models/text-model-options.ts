import { computed } from 'vue'
import { isRecord } from '#contracts/json'
import { customerModelGroupLabel } from '#contracts/models/model-display'
import { usableServiceModels } from '#contracts/models/service-text-models'
import { OFFICIAL_PROVIDER_ID, type ThinkingLevel } from '#contracts/models/text-models'
import { resolveTextThinking, textThinkingLevels } from '#contracts/models/text-thinking'
import { canvasSettings } from '#renderer/app-settings'
import { translateUi } from '#renderer/i18n'
import { getWorkspaceScope } from '#renderer/scope'
import { modelConfig } from './model-lists.ts'
import { loadProviders, providerList } from './text-providers.ts'

/** A text model that the user can choose. */
export type TextModelOption = {
  /** Its provider and model, as settings and nodes store the choice. */
  value: string
  providerId: string
  providerLabel: string
  /** For the provider's mark. */
  iconProvider?: string
  modelId: string
  label: string
  note: string
  reasoning: boolean
  /** The level of thinking that it starts with. */
  reasoningEffort?: ThinkingLevel
  reasoningEfforts: ThinkingLevel[]
  contextWindow?: number
}

/** Reads what the pickers offer. Never fails: without the service there are the user's own providers. */
export async function loadCloudTextModels(force = false) {
  const read = { force, stale: true }
  const [config] = await Promise.allSettled([modelConfig.load(read), loadProviders(force)])
  if (config.status === 'rejected') modelConfig.forget()
}

/** The models of the user's providers that can be used now, each with its provider. */
export const usableProviderModels = () =>
  providerList()
    .filter(({ hasKey }) => hasKey)
    .flatMap(provider =>
      provider.models.filter(({ available }) => available !== false).map(model => ({ provider, model })),
    )

export const textModelOptions = computed<TextModelOption[]>(() => [
  ...usableServiceModels(modelConfig.current.value).map(model => ({
    value: JSON.stringify([OFFICIAL_PROVIDER_ID, model.id]),
    providerId: OFFICIAL_PROVIDER_ID,
    providerLabel: 'Quorvex',
    modelId: model.id,
    label: model.id,
    note: customerModelGroupLabel(model.note, ''),
    reasoning: Boolean(model.reasoning),
    reasoningEffort: model.reasoningEffort,
    reasoningEfforts: model.reasoningEfforts ?? [],
    contextWindow: model.contextWindow,
  })),
  ...usableProviderModels().map(({ provider, model }) => ({
    value: JSON.stringify([provider.id, model.id]),
    providerId: provider.id,
    providerLabel: provider.label,
    iconProvider: provider.apiUrl,
    modelId: model.id,
    label: model.label || model.id,
    note: '',
    reasoning: Boolean(model.reasoning),
    reasoningEffort: resolveTextThinking(model),
    reasoningEfforts: textThinkingLevels(model),
    contextWindow: model.contextWindow,
  })),
])

/** The option of a stored choice. Whoever hasn't chosen has the first one. */
export function findTextModel(options: readonly TextModelOption[], stored: string) {
  if (!stored) return options[0]
  const choice = readChoice(stored)
  return choice && options.find(({ value }) => value === JSON.stringify(choice))
}

export const selectedTextModel = computed(() => {
  const { textModel } = canvasSettings.value
  return typeof textModel === 'string' ? textModel : ''
})

/** Chooses a model, and remembers it as the provider's last one. */
export function selectTextModel(value: string) {
  const settings = canvasSettings.value
  const [providerId] = readChoice(value) ?? []
  settings.textModel = value
  if (!providerId) return
  const { owner } = getWorkspaceScope()
  const history = isRecord(settings.textModelHistory) ? settings.textModelHistory : {}
  const own = isRecord(history[owner]) ? history[owner] : {}
  settings.textModelHistory = { ...history, [owner]: { ...own, [providerId]: value } }
}

type Grouped = { providerId: string; providerLabel?: string }

/** The models by provider, in the order in which those appear; the service's own come first. */
export function groupModelsByProvider<Model extends Grouped>(models: readonly Model[]) {
  const groups = [...Map.groupBy(models, ({ providerId }) => providerId)].map(([id, group]) => ({
    id,
    // as the user named it: "API Key" in a name tells nobody's secret
    label: group[0]!.providerLabel || translateUi('模型'),
    models: group,
  }))
  return groups.sort((a, b) => Number(b.id === OFFICIAL_PROVIDER_ID) - Number(a.id === OFFICIAL_PROVIDER_ID))
}

function readChoice(text: string): [providerId: string, modelId: string] | undefined {
  try {
    const pair: unknown = JSON.parse(text)
    const valid =
      Array.isArray(pair) && pair.length === 2 && pair.every(part => part && typeof part === 'string')
    return valid ? (pair as [string, string]) : undefined
  } catch {
    return undefined // a choice of an older kind
  }
}

/** What a model's logo is chosen by. */
export const textModelLogo = ({ modelId, iconProvider, providerLabel, providerId }: TextModelOption) => ({
  model: modelId,
  provider: iconProvider || providerLabel || providerId,
})
