/*
 * Builds the whole view of a stored conversation. A brief watch gives the live documents and the
 * newest entry's id, the log is read up to that entry, and `projectAgentView` makes the messages
 * from both. The last failure and the sub-agents are read separately and added.
 */
import type { ConversationId } from '@earendil-works/pi-durable'
import { currentActivity, readAgentActivity } from '#agent-core/durable/activity'
import { IMPORTED_SUB_AGENTS } from '#agent-core/durable/documents'
import type { DurableAgentRuntime } from '#agent-core/durable/durable-runtime'
import { background, readEntries } from '#agent-core/durable/reading'
import type { ConversationIndex } from '#agent-core/scopes/conversation-index'
import type { AgentChatMessage } from '#contracts/agent/chat-message'
import {
  type AgentConversationView,
  HISTORY_PAGE_SIZE,
  type SubAgentSummary,
} from '#contracts/agent/conversation-view'
import { type LiveDocuments, projectAgentView } from './project-view.ts'

/** The conversations of one scope. */
export type ConversationStore = { host: DurableAgentRuntime; index: ConversationIndex }

/** The log is read by us; of the watch's own window only the newest entry is needed, to know how far. */
export const SMALLEST_WINDOW = { min: 1, max: 2 }

export async function conversationView(
  store: ConversationStore,
  id: ConversationId,
  { paged = true } = {},
): Promise<AgentConversationView> {
  const { host } = store
  const conversation = await host.conversation(id)
  const watch = await conversation.watch(background, SMALLEST_WINDOW)
  // The watch serves for a single reading; `value` is used below as it stood.
  await watch.stop()
  const documents = watch.value.docs as LiveDocuments
  const last = watch.value.entries.at(-1)?.id
  // Reading ends at the entry that the watch knew, so the log doesn't run ahead of `documents`.
  const entries = last ? await readEntries(conversation, { last }) : []
  const metadata = await host.metadata(id)
  const limit = paged ? HISTORY_PAGE_SIZE : undefined
  return {
    ...projectAgentView({ ...metadata, nativeId: id }, entries, documents, { limit }),
    lastFailure: (await readAgentActivity(host, id, metadata, documents['pi.live'])).failure,
    subAgents: await listSubAgents(store, id),
  }
}

/** Sub-agents that an imported file listed keep their places, also once they have been imported themselves. */
export async function listSubAgents({ host, index }: ConversationStore, id: ConversationId) {
  const { file: parentFile, [IMPORTED_SUB_AGENTS]: imported = [] } = await host.metadata(id)
  // Setting a key that a Map already has keeps its position, so an imported child is updated in
  // place and others are appended.
  const listed = new Map<string, SubAgentSummary>(imported.map(child => [child.file, child]))
  for (const { id: childId, metadata } of index.childrenOf(id)) {
    const { file, name, task = '', providerId = '', modelId = '', thinkingLevel = 'off', deleted } = metadata
    // This also takes out what the import listed under the same file.
    if (deleted) listed.delete(file)
    else {
      const { status, result } = await currentActivity(host, childId)
      listed.set(file, { file, parentFile, name, task, status, result, providerId, modelId, thinkingLevel })
    }
  }
  return [...listed.values()]
}

/** The page of messages that ends before `end`. */
export function pageOf(all: AgentChatMessage[], end = all.length) {
  // If the page size were 50, 120 messages would give 70 to 119, with the id of message 70 as
  // cursor; `end` = 70 then gives 20 to 69. A null cursor means that nothing older is left.
  const start = Math.max(0, end - HISTORY_PAGE_SIZE)
  return { messages: all.slice(start, end), historyCursor: start ? all[start]!.id : null }
}
