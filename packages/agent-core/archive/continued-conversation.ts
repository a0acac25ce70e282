import { IMPORTED_SUB_AGENTS } from '#agent-core/durable/documents'
import { isSpoken, newestTask, readEntries } from '#agent-core/durable/reading'
import type { IndexEntry } from '#agent-core/scopes/conversation-index'
import type { ScopeRuntime } from '#agent-core/scopes/scope-runtime'
import { listIn, storedView } from '#agent-core/single-file/stored-conversation'
import { conversationView } from '#agent-core/view/conversation-view'
import type { AgentChatMessage } from '#contracts/agent/chat-message'
import { parseEntryMessageId } from '#contracts/agent/conversation-ids'
import { statusOf } from '#contracts/errors'
import { continues } from './archive-conversation.ts'
import { validCheckpoint } from './checkpoint.ts'

/**
 * Accounts share a project's files, but each has a store of its own: who opens a conversation with which another account
 * has gone on finds all of it, and goes on from there.
 */
export async function takeUpContinuation(runtime: ScopeRuntime, { id, metadata }: IndexEntry) {
  const { host, options } = runtime
  const { file, timelineId, parentId } = metadata
  if (parentId || !(await host.rests(id))) return
  const stored = await options.conversationFiles.read(file).catch(() => undefined) // it may not be written yet
  const checkpoint = stored && validCheckpoint(stored)
  if (!checkpoint || checkpoint.timelineId === timelineId) return

  const entries = await readEntries(await host.conversation(id))
  const { messages: ours } = await conversationView(runtime, id, { paged: false })
  const { messages, subAgents } = storedView(file, stored, false)
  const added = messages.slice(ours.length)
  if (!added.length || !continues(stored, ours)) return
  // what was deleted here stays away, though others still have it
  const taken = new Set(entries.flatMap(({ data }) => shownIn(data).map(message => message.id)))
  const wasHere = ({ id: messageId, entryId = messageId }: AgentChatMessage) =>
    taken.has(messageId) || parseEntryMessageId(entryId)?.timelineId === timelineId
  if (added.some(wasHere)) return

  const entry = {
    kind: 'quorvex.history-reset',
    head: 'self',
    data: { messages: messages as never },
    model: listIn(checkpoint.context).filter(isSpoken),
  } as const
  const requestId = `continue:${checkpoint.timelineId}:${checkpoint.uiHash}`
  try {
    await host.write(id, { requestId, entry, expectedTail: entries.at(-1)?.id ?? 0 })
  } catch (error) {
    if (statusOf(error) === 409) return // a message was faster
    throw error
  }
  // only now: it says that the file holds nothing more than ours
  await host.configure(id, {
    sourceUiHash: checkpoint.uiHash,
    updatedAt: stored.updatedAt,
    [IMPORTED_SUB_AGENTS]: subAgents,
    historyTaskId: (await newestTask(host.harness, id))?.id ?? 0,
    importedFailure: null,
  })
}

const shownIn = (data: unknown) => listIn((data as { messages?: AgentChatMessage[] } | null)?.messages)
