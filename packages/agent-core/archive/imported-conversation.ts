/*
 * Turns a project file into the first entries and the metadata of a durable conversation. What the
 * model was told comes from a valid checkpoint, else from the agent session that the file names,
 * else from the chat messages themselves. The chat's own messages travel beside it in a separate
 * entry. How the last work ended is judged from the recorded activity or, without one, from the
 * last messages, and work that was left open is recorded as an error.
 */
import { stat } from 'node:fs/promises'
import type { Message } from '@earendil-works/pi-ai'
import type { EntryDraft } from '@earendil-works/pi-durable'
import { type AgentMetadata, IMPORTED_SUB_AGENTS, KEPT_TEXT_LENGTH } from '#agent-core/durable/documents'
import { isSpoken } from '#agent-core/durable/reading'
import { textOf } from '#agent-core/message-text'
import type { IndexEntry } from '#agent-core/scopes/conversation-index'
import { modelHistory } from '#agent-core/single-file/model-history'
import { isSafeAgentSessionFile } from '#agent-core/single-file/session-files'
import { listIn, type StoredConversation, storedView } from '#agent-core/single-file/stored-conversation'
import type { AgentChatMessage } from '#contracts/agent/chat-message'
import { NEW_CONVERSATION_NAME } from '#contracts/agent/conversation-ids'
import type { AgentStatus } from '#contracts/agent/conversation-view'
import { failure } from '#contracts/errors'
import { agentArchiveHash, checkpointMetadata, type NativeCheckpoint, validCheckpoint } from './checkpoint.ts'

/** What a durable conversation begins with, to go on where its project file ends. */
export async function importedConversation(
  file: string,
  stored: StoredConversation,
  parent: IndexEntry | undefined,
  sessionDirectory: string,
) {
  const checkpoint = validCheckpoint(stored)
  const { source, said } = checkpoint
    ? { source: 'archive', said: listIn(checkpoint.context).filter(isSpoken) }
    : await toldWithoutCheckpoint(stored, sessionDirectory)
  // Each told message becomes an entry for the model; the shown messages follow together in one
  // entry that has no model part, or in none when nothing is shown.
  const history = importedEntries(source, said, storedView(file, stored, false).messages)

  const kept = checkpointMetadata(checkpoint?.metadata)
  // A child without a checkpoint may still be described in its parent's list, found by its file.
  // When neither knows it, `endOf` judges by the messages.
  const activity =
    checkpoint?.activity ?? parent?.metadata[IMPORTED_SUB_AGENTS]?.find(child => child.file === file)
  // Later keys win, so the file's own fields replace those of the checkpoint. For `memoryEnabled`
  // the first boolean counts, in the order checkpoint, file, parent: unset, false, true gives
  // false.
  const metadata: Partial<AgentMetadata> = {
    ...kept,
    ...endOf(stored, said, activity),
    memoryEnabled: [kept, stored, parent?.metadata]
      .map(from => from?.memoryEnabled)
      .find(on => typeof on === 'boolean'),
    file,
    name: stored.name || NEW_CONVERSATION_NAME,
    parentId: parent?.id,
    parentFile: stored.parentFile || '',
    task: stored.task || '',
    providerId: stored.providerId || '',
    modelId: stored.modelId || '',
    thinkingLevel: stored.thinkingLevel || 'off',
    createdAt: stored.createdAt,
    // opening an old conversation doesn't move it in the list
    updatedAt: stored.updatedAt,
    agentSessionFile: stored.agentSessionFile,
    sourceSessionFile: stored.agentSessionFile,
    sourceUiHash: agentArchiveHash(stored.messages ?? []),
    [IMPORTED_SUB_AGENTS]: listIn(stored.subAgents),
  }
  return { history, metadata }
}

/** What a model has been told, and what the chat shows of it. */
export const importedEntries = (source: string, said: Message[], shown: AgentChatMessage[]): EntryDraft[] => [
  ...said.map(message => ({ kind: 'quorvex.import', data: { source }, model: [message] })),
  ...(shown.length ? [{ kind: 'quorvex.import-ui', data: { messages: shown as never } }] : []),
]

async function toldWithoutCheckpoint(stored: StoredConversation, sessionDirectory: string) {
  const { agentSessionFile: session } = stored
  // The path comes out of the project file, so it is checked before `stat` or the session manager
  // touches it.
  if (session && !(await isSafeAgentSessionFile(sessionDirectory, session))) throw failure('原会话路径无效')
  // Without a session, or with one of 0 bytes, the history is rebuilt from the file. A session
  // file that is gone makes `stat` reject, and the import fails with it.
  if (!session || !(await stat(session)).size) return { source: 'legacy', said: modelHistory(stored) }
  const { SessionManager, convertToLlm } = await import('@earendil-works/pi-coding-agent')
  const { messages } = SessionManager.open(session, sessionDirectory).buildSessionContext()
  return { source: 'session', said: convertToLlm(messages).filter(isSpoken) }
}

const STATUS_BY_STOP: Record<string, AgentStatus> = {
  aborted: 'cancelled',
  error: 'error',
  length: 'limited',
}

/** How its last work ended. Work that hadn't is never taken up again by itself. */
function endOf(stored: StoredConversation, said: Message[], activity?: NativeCheckpoint['activity']) {
  const last = said.at(-1)
  const reply = said.findLast(message => message.role === 'assistant')
  // Signs of work cut short: a tool result that nothing follows, a reply that ends in a tool call,
  // or a user's message at the end of the chat.
  const awaitsReply =
    last?.role === 'toolResult' ||
    (last?.role === 'assistant' && last.stopReason === 'toolUse') ||
    listIn(stored.messages).at(-1)?.role === 'user'
  // A known activity outranks those signs, but the running flag and pending inputs count either
  // way: 'completed' with one pending input is still unfinished.
  const unfinished =
    (activity ? ['running', 'queued', 'inputRequired'].includes(activity.status) : awaitsReply) ||
    stored.running === true ||
    listIn(stored.pendingInputs).length > 0
  // Without an activity, a last reply that stopped for 'length' gives 'limited'; another stop
  // reason outside the table, or no reply at all, gives 'completed'.
  const status = unfinished
    ? 'error'
    : (activity?.status ?? STATUS_BY_STOP[reply?.stopReason ?? ''] ?? 'completed')

  const told = stored.lastFailure?.message
  // The file's own failure text comes first, cut to 1000 characters. When none of the three
  // applies this is false, and no `importedFailure` is set.
  const message =
    (typeof told === 'string' && told.slice(0, 1000)) ||
    (unfinished && '历史任务尚未完成，原执行状态未恢复。已有内容已保留，请明确追加要求后继续。') ||
    (status === 'error' && '历史任务未完成，已有内容已保留，可以继续。')
  // A status other than these four is left out altogether. An empty recorded result gives way to
  // the text of the last reply.
  return {
    ...(['completed', 'limited', 'cancelled', 'error'].includes(status) && { status }),
    result: String(activity?.result || textOf(reply?.content)).slice(0, KEPT_TEXT_LENGTH),
    ...(message && { importedFailure: { taskId: 0, message } }),
  }
}
