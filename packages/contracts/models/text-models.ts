/** The id under which the app's own cloud models stand beside the user's providers. */
export const OFFICIAL_PROVIDER_ID = 'quorvex'

export const PROVIDER_PROTOCOLS = [
  'openai-completions',
  'openai-responses',
  'openai-codex-responses',
  'anthropic-messages',
  'google-generative-ai',
] as const

/** Vendors at which a user can sign in instead of giving a key. */
export const OAUTH_PROVIDER_IDS = [
  'codex',
  'anthropic',
  'github-copilot',
  'kimi-coding',
  'xai',
  'google-gemini-cli',
  'google-antigravity',
  'workbuddy-cn',
  'workbuddy-global',
] as const

export const PROVIDER_CATEGORIES = ['aggregator', 'third_party', 'local', 'custom'] as const
export const THINKING_LEVELS = ['off', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'] as const
export const TEXT_MODEL_INPUTS = ['text', 'image'] as const

export type ProviderProtocol = (typeof PROVIDER_PROTOCOLS)[number]
export type OAuthProviderId = (typeof OAUTH_PROVIDER_IDS)[number]
export type ProviderCategory = (typeof PROVIDER_CATEGORIES)[number]
export type ThinkingLevel = (typeof THINKING_LEVELS)[number]
export type TextModelInput = (typeof TEXT_MODEL_INPUTS)[number]

/** A level's name at the vendor; null where the model doesn't offer it. */
export type ThinkingLevelMap = { [Level in ThinkingLevel]?: string | null }
/** Quirks of a service that speaks a protocol in its own way. */
export type ProtocolCompat = Record<string, string | number | boolean>

/** One model of a user's provider. */
export type ProviderModel = {
  id: string
  label: string
  /** Where it differs from the provider's. */
  protocol?: ProviderProtocol
  /** In tokens. */
  contextWindow?: number
  maxOutputTokens?: number
  /** False when the service no longer lists it. */
  available?: boolean
  reasoning?: boolean
  reasoningEfforts?: ThinkingLevel[]
  input?: TextModelInput[]
  maxTokensField?: 'max_tokens' | 'max_completion_tokens'
  compat?: ProtocolCompat
  thinkingLevelMap?: ThinkingLevelMap
}

/** A service for text models that the user set up. */
export type TextProvider = {
  id: string
  label: string
  /** As the user typed it. */
  apiUrl: string
  protocol: ProviderProtocol
  /** The key itself; only the main process ever holds one. */
  apiKey: string
  category: ProviderCategory
  /** The editor's template that it came from. */
  presetId?: string
  /** Set when a sign-in at the vendor takes the place of a key. */
  oauthProvider?: OAuthProviderId
  websiteUrl?: string
  notes?: string
  compat?: ProtocolCompat
  models: ProviderModel[]
}

/** What the page sees of a provider. */
export type PublicTextProvider = Omit<TextProvider, 'apiKey'> & { hasKey: boolean }

/** One entry of the flat list from which a text model is picked. */
export type PublicTextModel = Pick<
  ProviderModel,
  | 'reasoning'
  | 'contextWindow'
  | 'maxOutputTokens'
  | 'input'
  | 'maxTokensField'
  | 'thinkingLevelMap'
  | 'compat'
> & {
  providerId: string
  providerLabel: string
  modelId: string
  label: string
  protocol: ProviderProtocol
  /** Ready to be used. */
  configured: boolean
}

/** One event of the stream in which a generated text arrives. */
export type AiGenerateEvent =
  | { type: 'text' | 'reasoning'; delta: string }
  /** The finished message, with its calls of tools and its usage. */
  | { type: 'done'; message: object; billing?: TextBilling }
  | { type: 'error'; message: string; billing?: TextBilling }

/** What an answer of one of the app's own models has cost; the points are known once it is "settled". */
export type TextBilling = { status: string; chargedPoints?: number }
