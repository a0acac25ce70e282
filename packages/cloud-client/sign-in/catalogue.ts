import type { Api, Model, Provider } from '@earendil-works/pi-ai'
import {
  type OAuthProviderId,
  type ProviderModel,
  type ProviderProtocol,
  type TextProvider,
  type ThinkingLevel,
  THINKING_LEVELS,
} from '#contracts/models/text-models'
import { publicModel } from '#cloud-client/provider-record'
import { LEGACY_CODEX_KEY } from './account.ts'

export type CatalogueModel = Model<Api>

/** The vendors that the model library knows. Each loads, with its catalogue, when it is first needed. */
export const libraryProviders = {
  codex: once(async () =>
    (await import('@earendil-works/pi-ai/providers/openai-codex')).openaiCodexProvider(),
  ),
  anthropic: once(async () =>
    (await import('@earendil-works/pi-ai/providers/anthropic')).anthropicProvider(),
  ),
  'github-copilot': once(async () =>
    (await import('@earendil-works/pi-ai/providers/github-copilot')).githubCopilotProvider(),
  ),
  'kimi-coding': once(async () =>
    (await import('@earendil-works/pi-ai/providers/kimi-coding')).kimiCodingProvider(),
  ),
  xai: once(async () => (await import('@earendil-works/pi-ai/providers/xai')).xaiProvider()),
}

export function once(load: () => Promise<Provider>) {
  let loading: Promise<Provider> | undefined
  return () => (loading ??= load())
}

/** Empty for vendors whose models only their accounts know. */
export async function officialOAuthModels(vendor: OAuthProviderId): Promise<readonly CatalogueModel[]> {
  if (!Object.hasOwn(libraryProviders, vendor)) return []
  return (await libraryProviders[vendor as keyof typeof libraryProviders]()).getModels()
}

/** A catalogue's model as an entry that the page may hold and save. */
export function publicOAuthModel(model: CatalogueModel): ProviderModel {
  const { id, name, api, contextWindow, maxTokens, reasoning, input, thinkingLevelMap, compat } = model
  return publicModel({
    id,
    label: name,
    protocol: api as ProviderProtocol,
    contextWindow,
    maxOutputTokens: maxTokens,
    available: true,
    reasoning,
    input,
    reasoningEfforts: catalogueLevels(model),
    ...(thinkingLevelMap && { thinkingLevelMap }),
    ...(compat && { compat: compat as ProviderModel['compat'] }),
  })
}

/** The library has the same rule, but would have to be loaded for it as the app starts. */
function catalogueLevels({ reasoning, thinkingLevelMap: names = {} }: CatalogueModel) {
  if (!reasoning) return ['off' as const]
  const isNamed = (level: ThinkingLevel) => names[level] !== undefined
  return THINKING_LEVELS.filter(
    level => names[level] !== null && (isNamed(level) || (level !== 'xhigh' && level !== 'max')),
  )
}

/** A model's thinking levels, from the efforts that its vendor offers; "none" is their word for off. */
export function thinkingOfEfforts(offered: unknown[]) {
  const atVendor = (level: string) => (level === 'off' ? 'none' : level)
  const reasoningEfforts = THINKING_LEVELS.filter(level => offered.includes(atVendor(level)))
  const thinkingLevelMap = Object.fromEntries(
    THINKING_LEVELS.map(level => [level, reasoningEfforts.includes(level) ? atVendor(level) : null]),
  )
  return { reasoning: offered.some(effort => effort !== 'none'), reasoningEfforts, thinkingLevelMap }
}

/** The limits that a vendor names, as far as they make sense. */
export function tokenLimits(contextWindow: unknown, maxOutputTokens: unknown): Partial<ProviderModel> {
  const named = Object.entries({ contextWindow, maxOutputTokens })
  return Object.fromEntries(named.filter(([, tokens]) => Number.isSafeInteger(tokens) && Number(tokens) > 0))
}

export type RestorableProvider = Pick<TextProvider, 'apiUrl' | 'apiKey' | 'oauthProvider' | 'models'>

/** Completes the models of a provider that uses an account: the catalogue and the account know better than the file. */
export async function restoreOAuthProvider<Stored extends RestorableProvider>(
  provider: Stored,
  accountModels?: ProviderModel[],
): Promise<Stored> {
  const vendor =
    provider.oauthProvider ?? (provider.apiKey.startsWith(LEGACY_CODEX_KEY) ? 'codex' : undefined)
  if (!vendor) return provider
  const catalogue = await officialOAuthModels(vendor)
  const models = provider.models.flatMap(stored => {
    const listed = accountModels?.find(({ id }) => id === stored.id)
    const official = catalogue.find(({ id }) => id === stored.id)
    if (vendor === 'codex' && !(accountModels ? listed : official)) return []
    const available = accountModels ? Boolean(listed) : stored.available !== false
    if (official)
      return {
        ...stored,
        ...publicOAuthModel(official),
        ...listed,
        ...forRequests(official, listed),
        available,
      }
    return { ...stored, ...listed, ...(accountModels && vendor.startsWith('workbuddy-') && { available }) }
  })
  return { ...provider, oauthProvider: vendor, models }
}

/** What requests need of a catalogue's model, and no stored entry can hold. */
function forRequests(official: CatalogueModel, listed?: ProviderModel) {
  const { inputLimits, promptCache, samplingParams, samplingParamsByThinkingLevel, headers } = official
  const compat = official.compat && { ...official.compat, ...listed?.compat }
  const members = { inputLimits, promptCache, samplingParams, samplingParamsByThinkingLevel, headers, compat }
  return Object.fromEntries(Object.entries(members).filter(([, value]) => value))
}
