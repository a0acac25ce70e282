import { type ConversationId, defineDoc } from '@earendil-works/pi-durable'
import { readAgentActivity } from '#agent-core/durable/activity'
import { saidSoFar } from '#agent-core/durable/broken-replies'
import { type AgentMetadata, CONVERSATION_DOCUMENT, KEPT_TEXT_LENGTH } from '#agent-core/durable/documents'
import { background, inputsIn, isBusy, newestEntryId, readEntries } from '#agent-core/durable/reading'
import type { IndexEntry } from '#agent-core/scopes/conversation-index'
import type { ScopeRuntime } from '#agent-core/scopes/scope-runtime'
import { parseConversation } from '#agent-core/single-file/conversation-files'
import { listIn, type StoredConversation } from '#agent-core/single-file/stored-conversation'
import { conversationView, listSubAgents } from '#agent-core/view/conversation-view'
import type { AgentChatMessage } from '#contracts/agent/chat-message'
import { CONVERSATION_FOLDER } from '#contracts/agent/conversation-ids'
import { statusOf, unlessMissing } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { sameJson } from '#contracts/json'
import { runWithLocale, translate } from '#runtime-core/translation'
import { agentArchiveHash, checkpointMetadata, type NativeCheckpoint, validCheckpoint } from './checkpoint.ts'

/** How the names of copies begin that were saved aside. */
const ASIDE = `${CONVERSATION_FOLDER}/recovered-`

/** Of which conversations they are, by their revisions: after a change of account, each is read once, not for each chat. */
const origins = new Map<string, string>()

/** What was last written: the newest entry, a digest of what stands beside the log, and the file's revision. */
const ArchiveState = defineDoc<{ tail: number; header: string; revision?: string }>({
  ...CONVERSATION_DOCUMENT,
  kind: 'quorvex.archive',
  initial: () => ({ tail: 0, header: '' }),
})

/** Brings a resting conversation's project file up to date. 'again': something moved meanwhile. */
export async function archiveConversation(
  runtime: ScopeRuntime,
  id: ConversationId,
): Promise<'again' | undefined> {
  const { host, options, account } = runtime
  const { conversationFiles } = options
  const state = await stateOf(runtime, id)
  const { metadata, activity, tail, busy } = state
  const { file } = metadata
  const isOurs = () => options.identity() === account
  if (!file || !isOurs()) return
  if (metadata.deleted) return removeFiles(runtime, metadata)
  if (busy) return // the commit that ends the work marks it again

  const { name, providerId, modelId, thinkingLevel, parentFile, presentationRevision, memoryEnabled } =
    metadata
  const ended = { status: activity.status, result: activity.result.slice(0, KEPT_TEXT_LENGTH) }
  const header = agentArchiveHash([
    ...[name, providerId, modelId, thinkingLevel, parentFile, presentationRevision, memoryEnabled],
    ...[activity.failure, await listSubAgents(runtime, id), ended],
  ])
  const written = await host.harness.snapshot(ArchiveState, id, background)
  const unchanged = written?.tail === tail && written.header === header
  if (unchanged && written.revision === (await conversationFiles.revision(file))) return

  const { nativeId: _nativeId, ...view } = await conversationView(runtime, id, { paged: false })
  const { messages, entries } = await (await host.conversation(id)).context(background)
  const nativeCheckpoint: NativeCheckpoint = {
    version: 1,
    timelineId: metadata.timelineId ?? '',
    uiHash: agentArchiveHash(view.messages),
    metadata: checkpointMetadata(metadata),
    activity: ended,
    context: saidSoFar(messages, entries),
  }
  // a file never mixes two states of its conversation
  if (!sameJson(await stateOf(runtime, id), state)) return 'again'

  const found = await conversationFiles.readText(file).catch(unlessMissing)
  if (!isOurs()) return
  const before = found && parseConversation(found.text)
  const remember = (revision: string | undefined) =>
    host.commit(async tx => void Object.assign(await tx.doc(ArchiveState, id), { tail, header, revision }))
  const { task = '', createdAt, updatedAt = createdAt } = metadata
  const copy = { ...withoutSession(before), ...view, task, createdAt, updatedAt, nativeCheckpoint }
  try {
    if (found && !isKnown(before, metadata, view.messages)) {
      if (validCheckpoint(before ?? {}) && continues(before, view.messages)) {
        const added = before!.messages!.slice(view.messages.length)
        const isDeleted = await deletedHere(runtime, id)
        // new words after deleted ones aren't taken up here: they are kept aside
        if (added.every(isDeleted) || !added.some(isDeleted)) return void (await remember(found.revision))
      }
      await saveAside(runtime, metadata, Array.isArray(before?.messages) ? before : found.text)
    }
    const { revision } = await conversationFiles.write(file, copy, found?.revision ?? null)
    await remember(revision)
  } catch (error) {
    if (statusOf(error) === 409) return 'again'
    throw error
  }
}

