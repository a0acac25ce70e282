import { readdir, rm } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'
import { isWorkspacePath } from '#contracts/workspace-path'
import { BLOB_GC_GRACE_MS, mediaOwners } from './blob-store.ts'
import type { FileScope } from './file-index.ts'
import type { FileStore } from './file-store.ts'
import { mediaRoot, messageOf, statusOf } from './media-root.ts'

/** Removes what crashes and failed clean-ups left: contents and disk files that no row names, half-removed projects. */
export async function sweepFiles(store: FileStore) {
  await store.contents.blobs.sweep()
  for (const userId of await mediaOwners()) {
    for (const entry of await readdir(join(mediaRoot(), userId), { withFileTypes: true })) {
      const folder = join(mediaRoot(), userId, entry.name)
      try {
        if (entry.name.startsWith('_removed-')) await rm(folder, { recursive: true, force: true })
        else if (entry.isDirectory() && !/^[_.]/.test(entry.name))
          await sweepProject(store, { userId, project: entry.name })
      } catch (error) {
        console.warn('[workspace] 处理待回收字节时出错，交给对账回收：', folder, messageOf(error))
      }
    }
  }
}

async function sweepProject(store: FileStore, scope: FileScope) {
  const root = store.contents.folders.root(scope)
  const named = new Set((await store.index.rows(scope)).filter(row => !row.blob).map(row => row.path))
  const strays = []
  for (const entry of await readdir(root, { recursive: true, withFileTypes: true })) {
    const path = relative(root, join(entry.parentPath, entry.name)).split(sep).join('/')
    if (entry.isFile() && isWorkspacePath(path) && !named.has(path)) strays.push({ path, blob: null })
  }
  const old = []
  for (const stray of strays) {
    const status = await statusOf(join(root, stray.path))
    if (status && Date.now() - status.ctimeMs > BLOB_GC_GRACE_MS) old.push(stray)
  }
  await store.contents.release(scope, old)
}
