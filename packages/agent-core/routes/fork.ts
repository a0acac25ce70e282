import type { ConversationId, EntryRecord, Tx } from '@earendil-works/pi-durable'
import { inheritedMetadata, plain } from '#agent-core/durable/documents'
import { beginMetadata } from '#agent-core/durable/durable-runtime'
import { background, readEntries } from '#agent-core/durable/reading'
import type { IndexEntry } from '#agent-core/scopes/conversation-index'
import type { ScopeRuntime } from '#agent-core/scopes/scope-runtime'
import { conversationView } from '#agent-core/view/conversation-view'
import { hiddenEntries } from '#agent-core/view/history'
import { positiveId } from '#contracts/agent/conversation-ids'
import { failure } from '#contracts/errors'
import { hidingEntry, lastReset, resettingEntry } from './edit-history.ts'

/** A new conversation that goes on from one message of another. Answers its file. */
export async function forkConversation(
  runtime: ScopeRuntime,
  { id, metadata }: IndexEntry,
  messageId: string,
) {
  const { host, index } = runtime
  if (metadata.parentId || metadata.parentFile) throw failure('请从主聊天创建分支')
  const timeline = `e:${metadata.timelineId}:`
  if (!messageId.startsWith(timeline)) throw failure('消息不属于这个聊天', 404)
  const [, entryId, position] = /^(\d+):(\d+)$/.exec(messageId.slice(timeline.length)) ?? []
  if (!entryId) throw failure('消息编号无效')

  const wanted = positiveId(entryId)
  const source = await host.conversation(id)
  const entries = await readEntries(source)
  const at = entries.findIndex(entry => entry.id >= wanted)
  const said = entries[at]?.model?.[Number(position)]
  const whole =
    said?.role === 'user' || (said?.role === 'assistant' && ['stop', 'length'].includes(said.stopReason))
  if (!whole) throw failure('请选择已提交的消息或完整回复')
  const current = await host.metadata(id)
  if (current.deleted) throw failure('对话已删除', 404)

  const edit = await laterEdits(runtime, id, entries, at, messageId)
  async function init(tx: Tx, forkId: ConversationId) {
    await beginMetadata(tx, forkId, { ...inheritedMetadata(current), name: current.name })
    if (edit) await tx.appendEntry(forkId, plain(edit))
  }
  const fork = await source.fork(entries[at]!.id, { ownership: { kind: 'ownerless' }, init }, background)
  await index.settle()
  const file = index.byId(fork.id)?.metadata.file
  if (!file) throw failure('分支已创建，请打开聊天记录', 409)
  return file
}

/** A fork shares the log only up to its message. What was deleted before that, but later, must not come back. */
async function laterEdits(
  runtime: ScopeRuntime,
  id: ConversationId,
  entries: EntryRecord[],
  at: number,
  messageId: string,
) {
  if (lastReset(entries) > at) {
    const view = await conversationView(runtime, id, { paged: false })
    const shown = view.messages.findIndex(({ entryId }) => entryId === messageId)
    if (shown >= 0) return resettingEntry(view, view.messages.slice(0, shown + 1))
  }
  const hidden = [...hiddenEntries(entries.slice(at + 1))].filter(entryId => entryId < entries[at]!.id)
  return hidden.length ? hidingEntry(entries.slice(0, at + 1), hidden) : undefined
}
