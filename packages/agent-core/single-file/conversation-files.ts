/*
 * Keeps conversations as JSON files in the project store, together with the session files that
 * belong to them in a separate directory. Reads check that the text is a record; changes go
 * through a loop of read, change and write that relies on the store's revisions to notice other
 * writers. Listing and deleting walk through the conversation files one at a time, and the link
 * from child to parent in each file decides what is shown and what is deleted together.
 */
import {
  CONVERSATION_FOLDER,
  NEW_CONVERSATION_NAME,
  newConversationPath,
} from '#contracts/agent/conversation-ids'
import type { AgentConversationSummary } from '#contracts/agent/conversation-requests'
import { failure, statusOf, unlessMissing } from '#contracts/errors'
import { isRecord, parseJson } from '#contracts/json'
import { ensureAgentSessionFile, resetAgentSession, sessionFileOf } from './session-files.ts'
import { listIn, type StoredConversation, storedView, withParts } from './stored-conversation.ts'

/** What is needed of the project file store. */
type ProjectFiles = {
  read(path: string): Promise<{ bytes: Buffer; revision: string }>
  stat(path: string): Promise<{ revision: string }>
  list(): Promise<{ path: string; updatedAt: string; revision: string }[]>
  writeBytes(file: {
    path: string
    mime: string
    bytes: Uint8Array
    revision: string | null
  }): Promise<{ revision: string }>
  removeTree(path: string): Promise<{ removed: number }>
}

export type ConversationFilesOptions = {
  workspaceFiles: ProjectFiles
  sessionDirectory(): string
  /**
   * Asked when a conversation is viewed; the files themselves aren't consulted for it.
   */
  isRunning(file: string): boolean
}

export type ConversationFiles = ReturnType<typeof createConversationFiles>

/**
 * Changes the record in place; a returned value is ignored.
 */
type Change = (stored: StoredConversation) => void | Promise<void>

