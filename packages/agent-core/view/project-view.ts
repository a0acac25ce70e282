/*
 * Builds the view of one conversation from its metadata, its log entries and its live documents.
 * Finished messages come from the entries through a cache; the reply still being written and the
 * progress of its tool calls are laid over them from the live state on every call. Waiting inputs
 * are split into those still pending and those already served as answers. Messages are copied
 * where they change, because the cached history is handed out again on later calls.
 */
import type { AssistantMessage } from '@earendil-works/pi-ai'
import type { EntryRecord, InboxState, LiveState, ToolSlot, UsageState } from '@earendil-works/pi-durable'
import type { AgentMetadata } from '#agent-core/durable/documents'
import { servedAsAnswer } from '#agent-core/durable/questions'
import { type InboxInput, inputData, inputsIn, inputText } from '#agent-core/durable/reading'
import { addTokens, NO_TOKENS } from '#agent-core/token-counts'
import type { AgentChatMessage, AgentToolCall } from '#contracts/agent/chat-message'
import { questionCallId } from '#contracts/agent/conversation-ids'
import type { AgentConversationView, QueuedInput } from '#contracts/agent/conversation-view'
import type { QuestionContent } from '#contracts/agent/question'
import { DEFAULT_CONTEXT_WINDOW } from '#contracts/models/text-model-registry'
import {
  assistantMessage,
  type History,
  type HistoryState,
  projectHistory,
  SHOWN_RESULT_LENGTH,
} from './history.ts'

export const ENGINE = 'quorvex-durable'

/**
 * Each document may be absent; without a live state the conversation counts as not running.
 */
export type LiveDocuments = { 'pi.live'?: LiveState; 'pi.inbox'?: InboxState; 'pi.usage'?: UsageState }

export type ViewOptions = {
  /** Only the last page, of so many messages. */
  limit?: number
  /** Keeps the history from one call to the next, for a log that only grows. */
  cache?: { key?: string; history?: History }
}

/** A conversation as the chat shows it, but for what its activity and its children add. */
export function projectAgentView(
  metadata: AgentMetadata & { nativeId: number },
  entries: readonly EntryRecord[],
  { 'pi.live': live = {}, 'pi.inbox': inbox, 'pi.usage': usage }: LiveDocuments,
  { limit, cache = {} }: ViewOptions = {},
): Omit<AgentConversationView, 'lastFailure' | 'subAgents'> {
  const {
    nativeId,
    file,
    name,
    parentFile,
    timelineId,
    providerId,
    contextWindow = DEFAULT_CONTEXT_WINDOW,
  } = metadata
  const { run, generation, compactionFailure } = live
  const running = Boolean(run)
  // An attempt above 1 counts as a retry only during a run; a scheduled retry counts with or
  // without one.
  const retrying = Boolean(generation?.retry) || (running && (generation?.attempt ?? 1) > 1)
  const history = cachedHistory(entries, { timelineId, providerId, running, retrying }, cache)

  const growing = growingReply(live)
  // The page is cut twice: the history first, then again once the growing reply is added. With 50
  // finished messages, one growing and a limit of 20, the 21 left after the first cut become 20. A
  // limit of 0 means no limit.
  const recent = [...(limit ? history.messages.slice(-limit) : history.messages), ...growing]
  const messages = withToolProgress(limit ? recent.slice(-limit) : recent, live.tools ?? [], nativeId)
  const messageCount = history.messages.length + growing.length

  const waiting = inputsIn(inbox).map(queuedInput)
  const answered = ({ submissionId, id }: QueuedInput) => servedAsAnswer(metadata, submissionId, id)
  const { contextTokens: tokens, compaction } = history
  // A failure in the live state takes precedence over the last compaction that the history knows
  // of.
  const lastCompaction = compactionFailure
    ? { status: 'failed' as const, reason: compactionFailure.trigger }
    : compaction && { status: 'completed' as const, ...compaction }

  // The cursor is the id of the oldest message on the page, and null once nothing older is left:
  // 51 messages with a limit of 20 give an id, 20 messages give null.
  return {
    engine: ENGINE,
    historyRevision: history.editedAt ?? metadata.presentationRevision ?? 0,
    nativeId,
    file,
    name,
    ...(parentFile && { parentFile }),
    providerId: providerId ?? '',
    modelId: metadata.modelId ?? '',
    thinkingLevel: metadata.thinkingLevel || 'off',
    canvasId: metadata.canvasId ?? '',
    messages,
    ...(limit && { messageCount, historyCursor: messageCount > limit ? messages[0]!.id : null }),
    pendingInputs: waiting.filter(input => !answered(input)),
    pausedInputs: metadata.pausedInputs ?? [],
    answeredInputIds: waiting.filter(answered).map(({ id }) => id),
    running,
    compacting: Boolean(live.compactions?.length),
    retrying: generation?.retry ? { source: 'model', attempt: generation.attempt } : null,
    stats: {
      tokens: Object.values(usage ?? {})
        .flatMap(spent => Object.values(spent))
        .reduce(addTokens, NO_TOKENS),
    },
    contextUsage: { tokens, contextWindow, percent: tokens === null ? null : (tokens / contextWindow) * 100 },
    ...(lastCompaction && { lastCompaction }),
  }
}

