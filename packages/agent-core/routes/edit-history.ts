import type { Message } from '@earendil-works/pi-ai'
import type { ConversationId, EntryDraft, EntryId, EntryRecord } from '@earendil-works/pi-durable'
import { importedEntries } from '#agent-core/archive/imported-conversation'
import { newestTask, readEntries } from '#agent-core/durable/reading'
import { stopConversation } from '#agent-core/durable/stopping'
import type { ScopeRuntime } from '#agent-core/scopes/scope-runtime'
import { modelHistory } from '#agent-core/single-file/model-history'
import { conversationView } from '#agent-core/view/conversation-view'
import { hiddenEntries } from '#agent-core/view/history'
import type { AgentChatMessage } from '#contracts/agent/chat-message'
import { parseEntryMessageId } from '#contracts/agent/conversation-ids'
import type { AgentConversationView } from '#contracts/agent/conversation-view'
import { failure } from '#contracts/errors'
import { flatMapAsync } from '#contracts/sequential'

/** Takes out messages, each with its replies, or with `cut` also all that came after. Once for each `requestId`. */
export type HistoryEdit = {
  messageIds: string[]
  cut: boolean
  requestId: string
  /** Runs before the first change, where further messages of the user go with the one that is named. */
  beforeLoss?: () => Promise<unknown>
}

/** A log only grows: an edit adds entries that say what is shown and what the model reads from now on. */
export async function editHistory(
  runtime: ScopeRuntime,
  id: ConversationId,
  { messageIds, cut, beforeLoss, ...edit }: HistoryEdit,
) {
  const { host } = runtime
  const requestId = `edit:${edit.requestId}`
  if ((await host.commit(tx => tx.submissionByRequest(id, requestId)))?.status === 'done') return
  if (!(await host.rests(id))) throw failure('当前任务仍在执行，请先停止再编辑历史', 409)

  const entries = await readEntries(await host.conversation(id))
  const historyTaskId = (await newestTask(host.harness, id))?.id ?? 0
  const { timelineId = '' } = await host.metadata(id)
  const targets = messageIds.map(messageId => {
    const place = parseEntryMessageId(messageId)
    return place?.timelineId === timelineId ? entries.findIndex(entry => entry.id === place.entryId) : -1
  })

  const { messages, ...view } = await conversationView(runtime, id, { paged: false })
  let edits
  let isLeft: (entryId: number) => boolean
  if (targets.every(target => target > lastReset(entries))) {
    const hidden = [...new Set(targets.flatMap(target => entriesToHide(entries, target, cut)))]
    edits = hidingEntries(entries, hidden)
    isLeft = entryId => !hidden.some(each => each === entryId)
  } else {
    const kept = messageIds.reduce((left, messageId) => messagesToKeep(left, messageId, cut), messages)
    edits = await resettingEntries(runtime, { ...view, messages: kept })
    isLeft = entryId => kept.some(message => parseEntryMessageId(message.entryId ?? '')?.entryId === entryId)
  }
  const at = messages.findIndex(isNamed(messageIds[0]!))
  if (cut && messages.slice(at + 1).some(({ role }) => role === 'user')) await beforeLoss?.()
  await host.write(id, { requestId, entries: edits, expectedTail: entries.at(-1)?.id ?? 0 })
  await host.configure(id, ({ presentationRevision = 0 }) => ({
    presentationRevision: presentationRevision + 1,
    historyTaskId,
    importedFailure: null,
  }))
  await stopOrphans(runtime, id, isLeft)
}

/** Sub-agents whose order is gone: nobody could see or stop them, and they would report into a history without them. */
async function stopOrphans(
  { host, index }: ScopeRuntime,
  id: ConversationId,
  isLeft: (entryId: number) => boolean,
) {
  for (const child of index.childrenOf(id)) {
    const { orderedIn, deleted } = child.metadata
    if (orderedIn && !deleted && !isLeft(orderedIn)) await stopConversation(host, child.id)
  }
}

export const isNamed =
  (messageId: string) =>
  ({ id, entryId }: AgentChatMessage) =>
    id === messageId || entryId === messageId

const missing = () => failure('消息不存在', 404)

const BOOKKEEPING = ['quorvex.edit', 'pi.compaction', 'pi.system']

export const lastReset = (entries: readonly EntryRecord[]) =>
  entries.findLastIndex(({ kind }) => kind === 'quorvex.history-reset' || kind === 'pi.reset')

/** A question goes with all its replies, a reply with its tools' results. */
function entriesToHide(entries: EntryRecord[], target: number, cut: boolean) {
  const hidden = hiddenEntries(entries)
  if (hidden.has(entries[target]!.id)) throw missing()
  const enders = entries[target]!.model?.[0]?.role === 'user' ? ['user'] : ['user', 'assistant']
  const next = entries.findIndex(
    ({ id, kind, model }, index) =>
      index > target &&
      !hidden.has(id) &&
      ![...BOOKKEEPING, 'quorvex.child-context'].includes(kind) &&
      model?.some(({ role }) => enders.includes(role)),
  )
  const going = entries.slice(target, cut || next < 0 ? undefined : next)
  return going.filter(({ kind }) => kind !== 'quorvex.edit').map(({ id }) => id)
}

/**
 * The model's context is built again from the entries that are left, as they were: each stays an entry of its own, since
 * a compaction never summarizes a part of one.
 */
export function hidingEntries(entries: readonly EntryRecord[], ids: number[]): EntryDraft[] {
  const hidden = hiddenEntries(entries).union(new Set(ids)) as Set<EntryId>
  const start = lastSummary(entries, ids) ?? entries[lastReset(entries)]
  return [
    { kind: 'quorvex.edit', data: { hidden: ids }, edits: [...hidden].map(omit) },
    {
      kind: 'quorvex.edit',
      data: { hidden: [] },
      head: start?.head ?? entries[0]!.id,
      model: start?.model ?? [],
    },
  ]
}

/** The newest compaction that tells nothing of what is hidden: all that was ever said may be more than a model can read. */
function lastSummary(entries: readonly EntryRecord[], ids: number[]) {
  const reset = lastReset(entries)
  return entries.findLast(
    ({ kind, head }, at) =>
      kind === 'pi.compaction' &&
      at > reset &&
      [...hiddenEntries(entries.slice(at)), ...ids].every(id => id >= head!),
  )
}

const omit = (target: EntryId) => ({ target, action: 'omit' as const })

function messagesToKeep(messages: AgentChatMessage[], messageId: string, cut: boolean) {
  const at = messages.findIndex(isNamed(messageId))
  if (at < 0) throw missing()
  const later = cut ? [] : messages.slice(at + 1)
  const next = messages[at]!.role === 'user' ? later.findIndex(({ role }) => role === 'user') : 0
  return [...messages.slice(0, at), ...(next < 0 ? [] : later.slice(next))]
}

/** For messages that have no entry of their own, such as imported ones: the context is made from what is shown. */
export async function resettingEntries(
  { host, options }: ScopeRuntime,
  view: AgentConversationView,
): Promise<EntryDraft[]> {
  const told = await flatMapAsync(view.messages, async message => {
    const said = modelHistory({ ...view, messages: [message] })
    if (message.role !== 'user' || !said.length) return said
    const content = await host.scope(() => options.contextualInput(message)) // with its pictures
    return { ...said[0], content } as Message
  })
  return [
    { kind: 'quorvex.history-reset', head: 'self', data: { messages: view.messages as never }, model: [] },
    ...importedEntries('edit', told, []),
  ]
}
