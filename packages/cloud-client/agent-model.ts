import {
  type Api,
  type AssistantMessage,
  type AssistantMessageEvent,
  type Context,
  createModels,
  createProvider,
  lazyStream,
  type Model,
  type MutableModels,
  type ProviderStreams,
  type SimpleStreamOptions,
  type ToolChoice,
} from '@earendil-works/pi-ai'
import { anthropicMessagesApi } from '@earendil-works/pi-ai/api/anthropic-messages.lazy'
import { googleGenerativeAIApi } from '@earendil-works/pi-ai/api/google-generative-ai.lazy'
import { openAICodexResponsesApi } from '@earendil-works/pi-ai/api/openai-codex-responses.lazy'
import { openAICompletionsApi } from '@earendil-works/pi-ai/api/openai-completions.lazy'
import { openAIResponsesApi } from '@earendil-works/pi-ai/api/openai-responses.lazy'
import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import { TEXT_MODEL_FAILURES } from '#contracts/models/text-model-errors'
import { resolveTextModel, type TextModelEntry } from '#contracts/models/text-model-registry'
import { OFFICIAL_PROVIDER_ID, type ProviderProtocol } from '#contracts/models/text-models'
import { resolveTextThinking, textThinkingLevels } from '#contracts/models/text-thinking'
import { separateThoughts } from './inline-thoughts.ts'
import { shapePayload } from './model-payload.ts'

export type { Context }

export type AgentModelOptions = {
  /** Whose model it is; the app's own when absent. */
  providerId?: string
  modelId: string
  modelEntry: TextModelEntry
  baseUrl: string
  apiKey: string
  /** Carries every request to the model. */
  fetchImpl: typeof fetch
  /** Limits for a model that has none of its own. */
  contextWindow?: number
  maxOutputTokens?: number
  /** The thinking level of calls that ask for none; the model's own when absent. */
  reasoningEffort?: string
  /** Treats the model as one that thinks, whatever its entry says. */
  thinking?: boolean
  parallelToolCalls?: boolean
  /** Registers the model with these others, under this name. */
  modelRuntime?: MutableModels
  runtimeProviderId?: string
  /** Runs before every request and fails to stop it. */
  beforeRequest?: (signal?: AbortSignal) => unknown
  /** Runs once the request is ready to leave, and can still stop it. */
  beforeDispatch?: (signal?: AbortSignal) => unknown
}

export type AgentModel = {
  /** `streamSimple` and `completeSimple` take `model`, a context and options. */
  runtime: MutableModels
  model: Model<Api>
  registered: TextModelEntry
}

/** Each loads its vendor's client when it is first used. */
const adapters: Record<ProviderProtocol, ProviderStreams> = {
  'openai-completions': openAICompletionsApi(),
  'openai-responses': openAIResponsesApi(),
  'openai-codex-responses': openAICodexResponsesApi(),
  'anthropic-messages': anthropicMessagesApi(),
  'google-generative-ai': googleGenerativeAIApi(),
}

/** How a protocol says that some tool must be called; the library passes the word on as it is. */
const requiredChoice: Partial<Record<ProviderProtocol, string>> = {
  'anthropic-messages': 'any',
  'google-generative-ai': 'any',
}

/** Opens a text model, ready to be called: the one road for text routes, text nodes and the agent. */
export function createAgentModel(options: AgentModelOptions): AgentModel {
  const { providerId = OFFICIAL_PROVIDER_ID, modelId, modelEntry, apiKey } = options
  const { modelRuntime: runtime = createModels() } = options
  if (modelEntry.id !== modelId || modelEntry.provider !== providerId)
    throw failure('模型未登记或供应商不匹配')

  const registered = resolveTextModel(modelEntry, options)
  const id = options.runtimeProviderId ?? providerId
  const model = libraryModel(registered, id, options)
  const streams = modelStreams(registered, options)
  const auth = { apiKey: { name: id, resolve: async () => ({ auth: { apiKey } }) } }
  runtime.setProvider(createProvider({ id, auth, models: [model], api: streams }))

  const { protocol, contextWindow, maxOutputTokens, sources } = registered
  const limits = `contextWindow=${contextWindow} maxOutputTokens=${maxOutputTokens}`
  console.log(`[agent:model] ${modelId} protocol=${protocol} ${limits} sources=${JSON.stringify(sources)}`)
  return { runtime, model, registered }
}

