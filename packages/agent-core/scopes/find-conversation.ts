/*
 * Finds a conversation by its file, and brings it into the store from the project's copy when the
 * index doesn't have it. The lookup comes first, then the import under the file's lock, which
 * brings in the parent the same way before the child is created. Listing children takes that same
 * path, one file after another, so asking for a list may write to the store.
 */
import type { ConversationId } from '@earendil-works/pi-durable'
import { importedConversation } from '#agent-core/archive/imported-conversation'
import { IMPORTED_SUB_AGENTS } from '#agent-core/durable/documents'
import type { StoredConversation } from '#agent-core/single-file/stored-conversation'
import { MOST_LISTED_CHILDREN } from '#agent-core/sub-agents/sub-agent-tools'
import { agentConversationPath } from '#contracts/agent/conversation-ids'
import { failure, statusOf } from '#contracts/errors'
import type { IndexEntry } from './conversation-index.ts'
import type { ScopeRuntime } from './scope-runtime.ts'

/** The durable conversation with this file, if there is one. */
export function findConversation({ index }: ScopeRuntime, file: string) {
  const entry = index.byFile(file)
  if (entry?.metadata.deleted) throw failure('对话已删除', 404)
  return entry
}

/** The conversation, imported from the project's file if the store doesn't have it. `parent` is whose child it must be. */
export async function findOrImportConversation(runtime: ScopeRuntime, file: string, parent?: IndexEntry) {
  // The index is asked again inside the lock: whoever waited for another import of this file finds
  // its entry there and doesn't create a second conversation.
  const entry =
    findConversation(runtime, file) ??
    (await runtime.lock(
      file,
      async () => findConversation(runtime, file) ?? importConversation(runtime, file, parent),
    ))
  if (parent && entry.metadata.parentId !== parent.id) throw notItsChild()
  return entry
}

const notItsChild = () => failure('子任务不属于当前对话', 403)

async function importConversation(
  runtime: ScopeRuntime,
  file: string,
  expected?: IndexEntry,
): Promise<IndexEntry> {
  const { host, index, options } = runtime
  const stored = await options.conversationFiles.read(file)
  if (expected && stored.parentFile !== expected.metadata.file) throw notItsChild()
  await assertNoLoop(runtime, file, stored)
  const parent = stored.parentFile
    ? await findOrImportConversation(runtime, agentConversationPath(stored.parentFile))
    : undefined

  const imported = await importedConversation(
    file,
    stored,
    parent,
    options.conversationFiles.sessionDirectory(),
  )
  await host.loadTools()
  const { id } = await host.scope(async () => {
    // Later spreads win: the defaults, then what the import brought, then the plan's metadata.
    // Without a plan, spreading undefined adds nothing.
    const metadata = { ...options.conversationDefaults(parent?.metadata), ...imported.metadata }
    const plan = await options.restoreConversation(
      metadata,
      host.tools.map(({ name }) => name),
    )
    return host.create({ ...plan, history: imported.history, metadata: { ...metadata, ...plan?.metadata } })
  })
  await index.settle()
  return index.byId(id)!
}

/** Before any parent's lock is taken: two files that name each other would wait for each other for ever. */
async function assertNoLoop({ index, options }: ScopeRuntime, file: string, stored: StoredConversation) {
  const line = [file]
  // Climbs until a file has no parent or is already indexed, as an indexed parent needs no import.
  // If a names b and b names a, `line` goes from [a] to [a, b], and meeting a again fails with
  // 409.
  for (let next = stored.parentFile; next && !index.byFile(next);) {
    if (line.includes(next)) throw failure('原对话父子关系存在循环', 409)
    line.push(next)
    next = (await options.conversationFiles.read(agentConversationPath(next))).parentFile
  }
}

/** The children with these files; without any, the first hundred that can be had. */
export function resolveChildConversations(
  runtime: ScopeRuntime,
  parentId: ConversationId,
  files: string[] | undefined,
  signal?: AbortSignal,
) {
  const { host, index } = runtime
  return host.scope(async () => {
    const parent = index.byId(parentId)
    if (!parent || parent.metadata.deleted) throw failure('父对话已删除', 404)
    const known = [
      ...index.childrenOf(parentId).map(({ metadata }) => metadata),
      ...(parent.metadata[IMPORTED_SUB_AGENTS] ?? []),
    ]
    const children: IndexEntry[] = []
    // The set drops a child that is both indexed and in the imported list; files that the caller
    // names keep their order and their repeats.
    for (const file of files ?? new Set(known.map(child => child.file))) {
      signal?.throwIfAborted()
      try {
        children.push(await findOrImportConversation(runtime, agentConversationPath(file), parent))
      } catch (error) {
        // A named file that can't be had fails the whole call. In an open listing, 403, 404 and
        // 422 only leave that child out, and it doesn't count towards the limit.
        if (files || ![403, 404, 422].includes(statusOf(error)!)) throw error
      }
      if (!files && children.length === MOST_LISTED_CHILDREN) break
    }
    return host.scope(() => children)
  })
}
