import { rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { messageOf } from '#contracts/errors'
import { LOCAL_USER } from '#runtime-core/local-user'
import type { FileStore } from '#workspace-core/file-store'
import { inParallel } from '#workspace-core/in-parallel'
import { statusOf } from '#workspace-core/media-root'
import type { StagedFile } from './streamed-media.ts'

type PlainRow = { id: number; project: string; path: string; blob: string | null; revision: string }
type PlainFile = { row: PlainRow; file: string; content: StagedFile }

const BATCH = 100

/**
 * Earlier versions kept a text's first content in its project's folder, under its own name, where disks that ignore
 * case mix up names and other programs change the project's only copy. Each becomes a blob.
 *
 * It takes two rounds, since somebody may just have looked up the file's place: the first gives the row its blob, the
 * next looks at the file once more and removes it. Until then the row counts as plain, also when we are killed.
 */
export async function storePlainFiles({ database, contents }: FileStore) {
  const rows = await database.all<PlainRow>(
    `SELECT rowid AS id, project_id AS project, path, blob, revision FROM workspace_files
     WHERE storage = 'disk' AND mime <> 'inode/directory' AND bytes IS NULL AND user_id = ? ORDER BY rowid`,
    LOCAL_USER,
  )
  for (let start = 0; start < rows.length; start += BATCH) await storeBatch(rows.slice(start, start + BATCH))

  async function storeBatch(batch: readonly PlainRow[]) {
    await using staging = await contents.blobs.staging()
    const found: PlainFile[] = []
    const unread = new Set<PlainRow>()
    await inParallel(batch, async row => {
      try {
        const file = await contents.folders.file(row, row.path)
        // a second name would let other programs change a content that further files may share
        if (await statusOf(file)) found.push({ row, file, content: await staging.copy(file) })
      } catch (error) {
        unread.add(row)
        console.warn('[workspace] Stays under its own name until the next start:', row.path, messageOf(error))
      }
    })
    await database.transaction(async () => {
      await contents.blobs.adopt(found.map(({ content }) => content))
      const sql = `UPDATE workspace_files SET blob = ?, size = ?, revision = ?
        WHERE rowid = ? AND revision = ? AND storage = 'disk'`
      for (const { row, content } of found) {
        // what another program has written since the first round is news to whoever has read the file
        const revision = row.blob && row.blob !== content.sha256 ? crypto.randomUUID() : row.revision
        await database.run(sql, content.sha256, content.size, revision, row.id, row.revision)
        row.revision = revision
      }
    })

    const known = batch.filter(row => row.blob && !unread.has(row))
    await inParallel(found, async ({ row, file }) => {
      if (!row.blob) return
      await rm(file, { force: true })
      await contents.folders.prune(dirname(file))
    })
    await database.transaction(async () => {
      const stored = "UPDATE workspace_files SET storage = 'blob' WHERE rowid = ? AND revision = ?"
      for (const { id, revision } of known) await database.run(stored, id, revision)
    })
  }
}
