/*
 * Turns the log of a conversation into the messages a reader sees, with the newest edit, the
 * compaction since then and the size of the context. `projectHistory` drops hidden and internal
 * entries, then `messagesOf` walks the rest in log order. A tool call becomes a part of the reply
 * that made it, and its result is later written into that same object, so a result must come after
 * its call.
 */
import type { AssistantMessage, ToolResultMessage } from '@earendil-works/pi-ai'
import type { EntryRecord, ToolDiagnostic } from '@earendil-works/pi-durable'
import { modelFailureText } from '#agent-core/durable/activity'
import { textOf } from '#agent-core/message-text'
import type {
  AgentChatMessage,
  AgentInputData,
  AgentMessagePart,
  AgentToolCall,
} from '#contracts/agent/chat-message'
import { entryId, entryMessageId } from '#contracts/agent/conversation-ids'
import type { CompactionRecord } from '#contracts/agent/conversation-view'
import { TEXT_MODEL_FAILURES } from '#contracts/models/text-model-errors'
import { hasLastingEffect } from './lasting-effect.ts'

export const SHOWN_RESULT_LENGTH = 8000

/** What a conversation's log shows. */
export type History = {
  messages: AgentChatMessage[]
  /** The newest edit of the history. */
  editedAt?: number
  /** The newest one since then, with what replies had to read before and after it. */
  compaction?: Pick<CompactionRecord, 'reason' | 'tokensBefore' | 'tokensAfter'>
  /** What the newest reply had to read, while that is still what the next one will. */
  contextTokens: number | null
}

export type HistoryState = { timelineId?: string; providerId?: string; running: boolean; retrying: boolean }

/**
 * These make no messages, but are still read from the full `entries`: edits for the hidden ids,
 * compactions for their token counts.
 */
const UNSHOWN = [
  'quorvex.edit',
  'quorvex.child-context',
  'quorvex.import',
  'pi.compaction',
  'pi.reset',
  'pi.system',
]

const EARLY_ENDS: Partial<Record<AssistantMessage['stopReason'], string>> = {
  aborted: '本轮已停止，已完成的内容保留。',
  length: '回复达到模型单次输出上限，已完成的内容保留，可以继续。',
  error: '模型连接中断，已收到的内容保留，可以继续。',
}

export function projectHistory(entries: readonly EntryRecord[], state: HistoryState): History {
  const hidden = hiddenEntries(entries)
  const shown = entries.filter(({ id, kind }) => !hidden.has(id) && !UNSHOWN.includes(kind))
  // An entry id, not a clock time. Ids are compared by size here and in `compactionSince`, which
  // relies on their growing along the log.
  const editedAt = entries.findLast(
    ({ kind }) => kind === 'quorvex.edit' || kind === 'quorvex.history-reset',
  )?.id
  const measured = shown.findLast(tokensOf)
  // A newer entry with a `head` makes the count stale: with reply 12 measured, a `head` on entry
  // 15 gives null, while one on entry 9 changes nothing. All entries are searched, also those not
  // shown.
  const outdated = !measured || entries.some(({ id, head }) => head !== undefined && id > measured.id)
  return {
    messages: messagesOf(shown, state),
    editedAt,
    compaction: compactionSince(entries, editedAt),
    contextTokens: outdated ? null : tokensOf(measured),
  }
}

function compactionSince(entries: readonly EntryRecord[], editedAt = 0) {
  const at = entries.findLastIndex(({ kind, id }) => kind === 'pi.compaction' && id > editedAt)
  if (at < 0) return
  const { reason } = entries[at]!.data as { reason: string }
  // The nearest counted replies on both sides: with replies at 4 and 9 and the compaction at 7,
  // before comes from 4 and after from 9. Where none is found, the field is left out.
  const before = entries.slice(0, at).findLast(tokensOf)
  const after = entries.slice(at).find(tokensOf)
  return {
    reason,
    ...(before && { tokensBefore: tokensOf(before) }),
    ...(after && { tokensAfter: tokensOf(after) }),
  }
}

