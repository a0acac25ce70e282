import { thinkingOfEfforts, tokenLimits } from '#cloud-client/sign-in/catalogue'
import { isText, jsonRecord } from '#cloud-client/sign-in/vendor-reply'
import { failure } from '#contracts/errors'
import { isRecord, recordOf, type JsonRecord } from '#contracts/json'
import { TEXT_MODEL_FAILURES } from '#contracts/models/text-model-errors'
import { type ProviderModel, THINKING_LEVELS } from '#contracts/models/text-models'

const COMPAT = {
  supportsDeveloperRole: false,
  supportsStore: false,
  supportsStrictMode: false,
  maxTokensField: 'max_tokens',
}

/** Of an account's models, those that programs other than the service's own may use. */
export function workBuddyModels({ models, agents }: JsonRecord) {
  const usable = Array.isArray(agents) && agents.map(recordOf).find(({ name }) => name === 'cli')?.models
  if (!Array.isArray(models) || !Array.isArray(usable)) throw failure('模型列表格式不受支持')
  const entries = models
    .map(recordOf)
    .filter(({ id, disabled }) => isText(id) && usable.includes(id) && disabled !== true)
    .map(modelEntry)
  return [...new Map(entries.map(entry => [entry.id, entry])).values()]
}

function modelEntry(item: JsonRecord): ProviderModel {
  const reasoning = [item.supportsReasoning, item.reasoning].find(flag => typeof flag === 'boolean')
  const { supportedEfforts: efforts, canDisableThinking } = recordOf(item.reasoning)
  const offered = Array.isArray(efforts) &&
    reasoning !== false && [...efforts, ...(canDisableThinking === true ? ['off'] : [])]
  const thinking = offered && thinkingOfEfforts(offered.map(effort => (effort === 'off' ? 'none' : effort)))
  const map = item.thinkingLevelMap
  return {
    id: String(item.id),
    label: isText(item.name) ? item.name : String(item.id),
    protocol: 'openai-completions',
    available: true,
    input: item.supportsImages === true && item.disabledMultimodal !== true ? ['text', 'image'] : ['text'],
    compat: COMPAT,
    ...tokenLimits(item.maxInputTokens, item.maxOutputTokens),
    ...(reasoning !== undefined && { reasoning }),
    ...(thinking && { ...thinking, reasoning: reasoning ?? thinking.reasoning }),
    ...(isRecord(map) && {
      thinkingLevelMap: Object.fromEntries(
        THINKING_LEVELS.filter(level => map[level] === null || typeof map[level] === 'string').map(level => [
          level,
          map[level],
        ]),
      ),
    }),
  }
}

/** A chat request in the one form that the service takes: streamed, led by a system message, with no named tool. */
export function workBuddyChatBody({ pathname }: URL, { method, body }: RequestInit): JsonRecord {
  const { messages: given, tools, tool_choice: choice, ...rest } = jsonRecord(body)
  const unfit = () => failure(TEXT_MODEL_FAILURES.endpoint)
  if (
    method !== 'POST' ||
    pathname !== '/v2/chat/completions' ||
    rest.stream !== true ||
    !Array.isArray(given)
  )
    throw unfit()
  const messages = given
    .map(recordOf)
    .map(message => (message.role === 'developer' ? { ...message, role: 'system' } : message))
  if (messages[0]?.role !== 'system')
    messages.unshift({ role: 'system', content: 'You are a helpful assistant.' })
  if (choice === 'none') return { ...rest, messages }
  if (!isRecord(choice)) return { ...rest, messages, tools, tool_choice: choice }

  const nameOf = (tool: unknown) => recordOf(recordOf(tool).function).name
  if (typeof nameOf(choice) !== 'string' || !Array.isArray(tools)) throw unfit()
  return {
    ...rest,
    messages,
    tools: tools.filter(tool => nameOf(tool) === nameOf(choice)),
    tool_choice: 'required',
  }
}