async function stateOf({ host }: ScopeRuntime, id: ConversationId) {
  const [metadata, live] = [await host.metadata(id), await host.live(id)]
  return {
    metadata,
    busy: isBusy(live) || inputsIn(await host.inbox(id)).length > 0,
    tail: await newestEntryId(host.harness, id),
    activity: await readAgentActivity(host, id, metadata, live),
  }
}

async function removeFiles(
  { options: { conversationFiles } }: ScopeRuntime,
  metadata: AgentMetadata,
): Promise<undefined> {
  const { file, sourceSessionFile, agentSessionFile } = metadata
  if (await conversationFiles.revision(file)) await conversationFiles.remove(file).catch(unlessMissing)
  for (const session of new Set([sourceSessionFile, agentSessionFile]))
    await conversationFiles.removeSession(session)
}

/**
 * Our own last copy, the file that the conversation was imported from, or one that holds nothing but how ours begins:
 * another account has only looked at it.
 */
function isKnown(
  stored: StoredConversation | undefined,
  { timelineId = '', sourceUiHash }: AgentMetadata,
  ours: AgentChatMessage[],
) {
  if (!stored) return false
  const { messages } = stored
  if (!messages || validCheckpoint(stored)?.timelineId === timelineId) return true
  return agentArchiveHash(messages) === sourceUiHash || beginsWith(ours, messages)
}

/** Another account has gone on from where ours ends, and its file holds all of it. */
export const continues = (stored: StoredConversation | undefined, ours: AgentChatMessage[]) =>
  Array.isArray(stored?.messages) && beginsWith(stored.messages, ours)

/** Tells of what others still have in their copy whether it was deleted here. */
export async function deletedHere({ host }: ScopeRuntime, id: ConversationId) {
  const { timelineId } = await host.metadata(id)
  const entries = await readEntries(await host.conversation(id))
  const taken = new Set(entries.flatMap(({ data }) => shownIn(data).map(message => message.id)))
  return ({ id: messageId, entryId = messageId }: AgentChatMessage) =>
    taken.has(messageId) || entryId.startsWith(`e:${timelineId}:`)
}

const shownIn = (data: unknown) => listIn((data as { messages?: AgentChatMessage[] } | null)?.messages)

const beginsWith = (all: unknown[], first: unknown[]) =>
  agentArchiveHash(all.slice(0, first.length)) === agentArchiveHash(first)

/**
 * What somebody else wrote becomes a conversation of its own; what is none any more is kept as it is. Accounts that
 * write in turn would leave one at each turn: a copy that nobody has gone on with grows instead, and keeps its name.
 */
async function saveAside(
  { index, options: { conversationFiles } }: ScopeRuntime,
  { file, name, locale }: AgentMetadata,
  changed: StoredConversation | string,
) {
  const aside = `${ASIDE}${agentArchiveHash([file, changed]).slice(0, 32)}.json`
  if (await conversationFiles.revision(aside)) return
  if (typeof changed === 'string') return conversationFiles.writeText(aside, changed, null)
  const { messages = [] } = changed
  const uiHash = agentArchiveHash(messages)
  const isDeletedCopy = ({ metadata: { deleted, file: path, sourceUiHash } }: IndexEntry) =>
    deleted && path.startsWith(ASIDE) && sourceUiHash === uiHash
  if (index.all().some(isDeletedCopy)) return // it stays away until there is more in it

  const copy = {
    ...withoutSession(changed),
    name: runWithLocale(locale, () => translate(msg`${changed.name || name}（同步记录）`)),
    parentFile: '',
    recoveredFrom: file,
    nativeCheckpoint: validCheckpoint(changed),
  }
  const isOther = (path: string, revision: string) =>
    !path.startsWith(ASIDE) || (origins.get(revision) ?? file) !== file
  for await (const { file: path, stored, revision } of conversationFiles.readAll(isOther)) {
    if (stored) origins.set(revision, stored.recoveredFrom ?? '')
    if (stored?.recoveredFrom !== file || index.byFile(path)?.metadata.deleted) continue
    if (continues(stored, messages)) return
    if (continues(changed, stored.messages ?? []))
      return conversationFiles.write(path, { ...copy, name: stored.name }, revision)
  }
  return conversationFiles.write(aside, copy, null)
}

/** A session belongs to this machine, and to one conversation. */
function withoutSession(stored: StoredConversation = {}) {
  return { ...stored, agentSessionFile: undefined, agentSessionSeeded: undefined }
}