/** What a reply had to read, and itself; 0 where nobody has counted. */
function tokensOf(entry: EntryRecord) {
  const { input = 0, output = 0, cacheRead = 0, cacheWrite = 0 } = replyIn(entry)?.usage ?? {}
  return input + output + cacheRead + cacheWrite
}

/** The entries that edits have taken out. */
export function hiddenEntries(entries: readonly EntryRecord[]) {
  const edits = entries.filter(({ kind }) => kind === 'quorvex.edit')
  // Edits add up: what one has hidden, a later one doesn't bring back.
  return new Set(edits.flatMap(({ data }) => (data as { hidden: number[] }).hidden))
}

const replyIn = ({ model }: EntryRecord) => model?.find(message => message.role === 'assistant')

/** The reason where there is one to tell: "you can go on" helps nobody whose credits have run out. */
function earlyEnd(
  { stopReason, errorMessage, content }: AssistantMessage,
  { providerId, isFirst }: ReplyState,
) {
  // Thinking alone counts as silence, and so does text of nothing but whitespace.
  const isSilent = !content.some(
    part => part.type === 'toolCall' || (part.type === 'text' && part.text.trim()),
  )
  // after its tools have done what was asked, a model may have nothing to say
  if (stopReason === 'stop' && isSilent && isFirst) return '模型没有返回内容，请重试或更换模型。'
  const reason = stopReason === 'error' && modelFailureText(providerId, errorMessage)
  if (reason && reason !== TEXT_MODEL_FAILURES.other) return reason
  // Here `reason` is either the general failure or false. A failure without any content is called
  // silent; otherwise the table decides, which says nothing for `stop`.
  return reason && !content.length ? TEXT_MODEL_FAILURES.silent : EARLY_ENDS[stopReason]
}

function messagesOf(shown: EntryRecord[], { timelineId, providerId, running, retrying }: HistoryState) {
  // Only the newest reply of a running conversation can have tools at work. Unanswered calls in
  // older ones show as interrupted.
  const liveEntry = running ? shown.findLast(replyIn) : undefined
  const repeated = repeatedAttempts(shown, retrying)
  // Holds the very objects that sit in the message parts, so settling a call updates a message
  // already in the list.
  const calls = new Map<string, AgentToolCall>()
  let messages: AgentChatMessage[] = []

  for (const entry of shown) {
    if (entry.kind === 'quorvex.history-reset') {
      // The entry carries the messages that replace all earlier ones. The calls go too, so that
      // later results don't settle dropped ones.
      messages = []
      calls.clear()
    }
    if (entry.kind === 'quorvex.history-reset' || entry.kind === 'quorvex.import-ui')
      messages = messages.concat((entry.data as { messages: AgentChatMessage[] }).messages)
    else if (entry.kind === 'quorvex.report')
      messages.push(reportMessage(entry, entryId(timelineId, entry.id)))
    else
      for (const [index, said] of entry.model?.entries() ?? []) {
        // One entry can hold several messages, so the index is needed to tell their ids apart.
        const id = entryMessageId(timelineId, entry.id, index)
        if (said.role === 'user') messages.push(userMessage(entry, id, textOf(said.content)))
        if (said.role === 'toolResult') settleCall(calls.get(said.toolCallId), said, entry)
        if (said.role !== 'assistant') continue
        const message = assistantMessage(said, id, {
          toolsRunning: entry === liveEntry,
          quiet: repeated.has(said),
          providerId,
          isFirst: messages.at(-1)?.role === 'user',
        })
        for (const part of message?.parts ?? []) if (part.type === 'tool') calls.set(part.tool.id, part.tool)
        if (message) messages.push(message)
      }
  }
  return messages
}

/** Replies that failed and were tried again. */
function repeatedAttempts(shown: EntryRecord[], retrying: boolean) {
  // Tool results are left out, so that a reply's neighbour is the next thing said by user or
  // model.
  const said = shown.flatMap(({ model = [] }) =>
    model.filter(({ role }) => role === 'user' || role === 'assistant'),
  )
  // In user, failed reply, reply, the failed one has a reply after it and counts as repeated; with
  // a user message after it, it doesn't. The last one has no neighbour, so `retrying` decides.
  const followedByReply = (index: number) =>
    index === said.length - 1 ? retrying : said[index + 1]!.role === 'assistant'
  return new Set(
    said.filter(
      (message, index) =>
        message.role === 'assistant' && message.stopReason === 'error' && followedByReply(index),
    ),
  )
}