function libraryModel(entry: TextModelEntry, provider: string, { baseUrl, thinking }: AgentModelOptions) {
  const { id, label, protocol, sources: _, fields: _fields, maxOutputTokens, ...passedOn } = entry
  // the library sends these two only to models that name them; Google has neither
  const deepest = textThinkingLevels(entry).filter(level => level === 'xhigh' || level === 'max')
  const named = protocol === 'google-generative-ai' ? [] : deepest.map(level => [level, level])
  return {
    ...passedOn,
    id,
    name: label,
    api: protocol,
    provider,
    // Anthropic's client adds the version itself
    baseUrl: protocol === 'anthropic-messages' ? baseUrl.replace(/\/v1\/?$/, '') : baseUrl,
    reasoning: Boolean(entry.reasoning || thinking),
    thinkingLevelMap: { ...Object.fromEntries(named), ...entry.thinkingLevelMap },
    cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
    maxTokens: maxOutputTokens,
  } as Model<Api>
}

function modelStreams(entry: TextModelEntry, options: AgentModelOptions): ProviderStreams {
  const { fetchImpl, reasoningEffort = entry.reasoningEffort, beforeRequest, parallelToolCalls } = options
  const dispatch: typeof fetch = async (input, init) => {
    await options.beforeDispatch?.(init?.signal ?? undefined)
    return fetchImpl(input, init)
  }
  const stream: ProviderStreams['streamSimple'] = (model, context, call: SimpleStreamOptions = {}) =>
    lazyStream(model, async () => {
      await beforeRequest?.(call.signal)
      call.signal?.throwIfAborted()
      const wanted: string | undefined = call.reasoning
      const choice: string | undefined = call.toolChoice
      const level = resolveTextThinking(entry, wanted && wanted !== 'off' ? wanted : reasoningEffort)
      const thoughts = { areInAnswer: false }
      const events = adapters[entry.protocol].streamSimple(model, context, {
        ...call,
        reasoning: level === 'off' ? undefined : level,
        toolChoice: ((choice === 'required' && requiredChoice[entry.protocol]) || choice) as ToolChoice,
        transport: 'sse',
        fetch: async (input, init) => {
          const response = await dispatch(input, init)
          return entry.protocol === 'openai-completions' ? separateThoughts(response, thoughts) : response
        },
        async onPayload(payload) {
          const prepared = ((await call.onPayload?.(payload, model)) ?? payload) as JsonRecord
          return shapePayload(prepared, { entry, thinking: level !== undefined, parallelToolCalls })
        },
      })
      return settled(events, {
        key: options.apiKey,
        thoughts,
        isOwn: entry.provider === OFFICIAL_PROVIDER_ID,
      })
    })
  return { stream, streamSimple: stream }
}

/** What the library says of an answer without its end, such as a web page in its place. */
const ENDED_EARLY = /\bended (before|without)\b/

/** The answer as the library means it, whatever the service's habits. */
async function* settled(
  events: AsyncIterable<AssistantMessageEvent>,
  { key, thoughts, isOwn }: { key: string; thoughts: { areInAnswer: boolean }; isOwn: boolean },
) {
  for await (const event of events) {
    if (event.type === 'done' && event.reason === 'stop' && holdsWholeCalls(event.message))
      event.reason = event.message.stopReason = 'toolUse'
    // a service without a field for thoughts may refuse a conversation that has one
    if (event.type === 'done' && thoughts.areInAnswer)
      for (const part of event.message.content) if (part.type === 'thinking') delete part.thinkingSignature
    // vendors quote a key that they refuse, and their words are logged and kept with the conversation;
    // a stand-in such as "none" is no secret, and would be found in other words
    if (event.type === 'error' && key.length >= 8)
      event.error.errorMessage = event.error.errorMessage?.replaceAll(key, '***')
    // whoever calls the model would ask for it again, and each answer of the app's own models is paid
    if (event.type === 'error' && isOwn && ENDED_EARLY.test(event.error.errorMessage ?? ''))
      event.error.errorMessage = TEXT_MODEL_FAILURES[event.error.content.length ? 'other' : 'unheard']
    yield event
  }
}

/** Some services end a reply with "stop" that asks for tools. */
function holdsWholeCalls({ content }: AssistantMessage) {
  const calls = content.filter(part => part.type === 'toolCall')
  return calls.length > 0 && calls.every(({ name, argumentsError }) => name && !argumentsError)
}
