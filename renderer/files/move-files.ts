/*
 * Moves, copies and removes files and folders through the server. Most operations first settle
 * which revisions to present, from what the caller saw or from a new list, and then hand the
 * change to `mutate`, which runs changes one after another. Their confirm callbacks test the reply
 * before they touch the known revisions, so an unproven reply throws and leaves those as they
 * were.
 */
import type { MutationReply } from '#contracts/api/files'
import { isWithin } from '#contracts/workspace/workspace-path'
import { FOLDER_MIME } from '#contracts/workspace/workspace-tree'
import type { PathRevision, WorkspaceFileClient } from './file-client-types.ts'
import type { FileConnection } from './file-connection.ts'
import { workspaceFileError } from './file-error.ts'
import { hasDistinctPaths, isFilesRevision, isPathRevision } from './file-list.ts'
import { unconfirmed } from './file-reply.ts'
import { mutate } from './mutation.ts'
import { requireConfirmedRevisions, revisionOf } from './tree-revisions.ts'

type MoveOperations = Pick<
  WorkspaceFileClient,
  'rename' | 'copy' | 'copyBatch' | 'trash' | 'discard' | 'remove' | 'keep' | 'removeCanvas'
>

export function createMoveOperations(connection: FileConnection): MoveOperations {
  const { known, listFiles } = connection

  /** What to present for a file or folder: the files that the user saw, or those that are there now. */
  async function sourceOf(path: string, seen?: PathRevision[], signal?: AbortSignal) {
    // What the caller saw needs no new list. The revision is null if the path has no entry of its
    // own there.
    if (seen) return { revision: revisionOf(seen, path), sourceEntries: seen }
    const { entries } = await listFiles(signal)
    const tree = entries.filter(entry => isWithin(entry.path, path))
    if (!tree.length) throw workspaceFileError('文件不存在')
    // What this page saw last counts, not the new list: a change by others since then must be refused.
    const lastSeen = known.revisions.get(path)
    // Null counts as seen, so only undefined falls back to the list: a file that this page removed
    // is presented as null even if the list shows it again.
    const revision = lastSeen === undefined ? revisionOf(tree, path) : lastSeen
    // A single file is proved by its own revision. A folder, or a path known only by the files
    // beneath it, needs a confirmed revision for each entry.
    if (tree.some(entry => entry.path === path && entry.mime !== FOLDER_MIME)) return { revision }
    return { revision, sourceEntries: requireConfirmedRevisions(tree, path) }
  }

  /** The reply to a move or copy names the new files, all of them where they were asked for. */
  function arrived({ revision, entries }: MutationReply, isExpected: (path: string) => boolean) {
    // The proof of a move or copy lies in the entries, so the reply's own revision must be null
    // and the entries can't be empty.
    const valid = revision === null && Array.isArray(entries) && entries.length > 0
    if (!valid || !entries.every(isPathRevision) || !hasDistinctPaths(entries)) throw unconfirmed()
    if (!entries.every(({ path }) => isExpected(path))) throw unconfirmed()
    return entries
  }

  // Uses `changed` rather than `revisions.set`, so that a read begun earlier can't put an older
  // revision back.
  const remember = (entries: PathRevision[]) => {
    for (const { path, revision } of entries) known.changed(path, revision)
  }

  // Makes the confirm callback for a removal: a null revision proves that the path is gone.
  const removed = (path: string) => (reply: MutationReply) => {
    if (reply.revision !== null) throw unconfirmed()
    known.changed(path, null)
  }

  // The three ways to remove share these steps and differ only in the flag that they send along.
  const removal =
    (kept: { trash?: true; discard?: true }): WorkspaceFileClient['remove'] =>
    async (path, recursive, signal, seen) => {
      signal?.throwIfAborted()
      if (recursive !== undefined && typeof recursive !== 'boolean')
        throw workspaceFileError('删除选项无效', 422) // plug-ins call this too
      const source = await sourceOf(path, seen, signal)
      const mutation = { operation: 'remove' as const, path, recursive, ...kept, ...source }
      await mutate(connection, mutation, removed(path), signal)
    }

  return {
    async rename(path, target, signal, seen) {
      signal?.throwIfAborted()
      const source = await sourceOf(path, seen, signal)
      await mutate(
        connection,
        { operation: 'rename', path, target, ...source },
        reply => {
          const entries = arrived(reply, entry => isWithin(entry, target))
          // Forgetting comes after the proof and before the new entries are noted, or it would
          // drop any of them that lie within the old path.
          known.revisions.forgetTree(path)
          remember(entries)
        },
        signal,
      )
    },

    async copy(path, target, signal, options = {}) {
      const { canvasCopies, sourceEntries, revision, displayName } = options
      signal?.throwIfAborted()
      // A revision without entries is presented as given, null included, and no list is fetched.
      // Where entries are given, the revision comes from them and the option is ignored.
      const source =
        sourceEntries || revision === undefined
          ? await sourceOf(path, sourceEntries, signal)
          : { revision, sourceEntries: undefined }
      await mutate(
        connection,
        { operation: 'copy', path, target, displayName, canvasCopies, ...source },
        reply => remember(arrived(reply, entry => isWithin(entry, target))),
        signal,
      )
      return true
    },

    async copyBatch(copies, signal) {
      const [first] = copies
      if (!first) return
      const targets = new Set(copies.map(({ target }) => target))
      await mutate(
        connection,
        { operation: 'copy', ...first, copies },
        reply => {
          const entries = arrived(reply, path => targets.has(path))
          // The entries are distinct and each is a target by now, so equal counts mean that none
          // is absent: a reply with a and b for the targets a, b and c is refused.
          if (entries.length !== targets.size) throw unconfirmed()
          remember(entries)
        },
        signal,
      )
    },

    trash: removal({ trash: true }),
    discard: removal({ discard: true }),
    remove: removal({}),
    // No revision is given, so `mutate` presents the last one seen. The reply changes nothing that
    // is remembered.
    keep: (path, signal) => mutate(connection, { operation: 'keep', path }, () => {}, signal),

    async removeCanvas(path, removal, signal) {
      const { directories, filesRevision, recursive, sourceEntries } = removal
      if (!isFilesRevision(filesRevision)) throw unconfirmed()
      // Entries that the caller saw take precedence over the revision passed beside them.
      const revision = sourceEntries ? revisionOf(sourceEntries, path) : removal.revision
      const canvasCleanup = { directories, filesRevision }
      const mutation = { path, revision, recursive, trash: true, canvasCleanup, sourceEntries }
      await mutate(connection, { operation: 'remove', ...mutation }, removed(path), signal)
    },
  }
}