function userMessage({ kind, data }: EntryRecord, id: string, text: string): AgentChatMessage {
  const input = (kind === 'quorvex.user' ? data : {}) as Partial<AgentInputData>
  // What the user entered is shown where it was recorded; the text that the model got is only the
  // fallback.
  const { content = text, mentions = [], attachments = [] } = input
  return { id: input.id ?? id, entryId: id, role: 'user', content, mentions, attachments }
}

function reportMessage({ data }: EntryRecord, id: string): AgentChatMessage {
  const { file, name, content } = data as { file: string; name: string; content: string }
  return { id, role: 'assistant', content, parts: [{ id, type: 'text', content }], report: { file, name } }
}

type ReplyState = {
  toolsRunning: boolean
  quiet: boolean
  streaming?: boolean
  providerId?: string
  /** It answers the user, not its tools. */
  isFirst?: boolean
}

/** A `quiet` one failed and is tried again: of its half of an answer nothing stays but the calls, if any. */
export function assistantMessage(
  said: AssistantMessage,
  id: string,
  state: ReplyState,
): AgentChatMessage | undefined {
  const { toolsRunning, quiet, streaming = false } = state
  const parts = said.content.flatMap((block, index): AgentMessagePart | [] => {
    // The index counts all blocks, also those dropped below, so a part's id tells its place in the
    // reply.
    const partId = `${id}:${index}`
    if (block.type === 'text') return { id: partId, type: 'text', content: block.text ?? '' }
    if (block.type === 'thinking')
      return { id: partId, type: 'thinking', content: block.thinking ?? '', collapsed: true }
    if (block.type !== 'toolCall') return []
    // A call starts out unsettled; `settleCall` replaces this once a result turns up.
    const status = toolsRunning ? 'running' : 'interrupted'
    return {
      id: partId,
      type: 'tool',
      tool: { id: block.id, name: block.name, args: block.arguments ?? {}, status },
    }
  })
  const content = parts.flatMap(part => (part.type === 'text' ? part.content : [])).join('\n\n')
  if (quiet && !parts.some(({ type }) => type === 'tool')) return
  // A quiet reply kept for its calls shows no error, since another attempt follows or is under
  // way.
  const error = !quiet && earlyEnd(said, state)
  return { id, entryId: id, role: 'assistant', content, parts, streaming, ...(error && { error }) }
}

function settleCall(call: AgentToolCall | undefined, result: ToolResultMessage, { kind, data }: EntryRecord) {
  // The reply with the call may be gone, for instance hidden by an edit; its result then has no
  // place.
  if (!call) return
  const { publicSummary } = (result.details ?? {}) as { publicSummary?: unknown }
  const { diagnostics = [] } = (kind === 'pi.tool-result' ? data : {}) as { diagnostics?: ToolDiagnostic[] }
  const cutOff = diagnostics.some(
    ({ severity, code }) => severity === 'error' && (code === 'interrupted' || code === 'aborted'),
  )
  // A `publicSummary` wins even when empty, as only its type is tested.
  call.result = (typeof publicSummary === 'string' ? publicSummary : resultText(result, diagnostics)).slice(
    0,
    SHOWN_RESULT_LENGTH,
  )
  call.status = result.isError ? 'error' : 'success'
  // A cut-off call that may have changed something is not simply failed: `editStage` becomes
  // interrupted with an unknown outcome, while `readDocument` stays an error.
  if (result.isError && cutOff && hasLastingEffect(call))
    Object.assign(call, { status: 'interrupted', outcomeUnknown: true })
}

/** Why the library refused or broke off a call stands in the result too, but wrapped in marks for the model. */
function resultText({ content, isError }: ToolResultMessage, diagnostics: ToolDiagnostic[]) {
  // Without diagnostics the joined text is empty and falls through to the content.
  return (isError && diagnostics.map(({ message }) => message).join('\n')) || textOf(content)
}