function cachedHistory(
  entries: readonly EntryRecord[],
  state: HistoryState,
  cache: NonNullable<ViewOptions['cache']>,
) {
  // The number of entries stands for the whole log, so an entry rewritten in place would go
  // unnoticed. The growing reply is not part of the key, so new text in it does not project the
  // history again.
  const key = JSON.stringify([entries.length, state])
  // The caller's own object is filled, which is how the history lasts between calls. If the
  // projection throws, the old key and history stay together.
  if (cache.key !== key) Object.assign(cache, { key, history: projectHistory(entries, state) })
  return cache.history!
}

function growingReply({ run, generation }: LiveState) {
  const partial = generation?.message as AssistantMessage | undefined
  if (!partial) return []
  // The attempt is part of the id, so a second try does not pass for the message of the first.
  const id = `live:${run?.taskId}:${generation!.attempt}:${partial.timestamp}`
  // An error is kept quiet only while there is still a run; without one it shows.
  const quiet = Boolean(run) && partial.stopReason === 'error'
  const message = assistantMessage(partial, id, { streaming: true, toolsRunning: true, quiet })
  return message ? [message] : []
}

/** The calls that run belong to one reply. All other messages stay the objects they were, which the differ skips. */
function withToolProgress(messages: AgentChatMessage[], slots: readonly ToolSlot[], nativeId: number) {
  const slotOf = (call: AgentToolCall) => slots.find(({ callId }) => callId === call.id)
  // Searches from the end, so that only the latest message with a matching call is touched.
  // Without slots there is nothing to look for.
  const index = slots.length
    ? messages.findLastIndex(({ parts }) => parts?.some(part => part.type === 'tool' && slotOf(part.tool)))
    : -1
  if (index < 0) return messages
  // Part and call are both copied: writing into them would leave this moment's progress in the
  // cached history.
  const parts = messages[index]!.parts!.map(part => {
    const slot = part.type === 'tool' && slotOf(part.tool)
    return slot ? { ...part, tool: { ...part.tool, ...progressOf(slot, nativeId) } } : part
  })
  return messages.with(index, { ...messages[index]!, parts })
}

type ToolDetails = QuestionContent & { kind?: string; tasks?: unknown; publicSummary?: string }

/**
 * Gives only the fields that the slot has something to say about, since they are spread over the
 * call. A slot that is done sets no status, so the call keeps its own.
 */
function progressOf(
  { status, output, details = {}, taskId }: ToolSlot,
  nativeId: number,
): Partial<AgentToolCall> {
  const { kind, tasks, publicSummary, title, question, options, fields } = details as ToolDetails
  const open = status !== 'done'
  // A public summary goes before everything else and is cut at its end. Plain output keeps its
  // last characters instead, where the newest text is.
  const result =
    publicSummary?.slice(0, SHOWN_RESULT_LENGTH) ||
    (kind === 'subAgents' ? JSON.stringify({ tasks }) : output?.slice(-SHOWN_RESULT_LENGTH))
  return {
    ...(open && { status: 'running' }),
    ...(result && { result }),
    ...(open &&
      kind === 'question' && {
        question: { title, question, options, fields, callId: questionCallId(nativeId, taskId!) },
      }),
  }
}

function queuedInput(item: InboxInput): QueuedInput {
  // An input without an id of its own gets one from its submission, so submission 7 becomes
  // "submission:7". The defaults also hold when there is no data at all.
  const { id = `submission:${item.id}`, mentions = [], attachments = [] } = inputData(item) ?? {}
  const { id: submissionId, mode } = item
  return {
    id,
    entryId: id,
    submissionId,
    mode,
    role: 'user',
    content: inputText(item),
    mentions,
    attachments,
  }
}
