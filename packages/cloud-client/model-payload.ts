/*
 * Adapts a finished request body to the protocol of its model. Thinking fields go first if no
 * level was chosen, then output limits that the model's entry can't vouch for; the two Responses
 * protocols are afterwards rebuilt with their instructions apart from the input. The steps work on
 * copies, so the caller's payload stays as it was.
 */
import { PROTOCOL_FIELDS } from '#contracts/models/protocol-fields'
import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import { hasUnknownOutputLimit, type TextModelEntry } from '#contracts/models/text-model-registry'
import { FALLBACK_INSTRUCTIONS } from './model-prompts.ts'

export type PayloadChoices = {
  entry: TextModelEntry
  /** Whether a thinking level was chosen. */
  thinking: boolean
  /**
   * Left undefined, it adds nothing to a chat completions request, but counts as true for the
   * Responses protocols when there are tools.
   */
  parallelToolCalls?: boolean
}

/** A request as the library wrote it, brought to what the services accept. */
export function shapePayload(payload: JsonRecord, choices: PayloadChoices): JsonRecord {
  const { entry, thinking, parallelToolCalls } = choices
  const { protocol } = entry
  // Both branches give a new top-level record, which the deletions below rely on. Nested records
  // are still shared and must be replaced, not changed.
  const shaped = thinking ? { ...payload } : withoutThinking(payload)
  // Anthropic's Messages API requires `max_tokens`, so its requests keep the limit even when it is
  // unknown.
  if (hasUnknownOutputLimit(entry) && protocol !== 'anthropic-messages') {
    for (const field of ['max_output_tokens', 'max_completion_tokens', 'max_tokens']) delete shaped[field]
    if (shaped.config) shaped.config = without(shaped.config, ['maxOutputTokens'])
  }
  // This protocol loses the field even where the model's limit is known.
  if (protocol === 'openai-codex-responses') delete shaped.max_output_tokens
  if (protocol === 'openai-completions' && parallelToolCalls !== undefined && shaped.tools)
    shaped.parallel_tool_calls = parallelToolCalls
  if (protocol !== 'openai-responses' && protocol !== 'openai-codex-responses') return shaped
  return responsesPayload(shaped, parallelToolCalls)
}

const THINKING_FIELDS = ['reasoning', 'reasoning_effort', 'thinking', 'enable_thinking', 'thinking_budget']

/** A service that was asked for no level must not find one, nor a switch it doesn't know. */
function withoutThinking(payload: JsonRecord) {
  const shaped = without(payload, THINKING_FIELDS)
  if (shaped.output_config) shaped.output_config = without(shaped.output_config, ['effort'])
  if (shaped.config) shaped.config = without(shaped.config, ['thinkingConfig'])
  if (shaped.chat_template_kwargs)
    shaped.chat_template_kwargs = without(shaped.chat_template_kwargs, ['enable_thinking', 'thinking'])
  return shaped
}

/**
 * Builds a new record and leaves the given one alone. It can't take undefined, which is why
 * callers test a nested record first.
 */
const without = (record: unknown, fields: string[]): JsonRecord =>
  Object.fromEntries(Object.entries(record as JsonRecord).filter(([name]) => !fields.includes(name)))

type InputItem = { role?: string; content?: string | { text?: string }[] }

function responsesPayload(payload: JsonRecord, parallelToolCalls = true) {
  // Nothing is stored under `store: false`, so there is no earlier response to point to; the input
  // has to carry the whole conversation.
  const { previous_response_id: _, ...shaped } = payload
  const tools = (shaped.tools ?? []) as JsonRecord[]
  if (tools.length > PROTOCOL_FIELDS['openai-responses'].maxTools)
    throw failure('Responses 协议最多支持 350 个工具')

  const input = shaped.input as InputItem[]
  const isSystem = ({ role }: InputItem) => role === 'system' || role === 'developer'
  // Order is kept and empty texts drop out: system "A", developer "" and system "B" give "A\n\nB".
  // If nothing remains, the fallback takes its place.
  const instructions = input.filter(isSystem).map(textOf).filter(Boolean).join('\n\n')
  // The spread comes first so that the fields after it win. `strict` is written out as false
  // because the Responses API otherwise treats function schemas as strict. With no tools, neither
  // tool field is added.
  return {
    ...shaped,
    input: input.filter(item => !isSystem(item)),
    instructions: instructions || FALLBACK_INSTRUCTIONS,
    store: false,
    ...(tools.length && {
      tools: tools.map(tool => (tool.type === 'function' ? { ...tool, strict: tool.strict ?? false } : tool)),
      parallel_tool_calls: parallelToolCalls,
      tool_choice: shaped.tool_choice ?? 'auto',
    }),
  }
}

const textOf = ({ content = '' }: InputItem) =>
  typeof content === 'string' ? content : content.map(part => part.text ?? '').join('\n')
