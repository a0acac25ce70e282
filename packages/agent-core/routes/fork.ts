/*
 * Starts a new conversation from a point in an existing one, either because the user asked or to
 * keep a copy before an edit cuts it. A message id of the current timeline leads to a log entry,
 * and the fork shares the log up to there; other ids are looked up in what is shown, and the fork
 * is given a rebuilt history. All paths end in `forkAt`, which writes the metadata and any
 * corrective edits while the fork is set up, then settles the index so that the callers can find
 * its file.
 */
import type { ConversationId, EntryDraft, EntryId, EntryRecord, Tx } from '@earendil-works/pi-durable'
import { inheritedMetadata, plain } from '#agent-core/durable/documents'
import { beginMetadata } from '#agent-core/durable/durable-runtime'
import { background, newestEntryId, readEntries } from '#agent-core/durable/reading'
import type { IndexEntry } from '#agent-core/scopes/conversation-index'
import type { ScopeRuntime } from '#agent-core/scopes/scope-runtime'
import { conversationView } from '#agent-core/view/conversation-view'
import { hiddenEntries } from '#agent-core/view/history'
import { positiveId } from '#contracts/agent/conversation-ids'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { runWithLocale, translate } from '#runtime-core/translation'
import { hidingEntries, isNamed, lastReset, resettingEntries } from './edit-history.ts'

/** A new conversation that goes on from one message of another. Answers its file. */
export async function forkConversation(
  runtime: ScopeRuntime,
  { id, metadata }: IndexEntry,
  messageId: string,
) {
  const { host, index } = runtime
  if (metadata.parentId || metadata.parentFile) throw failure('请从主聊天创建分支')
  // An id such as `e:abc:42:0` in timeline `abc` leaves `42:0` once the prefix is gone: entry 42,
  // message 0 within it. Ids without this prefix go to `forkShown`.
  const timeline = `e:${metadata.timelineId}:`
  if (!messageId.startsWith(timeline)) return forkShown(runtime, id, messageId)
  const [, entryId, position] = /^(\d+):(\d+)$/.exec(messageId.slice(timeline.length)) ?? []
  if (!entryId) throw failure('消息编号无效')

  const wanted = positiveId(entryId)
  const source = await host.conversation(id)
  const entries = await readEntries(source)
  // Takes the first entry at or after the wanted id. If there is none, `at` is -1, `said` is
  // undefined and the request is refused below.
  const at = entries.findIndex(entry => entry.id >= wanted)
  const said = entries[at]?.model?.[Number(position)]
  // A reply that stopped to call tools is not whole: a fork there would begin with calls whose
  // results lie beyond it.
  const whole =
    said?.role === 'user' || (said?.role === 'assistant' && ['stop', 'length'].includes(said.stopReason))
  if (!whole) throw failure('请选择已提交的消息或完整回复')
  // Read afresh, since the conversation may have been renamed or deleted while its entries were
  // loaded.
  const current = await host.metadata(id)
  if (current.deleted) throw failure('对话已删除', 404)

  const edits = await laterEdits(runtime, id, entries, at, messageId)
  const fork = await forkAt(runtime, id, entries[at]!.id, { name: current.name, edits })
  const file = index.byId(fork)?.metadata.file
  // The fork exists by now and only its index entry was not found, so the message points to the
  // chat list instead of suggesting another try.
  if (!file) throw failure('分支已创建，请打开聊天记录', 409)
  return file
}

/** Imported messages have no entries of their own: the new conversation begins with what is shown. */
async function forkShown(runtime: ScopeRuntime, id: ConversationId, messageId: string) {
  const { host, index } = runtime
  const view = await conversationView(runtime, id, { paged: false })
  const shown = view.messages.findIndex(isNamed(messageId))
  if (shown < 0) throw failure('消息不属于这个聊天', 404)
  // The end is exclusive, hence the `+ 1`: a message shown at index 3 keeps messages 0 to 3.
  const edits = await resettingEntries(runtime, { ...view, messages: view.messages.slice(0, shown + 1) })
  // Forks at the newest entry, and the reset among the edits then puts the shown messages in place
  // of the shared history.
  const last = (await newestEntryId(host.harness, id)) as EntryId
  return index.byId(await forkAt(runtime, id, last, { name: view.name, edits }))!.metadata.file
}

/** Keeps a conversation as it is now, under another name: an edit is about to take much of it away. */
export async function keepCourse(runtime: ScopeRuntime, id: ConversationId) {
  const { name, locale, parentId } = await runtime.host.metadata(id)
  const last = await newestEntryId(runtime.host.harness, id)
  // Without an entry there is nothing to keep either.
  if (parentId || !last) return // a sub-agent's history belongs to its parent
  const kept = runWithLocale(locale, () => translate(msg`${name}（修改前）`))
  await forkAt(runtime, id, last as EntryId, { name: kept })
}

async function forkAt(
  { host, index }: ScopeRuntime,
  id: ConversationId,
  last: EntryId,
  { name, edits = [] }: { name: string; edits?: EntryDraft[] },
) {
  const inherited = inheritedMetadata(await host.metadata(id))
  async function init(tx: Tx, forkId: ConversationId) {
    // Metadata and edits go through the same transaction, so the fork does not appear with its
    // deleted messages back in place.
    await beginMetadata(tx, forkId, { ...inherited, name })
    for (const edit of edits) await tx.appendEntry(forkId, plain(edit))
  }
  const source = await host.conversation(id)
  const fork = await source.fork(last, { ownership: { kind: 'ownerless' }, init }, background)
  await index.settle()
  return fork.id
}

/** A fork shares the log only up to its message. What was deleted before that, but later, must not come back. */
async function laterEdits(
  runtime: ScopeRuntime,
  id: ConversationId,
  entries: EntryRecord[],
  at: number,
  messageId: string,
) {
  // A reset after the fork point is not part of the shared log. If the message is still shown, the
  // fork is rebuilt from what is shown up to it; otherwise the hidden entries below decide.
  if (lastReset(entries) > at) {
    const view = await conversationView(runtime, id, { paged: false })
    const shown = view.messages.findIndex(({ entryId }) => entryId === messageId)
    if (shown >= 0) return resettingEntries(runtime, { ...view, messages: view.messages.slice(0, shown + 1) })
  }
  // Only entries before the fork point matter. Forking at entry 42, when later edits hid 10 and
  // 50, hides 10 again; 50 is not in the fork at all.
  const hidden = [...hiddenEntries(entries.slice(at + 1))].filter(entryId => entryId < entries[at]!.id)
  return hidden.length ? hidingEntries(entries.slice(0, at + 1), hidden) : undefined
}
