import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { LIMIT_SOURCES, OWN_TEXT_MODELS } from './own-text-models.ts'
import { PROTOCOL_FIELDS } from './protocol-fields.ts'
import {
  PROVIDER_PROTOCOLS,
  type ProtocolCompat,
  type ProviderModel,
  type TextProvider,
} from './text-models.ts'
import type { TextModelEntry, TextModelSource } from './text-model-entry.ts'

export type * from './text-model-entry.ts'

export type ConfiguredLimits = {
  contextWindow?: unknown
  maxOutputTokens?: unknown
  contextSource?: string
  maxOutputSource?: string
}

export const DEFAULT_CONTEXT_WINDOW = 1_000_000
const DEFAULT_MAX_OUTPUT_TOKENS = 32_768

/** What most services with the chat-completions protocol understand. */
const COMPLETIONS_COMPAT: ProtocolCompat = {
  maxTokensField: 'max_completion_tokens',
  supportsDeveloperRole: false,
  supportsReasoningEffort: true,
  supportsUsageInStreaming: true,
  supportsStore: false,
  supportsStrictMode: false,
}

/** Settles a model's limits: its own count, then the configured ones, then the defaults. */
export function resolveTextModel(source: TextModelSource, configured: ConfiguredLimits = {}): TextModelEntry {
  const { protocolSource, contextSource, maxOutputSource, maxTokensField, ...model } = source
  if (!model.id || !model.provider || !PROVIDER_PROTOCOLS.includes(model.protocol))
    throw failure('模型注册信息或协议无效')
  const contextWindow = chooseLimit('contextWindow', [
    [model.contextWindow, model.sources?.contextWindow || contextSource || LIMIT_SOURCES.model],
    [configured.contextWindow, configured.contextSource || LIMIT_SOURCES.configuration],
    [DEFAULT_CONTEXT_WINDOW, LIMIT_SOURCES.defaultContextWindow],
  ])
  const maxOutputTokens = chooseLimit('maxOutputTokens', [
    [model.maxOutputTokens, model.sources?.maxOutputTokens || maxOutputSource || LIMIT_SOURCES.model],
    [configured.maxOutputTokens, configured.maxOutputSource || LIMIT_SOURCES.configuration],
    [DEFAULT_MAX_OUTPUT_TOKENS, LIMIT_SOURCES.defaultMaxOutputTokens],
  ])
  const compat =
    model.protocol === 'openai-completions'
      ? { ...COMPLETIONS_COMPAT, ...model.compat, ...(maxTokensField && { maxTokensField }) }
      : undefined
  return {
    ...model,
    label: model.label || model.id,
    input: model.input ?? ['text', 'image'],
    contextWindow: contextWindow.value,
    maxOutputTokens: maxOutputTokens.value,
    sources: {
      protocol: model.sources?.protocol || protocolSource || LIMIT_SOURCES.registry,
      contextWindow: contextWindow.source,
      maxOutputTokens: maxOutputTokens.source,
    },
    fields: {
      ...PROTOCOL_FIELDS[model.protocol],
      ...model.fields,
      ...(compat && { output: compat.maxTokensField }),
    },
    ...(compat && { compat }),
  }
}

/** The first limit that was given. All are checked, so that a wrong setting shows at once. */
function chooseLimit(name: string, candidates: [unknown, string][]) {
  const given = candidates
    .filter(([value]) => value !== undefined && value !== null && value !== '')
    .map(([value, source]) => ({ value: Number(value), source }))
  if (!given.every(({ value }) => Number.isSafeInteger(value) && value > 0))
    throw failure(msg`${name} 必须是正整数`)
  return given[0]!
}

/** Whether nobody knows how much the model can write; then a request names no limit either. */
export const hasUnknownOutputLimit = ({ sources }: TextModelEntry) =>
  sources.maxOutputTokens === LIMIT_SOURCES.defaultMaxOutputTokens

/** One of the app's own models, or null. The environment can limit those that have no limit of their own. */
export function ownTextModelById(id: string, environment: Record<string, string | undefined> = {}) {
  const model = OWN_TEXT_MODELS.find(own => own.id === id)
  return model ? resolveOwnTextModel(model, environment) : null
}

export const resolveOwnTextModel = (
  model: TextModelSource,
  environment: Record<string, string | undefined> = {},
) =>
  resolveTextModel(model, {
    contextWindow: environment.KVT_TEXT_CONTEXT_WINDOW,
    maxOutputTokens: environment.KVT_TEXT_MAX_OUTPUT_TOKENS,
    contextSource: 'KVT_TEXT_CONTEXT_WINDOW',
    maxOutputSource: 'KVT_TEXT_MAX_OUTPUT_TOKENS',
  })

/** A model of a user's provider. */
export function customTextModel(
  provider: Pick<TextProvider, 'id' | 'protocol' | 'compat'>,
  model: ProviderModel,
  configured?: ConfiguredLimits,
) {
  if (model.available === false) throw failure('当前模型不可用，请刷新模型列表并重新选择。')
  const source: TextModelSource = {
    ...model,
    input: model.input?.length ? model.input : ['text'],
    provider: provider.id,
    protocol: model.protocol ?? provider.protocol,
    protocolSource: LIMIT_SOURCES.provider,
    compat: { ...provider.compat, ...model.compat },
  }
  return resolveTextModel(source, configured)
}
