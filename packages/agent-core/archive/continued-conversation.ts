/*
 * Appends to a stored conversation what another account has added to the shared project file. The
 * file's messages are compared with the chat as shown here, and its checkpoint's context with what
 * the model here has read; from both come the new entries. All of this is read before
 * `host.admit`, so the conversation is checked again inside it, and entries and metadata go into
 * one commit.
 */
import type { EntryDraft } from '@earendil-works/pi-durable'
import { withBrokenReplies } from '#agent-core/durable/broken-replies'
import { IMPORTED_SUB_AGENTS, plain } from '#agent-core/durable/documents'
import { livingMetadata } from '#agent-core/durable/durable-runtime'
import { background, isSpoken, newestEntryId, newestTask, readEntries } from '#agent-core/durable/reading'
import type { IndexEntry } from '#agent-core/scopes/conversation-index'
import type { ScopeRuntime } from '#agent-core/scopes/scope-runtime'
import { listIn, storedView } from '#agent-core/single-file/stored-conversation'
import { conversationView } from '#agent-core/view/conversation-view'
import { continues, deletedHere } from './archive-conversation.ts'
import { agentArchiveHash, type NativeCheckpoint, validCheckpoint } from './checkpoint.ts'
import { importedEntries } from './imported-conversation.ts'

/**
 * Accounts share a project's files, but each has a store of its own: who opens a conversation with which another account
 * has gone on finds all of it, and goes on from there.
 */
export async function takeUpContinuation(runtime: ScopeRuntime, { id, metadata }: IndexEntry) {
  const { host, options } = runtime
  const { file, timelineId, parentId } = metadata
  if (parentId || !(await host.rests(id))) return
  const stored = await options.conversationFiles.read(file).catch(() => undefined) // it may not be written yet
  // A checkpoint with our own timeline comes from this conversation's own archive, so there is
  // nothing to take up.
  if ((stored?.nativeCheckpoint as NativeCheckpoint | undefined)?.timelineId === timelineId) return
  const checkpoint = stored && validCheckpoint(stored)
  if (!checkpoint) return

  const conversation = await host.conversation(id)
  const entries = await readEntries(conversation)
  const { messages: ours } = await conversationView(runtime, id, { paged: false })
  const { messages, subAgents } = storedView(file, stored, false)
  const added = messages.slice(ours.length)
  if (!added.length || !continues(stored, ours)) return
  // One added message that was deleted here is enough to leave the whole continuation alone;
  // otherwise deleted words would come back.
  if (added.some(await deletedHere(runtime, id))) return

  const context = await conversation.context(background)
  const known = withBrokenReplies(context.messages, context.entries).filter(isSpoken)
  const told = listIn(checkpoint.context).filter(isSpoken)
  // With 4 known messages and 6 told ones whose first 4 hash alike, only the last 2 are appended.
  // If they differ, or fewer are told than known, the model's history restarts with all 6.
  const goesOn = agentArchiveHash(told.slice(0, known.length)) === agentArchiveHash(known)
  const news = goesOn
    ? importedEntries('archive', told.slice(known.length), added)
    : [RESTART, ...importedEntries('archive', told, messages)]
  const historyTaskId = (await newestTask(host.harness, id))?.id ?? 0

  await host.admit(async () => {
    // An entry or new work that arrived since the reads above would make `news` stale, so nothing
    // is written then.
    const hasMoved = (await newestEntryId(host.harness, id)) !== (entries.at(-1)?.id ?? 0)
    if (hasMoved || !(await host.rests(id))) return
    await host.commit(async tx => {
      for (const entry of news) await tx.appendEntry(id, plain(entry))
      // `sourceUiHash` becomes the hash of the file's messages, by which the archive later
      // recognises this file as taken in and overwrites it instead of saving it aside.
      const changes = {
        sourceUiHash: checkpoint.uiHash,
        updatedAt: stored.updatedAt,
        [IMPORTED_SUB_AGENTS]: subAgents,
        historyTaskId,
        importedFailure: null,
      }
      Object.assign(await livingMetadata(tx, id), plain(changes))
    })
  })
}

/** Where the other account has compacted it, say, the model no longer reads what it has read here. */
const RESTART: EntryDraft = {
  kind: 'quorvex.history-reset',
  head: 'self',
  data: { messages: [] },
  model: [],
}
