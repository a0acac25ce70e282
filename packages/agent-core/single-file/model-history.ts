/*
 * Rebuilds the message list that a model receives from the messages left in a stored conversation.
 * A user message becomes one user turn; an assistant message becomes a reply with its text and
 * tool calls, followed directly by one result for each call. Other roles and messages with nothing
 * to say are dropped. Times and token usage are not restored: the moment of conversion and
 * `noUsage()` stand in for them.
 */
import type { Message, ToolCall } from '@earendil-works/pi-ai'
import { renderChatMessage, toolStatusText } from '#agent-core/prompts/chat-message-text'
import { noUsage } from '#agent-core/token-counts'
import type { AgentChatMessage, AgentToolCall } from '#contracts/agent/chat-message'
import { isRecord } from '#contracts/json'
import { OFFICIAL_PROVIDER_ID } from '#contracts/models/text-models'
import { listIn, type StoredConversation } from './stored-conversation.ts'

type Shown = Pick<StoredConversation, 'messages' | 'providerId' | 'modelId'>

/** What a model is told of a conversation of which only the shown messages are left. */
export function modelHistory(conversation: Shown): Message[] {
  return listIn(conversation.messages).flatMap((message): Message[] => {
    if (message.role === 'assistant') return replyWithResults(message, conversation)
    const content = message.role === 'user' && renderChatMessage(message)
    return content ? [{ role: 'user', content, timestamp: Date.now() }] : []
  })
}

function replyWithResults(message: AgentChatMessage, { providerId, modelId }: Shown): Message[] {
  const parts = listIn(message.parts)
  const texts = parts.map(part => (part.type === 'text' ? String(part.content ?? '').trim() : ''))
  // The message's own content wins over its text parts, so a text held in both is sent once. Parts
  // count only when the content is blank.
  const text = String(message.content ?? '').trim() || texts.filter(Boolean).join('\n\n')
  // A call stored without an id gets one from its message and its place among the named tools: the
  // second tool of entry `e7` becomes `e7-1`. Call and result both take the id from here, so they
  // match.
  const tools = parts
    .flatMap(part => (part.type === 'tool' && part.tool?.name ? part.tool : []))
    .map((tool, index) => ({ ...tool, id: tool.id || `${message.entryId || message.id || 'tool'}-${index}` }))
  if (!text && !tools.length) return []

  const timestamp = Date.now()
  const calls = tools.map(({ id, name, args }): ToolCall => ({
    type: 'toolCall',
    id,
    name,
    arguments: argumentsOf(args),
  }))
  return [
    {
      role: 'assistant',
      content: [...(text ? [{ type: 'text' as const, text }] : []), ...calls],
      api: 'openai-completions',
      provider: providerId || OFFICIAL_PROVIDER_ID,
      model: modelId || '',
      usage: noUsage(),
      stopReason: calls.length ? 'toolUse' : 'stop',
      timestamp,
    },
    ...tools.map((tool): Message => ({
      role: 'toolResult',
      toolCallId: tool.id,
      toolName: tool.name,
      content: [{ type: 'text', text: resultOf(tool) }],
      isError: false,
      timestamp,
    })),
  ]
}

function argumentsOf(args: unknown): ToolCall['arguments'] {
  try {
    // Arguments may be stored as JSON text or as a value. Whatever is not a record, such as the
    // text `"x"`, becomes `{}`.
    const value = typeof args === 'string' ? JSON.parse(args) : args
    return isRecord(value) ? (value as ToolCall['arguments']) : {}
  } catch {
    return {} // the call had failed for the same reason
  }
}

function resultOf({ result, status }: AgentToolCall) {
  // Only a missing result is replaced by the status text; an empty string is a result and stays
  // empty.
  if (result === undefined || result === null) return status ? toolStatusText(status) : ''
  return typeof result === 'string' ? result : JSON.stringify(result)
}
