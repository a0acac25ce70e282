import type { CommitPublication, ConversationId } from '@earendil-works/pi-durable'
import { type AgentMetadata, METADATA_KIND } from '#agent-core/durable/documents'
import type { DurableAgentRuntime } from '#agent-core/durable/durable-runtime'
import { conversationIds } from '#agent-core/durable/reading'
import { ensureAgentSessionFile, isSafeAgentSessionFile } from '#agent-core/single-file/session-files'
import { unlessMissing } from '#contracts/errors'

export type IndexEntry = { id: ConversationId; metadata: AgentMetadata }

export type ConversationIndex = Awaited<ReturnType<typeof openConversationIndex>>

/**
 * A store's conversations by file, id and parent, the deleted ones too. It follows every commit: metadata is never
 * copied into a fork, so each change of it comes with its value.
 */
export async function openConversationIndex(host: DurableAgentRuntime, sessionDirectory: string) {
  const byFile = new Map<string, IndexEntry>()
  const byId = new Map<ConversationId, IndexEntry>()
  const children = new Map<ConversationId, IndexEntry[]>()
  /** Conversations whose session file hasn't been looked for yet. */
  const unchecked = new Set<IndexEntry>()

  /** A conversation never changes its file or its parent. */
  function enter(id: ConversationId, metadata: AgentMetadata) {
    const known = byId.get(id)
    if (known) known.metadata = metadata
    if (known || !metadata.file) return
    const entry = { id, metadata }
    byFile.set(metadata.file, entry)
    byId.set(id, entry)
    unchecked.add(entry)
    if (metadata.parentId)
      children.set(metadata.parentId, [...(children.get(metadata.parentId) ?? []), entry])
  }

  function advance({ changes }: CommitPublication) {
    for (const change of changes)
      if (change.type === 'document' && change.kind === 'change' && change.record.kind === METADATA_KIND)
        enter(change.conversationId!, change.value as AgentMetadata)
  }

  for (const id of await host.commit(conversationIds)) enter(id, await host.metadata(id))
  host.harness.observeCommits({ advance, end() {} })

  return {
    byFile: (file: string) => byFile.get(file),
    byId: (id: number | undefined) => byId.get(id as ConversationId),
    childrenOf: (id: ConversationId) => children.get(id) ?? [],
    all: () => [...byId.values()],
    /** Gives every conversation a session file. */
    async settle() {
      for (const entry of unchecked) {
        unchecked.delete(entry)
        const { deleted, file, agentSessionFile: named } = entry.metadata
        if (deleted || (await isSafeAgentSessionFile(sessionDirectory, named))) continue
        const agentSessionFile = await ensureAgentSessionFile(sessionDirectory, file)
        await host.configure(entry.id, { agentSessionFile }).catch(unlessMissing)
      }
    },
  }
}
