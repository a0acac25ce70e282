/*
 * Describes a conversation as it is stored and turns it into the view that is shown. `storedView`
 * drops list items that are not records, gives old replies their parts and fills in a missing
 * name, provider or model. Reports of sub-agents that no message carries yet are added at the end
 * as assistant messages. The changes are made on copies, so the stored object stays as it was
 * read.
 */
import { type ChildEntry, childEntryText } from '#agent-core/prompts/delegation-texts'
import type { AgentChatMessage } from '#contracts/agent/chat-message'
import { NEW_CONVERSATION_NAME } from '#contracts/agent/conversation-ids'
import type {
  AgentFailure,
  CompactionRecord,
  ContextUsage,
  ConversationStats,
  StoredConversationView,
} from '#contracts/agent/conversation-view'
import { recordsOf } from '#contracts/json'
import { OFFICIAL_PROVIDER_ID } from '#contracts/models/text-models'

/** The project file `agent/<id>.json`: a whole conversation, or the archive's copy of a durable one. */
export type StoredConversation = {
  /**
   * Each field may be absent, so readers bring their own fallbacks.
   */
  name?: string
  messages?: AgentChatMessage[]
  createdAt?: string
  updatedAt?: string
  agentSessionFile?: string
  /** Its session began with the messages that the file held then. */
  agentSessionSeeded?: boolean
  parentFile?: string
  task?: string
  providerId?: string
  modelId?: string
  thinkingLevel?: string
  memoryEnabled?: boolean
  stats?: ConversationStats
  contextUsage?: ContextUsage
  lastCompaction?: CompactionRecord
  lastFailure?: AgentFailure | null
  running?: boolean
  pendingInputs?: AgentChatMessage[]
  subAgents?: ChildEntry[]
  /** What the archive adds for the next import. */
  nativeCheckpoint?: unknown
  recoveredFrom?: string
}

/** The records in a list of a file that may have been edited by hand. */
export const listIn = <Item>(list: Item[] | undefined) => recordsOf(list) as Item[]

/** Replies once had only a text. */
export function withParts(message: AgentChatMessage): AgentChatMessage {
  // A list of parts is kept even when it is empty; only a reply without one is converted.
  if (message?.role !== 'assistant' || Array.isArray(message.parts)) return message
  const { id, entryId, content } = message
  // The part takes the message's id, then its entry id. With neither it gets a random one, which
  // differs at each conversion. Empty content gives no part at all.
  return {
    ...message,
    parts: content ? [{ id: id || entryId || crypto.randomUUID(), type: 'text', content }] : [],
  }
}

export function storedView(
  file: string,
  stored: StoredConversation,
  running: boolean,
): StoredConversationView {
  const { stats, contextUsage, thinkingLevel, lastCompaction, lastFailure } = stored
  const subAgents = listIn(stored.subAgents)
  const messages = listIn(stored.messages).map(withParts)
  // The update id doubles as the message id, so a report already among the messages is not added
  // twice. A child without an update id has nothing to report.
  const unseen = subAgents.filter(({ updateId }) => updateId && !messages.some(({ id }) => id === updateId))
  // The `running` argument decides here, not the stored field of that name. When it is false, a
  // tool still marked as running can't finish any more and is shown as interrupted.
  return {
    file,
    name: stored.name || NEW_CONVERSATION_NAME,
    messages: [...(running ? messages : messages.map(interrupted)), ...unseen.map(reportMessage)],
    providerId: stored.providerId || OFFICIAL_PROVIDER_ID,
    modelId: stored.modelId || '',
    stats,
    contextUsage,
    thinkingLevel,
    lastCompaction,
    lastFailure,
    running,
    pendingInputs: listIn(stored.pendingInputs),
    parentFile: stored.parentFile || undefined,
    subAgents,
  }
}

function interrupted(message: AgentChatMessage): AgentChatMessage {
  if (!Array.isArray(message.parts)) return message
  const parts = listIn(message.parts).map(part =>
    part.type === 'tool' && part.tool?.status === 'running'
      ? { ...part, tool: { ...part.tool, status: 'interrupted' as const } }
      : part,
  )
  return { ...message, parts }
}

function reportMessage(child: ChildEntry): AgentChatMessage {
  // The empty default only satisfies the type: `storedView` passes on just children with an update
  // id.
  const { updateId: id = '', file, name } = child
  const content = childEntryText(child)
  return { id, role: 'assistant', content, parts: [{ id, type: 'text', content }], report: { file, name } }
}
