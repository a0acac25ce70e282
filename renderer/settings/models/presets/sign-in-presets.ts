import type { OAuthProviderId, ProviderProtocol } from '#contracts/models/text-models'
import { VENDOR_ORIGINS as at } from '#contracts/models/vendor-addresses'
import type { TextProviderPreset } from './preset.ts'

/** The address and the models that count come with the account. */
const row = (
  id: string,
  [family, label, variant]: [string, string, string],
  oauthProvider: OAuthProviderId,
  protocol: ProviderProtocol,
  apiUrl = '',
): TextProviderPreset => ({
  id,
  family,
  label,
  variant,
  protocol,
  apiUrl,
  models: [],
  authMode: 'oauth',
  oauthProvider,
})

// prettier-ignore
export const SIGN_IN_PRESETS: TextProviderPreset[] = [
  row('openai-oauth', ['OpenAI', 'OpenAI', 'ChatGPT OAuth'], 'codex', 'openai-codex-responses', `${at.chatGpt}/backend-api/codex`),
  { id: 'google-api', family: 'Google', label: 'Gemini', variant: 'API Key', protocol: 'google-generative-ai', apiUrl: `${at.gemini}/v1beta`, models: [] },
  row('google-oauth', ['Google', 'Gemini Code Assist', 'Google OAuth'], 'google-gemini-cli', 'google-generative-ai'),
  row('antigravity-oauth', ['Google', 'Antigravity', 'Google OAuth'], 'google-antigravity', 'google-generative-ai'),
  row('anthropic-oauth', ['Anthropic', 'Claude', 'Claude Pro / Max'], 'anthropic', 'anthropic-messages', `${at.anthropic}/v1`),
  row('copilot-oauth', ['GitHub Copilot', 'GitHub Copilot', 'OAuth 登录'], 'github-copilot', 'openai-completions', at.copilot),
  row('kimi-oauth', ['Kimi', 'Kimi Code', 'OAuth 登录'], 'kimi-coding', 'openai-completions', `${at.kimiCoding}/coding/v1`),
  row('xai-oauth', ['xAI', 'Grok', 'SuperGrok / X Premium'], 'xai', 'openai-responses', `${at.xai}/v1`),
  row('workbuddy-cn-oauth', ['WorkBuddy', 'WorkBuddy CN', 'OAuth 登录'], 'workbuddy-cn', 'openai-completions'),
  row('workbuddy-global-oauth', ['WorkBuddy', 'WorkBuddy AI', 'OAuth 登录'], 'workbuddy-global', 'openai-completions'),
]
