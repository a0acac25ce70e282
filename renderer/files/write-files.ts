/*
 * Saves text, blobs, folders and canvases over one connection, and notes in `known` what the
 * server has confirmed. Blobs go as a PUT that waits for its turn in `known`; the rest goes
 * through `mutate`. Either way a reply without a revision throws before anything is noted, so that
 * later writes don't build on a guess.
 */
import type { MutationReply } from '#contracts/api/files'
import { FOLDER_MIME } from '#contracts/workspace/workspace-tree'
import { validCanvas } from '#creative-core/canvas-document'
import type { WorkspaceFileClient, WrittenFile } from './file-client-types.ts'
import { fileAddress, type FileConnection } from './file-connection.ts'
import { isFilled, readReply, unconfirmed } from './file-reply.ts'
import { namesIn } from './known-files.ts'
import { mutate } from './mutation.ts'
import { uploadWithProgress } from './upload.ts'

type WriteOperations = Pick<WorkspaceFileClient, 'write' | 'writeText' | 'writeJson' | 'mkdir' | 'saveCanvas'>

export function createWriteOperations(connection: FileConnection): WriteOperations {
  const { known, project, namedProject } = connection

  const written = (path: string) => (reply: Pick<MutationReply, 'revision'>) => {
    const { revision } = reply
    if (!isFilled(revision)) throw unconfirmed()
    known.changed(path, revision)
    return reply as WrittenFile
  }

  // A string names the revision to replace, `null` asks for a new file, and `undefined` leaves the
  // choice to `mutate`.
  function writeContent(
    path: string,
    content: string,
    revision: string | null | undefined,
    signal?: AbortSignal,
  ) {
    const mime = path.endsWith('.json') ? 'application/json' : 'text/plain'
    const mutation = { operation: 'write' as const, path, revision, content, encoding: 'text' as const, mime }
    return mutate(connection, mutation, written(path), signal)
  }

  const write: WorkspaceFileClient['write'] = async (
    path,
    data,
    exclusive = false,
    signal,
    onProgress,
    names = {},
  ) => {
    // Text takes neither progress nor names: both arguments are dropped here.
    if (typeof data === 'string') return writeContent(path, data, exclusive ? null : undefined, signal)
    const inTurn = exclusive ? known.uploadInTurn : known.inTurn
    return inTurn(async () => {
      // It may have been aborted while it waited for its turn; then nothing is sent.
      signal?.throwIfAborted()
      const address = fileAddress({
        path,
        exclusive: exclusive ? '1' : '0',
        project: namedProject,
        revision: (!exclusive && known.revisions.get(path)) || undefined,
      })
      const originalName = names.originalName ?? (data instanceof File ? data.name : '')
      // Names are encoded because a header can't carry characters such as '照片'; fetch would throw.
      const headers = {
        ...connection.headers(),
        'content-type': data.type || 'application/octet-stream',
        ...(originalName && { 'x-quor-original-name': encodeURIComponent(originalName) }),
        ...(names.displayName && { 'x-quor-display-name': encodeURIComponent(names.displayName) }),
      }
      // Stops at 99, since all bytes sent doesn't mean saved. 100 follows once the reply is
      // checked and noted.
      const reply = onProgress
        ? await uploadWithProgress(address, headers, data, signal, percent =>
            onProgress(Math.min(99, percent)),
          )
        : await connection.request(address, { method: 'PUT', headers, body: data, signal })
      const file = written(path)((await readReply(reply)) as WrittenFile)
      known.names.set(path, namesIn(file))
      onProgress?.(100)
      return file
    })
  }

  return {
    write,
    writeJson: (path, value, exclusive) => write(path, JSON.stringify(value), exclusive),

    async writeText(path, text, revision) {
      // Unlike `write`, this wants the caller to say what it replaces: `null` or a filled
      // revision, never `undefined`.
      if (revision !== null && !isFilled(revision)) throw unconfirmed()
      return (await writeContent(path, text, revision)).revision
    },

    async mkdir(path, signal) {
      const folder = { revision: null, content: '', encoding: 'text' as const, mime: FOLDER_MIME }
      await mutate(connection, { operation: 'write', path, ...folder }, written(path), signal)
    },

    saveCanvas(path, canvas, base, revision) {
      const mutation = { operation: 'saveCanvas' as const, path, canvas, base, revision, project }
      return mutate(connection, mutation, reply => {
        // Both are checked before the revision is noted. The canvas returned is the server's and
        // may hold more than the one given, so callers go on from that.
        if (!isFilled(reply.revision) || !validCanvas(reply.canvas)) throw unconfirmed()
        known.changed(path, reply.revision)
        return { canvas: reply.canvas, revision: reply.revision, merged: reply.merged === true }
      })
    },
  }
}
