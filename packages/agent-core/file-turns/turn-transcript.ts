import type { AgentChatMessage, AgentMessagePart, AgentToolCall } from '#contracts/agent/chat-message'
import type { AgentTurnEvent } from '#contracts/agent/turn-events'

export type TurnTranscript = ReturnType<typeof createTurnTranscript>

/** What a conversation's file holds while a turn runs, and after it. `before` ends with the user's message. */
export function createTurnTranscript(before: AgentChatMessage[]) {
  const toolLog: AgentToolCall[] = []
  const blocks = new Map<string, string>()
  /** How much had been said and done when the model took in each steering message. */
  const splits: { text: number; tools: number; message: AgentChatMessage }[] = []

  return {
    toolLog,
    hear(event: AgentTurnEvent) {
      if (event.type !== 'text') return
      blocks.set(event.blockId, event.content ?? (blocks.get(event.blockId) ?? '') + (event.delta ?? ''))
    },
    split: (message: AgentChatMessage, textSoFar: string) =>
      void splits.push({ text: textSoFar.length, tools: toolLog.length, message }),
    /** With the text that has been heard so far, unless the whole answer is given. */
    messages({ answer = [...blocks.values()].join(''), error = '' } = {}) {
      let from = { text: 0, tools: 0 }
      const steered = splits.flatMap(split => {
        const reply = replyOf(answer.slice(from.text, split.text), toolLog.slice(from.tools, split.tools))
        from = split
        return [...reply, split.message]
      })
      return [...before, ...steered, ...replyOf(answer.slice(from.text), toolLog.slice(from.tools), error)]
    },
  }
}

function replyOf(content: string, tools: AgentToolCall[], error?: string): AgentChatMessage[] {
  if (!content && !tools.length && !error) return []
  const parts: AgentMessagePart[] = tools.map(tool => ({ id: tool.id, type: 'tool', tool }))
  if (content) parts.push({ id: crypto.randomUUID(), type: 'text', content })
  const ids = { id: crypto.randomUUID(), entryId: crypto.randomUUID() }
  return [
    {
      ...ids,
      role: 'assistant',
      content,
      parts,
      ...(error && { error }),
      createdAt: new Date().toISOString(),
    },
  ]
}

export const newUserMessage = (
  id: string,
  written: Pick<AgentChatMessage, 'content' | 'mentions' | 'attachments'>,
) =>
  ({
    id,
    entryId: id,
    role: 'user',
    ...written,
    createdAt: new Date().toISOString(),
  }) satisfies AgentChatMessage