/** The conversation files of the current project. */
export function createConversationFiles({
  workspaceFiles: files,
  sessionDirectory,
  isRunning,
}: ConversationFilesOptions) {
  async function readText(file: string) {
    const { bytes, revision } = await files.read(file)
    return { text: bytes.toString(), revision }
  }

  async function read(file: string) {
    return assertConversation((await readText(file)).text)
  }

  /** `revision` is what the writer read; null for a file that must not exist yet. */
  function writeText(path: string, text: string, revision: string | null) {
    return files.writeBytes({ path, mime: 'application/json', bytes: Buffer.from(text), revision })
  }

  // Puts the messages into their stored form on the way out. Anything that isn't an array becomes
  // an empty list, and the caller's object keeps its own `messages`.
  function write(file: string, stored: StoredConversation, revision: string | null) {
    const messages = Array.isArray(stored.messages) ? stored.messages.map(withParts) : []
    return writeText(file, JSON.stringify({ ...stored, messages }), revision)
  }

  /** The one way to change a file: `change` runs again when somebody else was faster. A file that is gone stays gone. */
  async function update(file: string, change: Change) {
    // Each attempt reads the file afresh, so `change` must work from the record it is given and
    // bear being repeated. Only a 409 leads to another attempt; the twentieth one in a row is
    // thrown to the caller.
    for (let attempt = 1; ; attempt++) {
      const { text, revision } = await readText(file)
      const stored = assertConversation(text)
      await change(stored)
      try {
        await write(file, stored, revision)
        return stored
      } catch (error) {
        if (statusOf(error) !== 409 || attempt === 20) throw error
      }
    }
  }

  /** One after another; `stored` is missing where a file can't be read. */
  async function* readAll(skip?: (file: string, revision: string) => boolean) {
    // The store lists the whole project, so other files are filtered out here. `skip` is asked
    // before the read, which spares the caller files whose revision it already knows.
    for (const { path: file, updatedAt, revision } of await files.list()) {
      if (!file.startsWith(`${CONVERSATION_FOLDER}/`) || !file.endsWith('.json')) continue
      if (skip?.(file, revision)) continue
      // One broken file must not end the walk, so its failure becomes a missing `stored`.
      yield { file, updatedAt, revision, stored: await read(file).catch(() => undefined) }
    }
  }

  async function list(skip?: (file: string) => boolean) {
    const rows: AgentConversationSummary[] = []
    for await (const { file, updatedAt, stored } of readAll(skip)) {
      // Conversations with a parent are left out of the list, as are unreadable files.
      if (!stored || stored.parentFile) continue
      // The conversation's own time goes first, then the store's. `||` also passes over empty
      // strings.
      const modified = String(stored.updatedAt || updatedAt || stored.createdAt || '')
      rows.push({
        file,
        name: stored.name || NEW_CONVERSATION_NAME,
        modified,
        messageCount: listIn(stored.messages).length,
      })
    }
    return newestFirst(rows)
  }

  async function create(given: StoredConversation = {}) {
    const file = newConversationPath()
    const createdAt = new Date().toISOString()
    const agentSessionFile = await ensureAgentSessionFile(sessionDirectory(), file)
    const name = given.name?.slice(0, 80) || NEW_CONVERSATION_NAME
    // The fixed fields come after `given`, so messages or times passed in are not taken over. The
    // null revision demands that the path is still free.
    await write(
      file,
      { ...given, name, messages: [], createdAt, updatedAt: createdAt, agentSessionFile },
      null,
    )
    return { file, name, messages: [], parentFile: given.parentFile, task: given.task }
  }

  const removeSession = (sessionFile: unknown) => resetAgentSession(sessionDirectory(), sessionFile)

  /** A conversation with all its descendants. */
  async function remove(file: string) {
    const known = new Map<string, Pick<StoredConversation, 'parentFile' | 'agentSessionFile'>>()
    // Unreadable files are entered too, without parent or session, so that they can still be
    // deleted.
    for await (const { file: other, stored } of readAll())
      known.set(other, { parentFile: stored?.parentFile, agentSessionFile: stored?.agentSessionFile })
    if (!known.has(file)) throw failure('对话不存在或已被删除', 404)
    const family = new Set([file])
    // A Set's loop also visits members added while it runs. With B under A and C under B, deleting
    // A adds B, and the visit to B adds C. Repeated members are ignored, so even parents that form
    // a circle come to an end.
    for (const member of family)
      for (const [other, { parentFile }] of known) if (parentFile === member) family.add(other)

    const { parentFile } = known.get(file)!
    // The parent loses its entry for the child only if it stays; a parent inside the family is
    // about to be deleted itself.
    if (parentFile && known.has(parentFile) && !family.has(parentFile))
      await update(parentFile, parent => {
        parent.subAgents = listIn(parent.subAgents).filter(child => child.file !== file)
        parent.updatedAt = new Date().toISOString()
      }).catch(() => {}) // a parent that can't be written keeps nobody from deleting its child

    let removed = 0
    for (const member of family) {
      // The session goes first: if that fails, the conversation file that names it is still there
      // for another try.
      await removeSession(known.get(member)!.agentSessionFile)
      removed += (await files.removeTree(member).catch(unlessMissing))?.removed ?? 0
    }
    return { file, removed, files: [...family] }
  }

  return {
    sessionDirectory,
    read,
    readText,
    readAll,
    write,
    writeText,
    update,
    list,
    create,
    remove,
    removeSession,
    revision: async (file: string) => (await files.stat(file).catch(unlessMissing))?.revision,
    get: async (file: string) => storedView(file, await read(file), isRunning(file)),
    /** They lie outside the project, and don't go with it by themselves. */
    async sessionFiles() {
      // Both the path derived from the conversation and the one stored in it are given, so the
      // list can hold duplicates and undefined. An unreadable file still yields its derived path.
      const found = []
      for await (const { file, stored } of readAll())
        found.push(sessionFileOf(sessionDirectory(), file), stored?.agentSessionFile)
      return found
    },
  }
}

/**
 * Sorts the given array itself and compares the times as strings, which fits ISO times of one
 * format. For "a" and "b" the result is 1 - 0 = 1, so "b" comes first.
 */
export const newestFirst = (rows: AgentConversationSummary[]) =>
  rows.sort((one, other) => Number(one.modified < other.modified) - Number(one.modified > other.modified))

/**
 * Checks only that the value is a record. Its fields may still have any shape, which is why lists
 * in it are read through `listIn`.
 */
export function parseConversation(text: string): StoredConversation | undefined {
  const value = parseJson(text)
  return isRecord(value) ? value : undefined
}

function assertConversation(text: string) {
  const stored = parseConversation(text)
  if (!stored) throw failure('对话数据无效', 500)
  return stored
}
