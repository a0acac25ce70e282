import type {
  OAuthProviderId,
  ProtocolCompat,
  ProviderCategory,
  ProviderModel,
  ProviderProtocol,
} from '#contracts/models/text-models'

/** A starting point for a provider. Its family, label and variant are keys of texts. */
export type TextProviderPreset = {
  /** Saved providers keep it, so it never changes. */
  id: string
  family: string
  label: string
  /** The plan, or the kind of access. */
  variant: string
  protocol: ProviderProtocol
  /** Empty where the vendor's address isn't known. */
  apiUrl: string
  models: PresetModelCard[]
  websiteUrl?: string
  apiKeyUrl?: string
  iconColor?: string
  category?: ProviderCategory
  /** Other addresses of the same service. */
  endpointCandidates?: string[]
  /** An account at the vendor takes the place of a key. */
  authMode?: 'oauth'
  oauthProvider?: OAuthProviderId
}

export type PresetModelCard = ProviderModel

export function presetModel(
  id: string,
  label: string,
  contextWindow: number,
  maxOutputTokens: number,
  { reasoning = true, image = false, compat = undefined as ProtocolCompat | undefined } = {},
): PresetModelCard {
  const input: PresetModelCard['input'] = image ? ['text', 'image'] : ['text']
  return { id, label, contextWindow, maxOutputTokens, reasoning, input, ...(compat && { compat }) }
}

export const KIMI_FLAGS: ProtocolCompat = {
  supportsStore: false,
  supportsDeveloperRole: false,
  supportsReasoningEffort: true,
  maxTokensField: 'max_tokens',
  supportsStrictMode: false,
  thinkingFormat: 'openai',
  requiresReasoningContentOnAssistantMessages: true,
  deferredToolsMode: 'kimi',
}
export const QWEN_FLAGS: ProtocolCompat = { thinkingFormat: 'qwen', supportsDeveloperRole: false }
export const LOCAL_FLAGS: ProtocolCompat = {
  supportsStore: false,
  supportsDeveloperRole: false,
  maxTokensField: 'max_tokens',
}

export function presetCategory({ id, category }: TextProviderPreset): ProviderCategory {
  if (category) return category
  if (id === 'ollama' || id === 'lmstudio') return 'local'
  return id === 'custom' ? 'custom' : 'third_party'
}
