import { glob, mkdir, readdir, rename, rm } from 'node:fs/promises'
import { dirname, join, relative, sep } from 'node:path'
import { messageOf } from '#contracts/errors'
import { isWorkspacePath } from '#contracts/workspace/workspace-path'
import { BLOB_DIRECTORY, BLOB_GC_GRACE_MS } from './blob-store.ts'
import type { FileScope } from './file-scope.ts'
import type { FileStore } from './file-store.ts'
import { filesRoot, mediaRoot, statusOf } from './media-root.ts'

/** How long files that no row names are kept beside the projects. */
const KEPT_MS = 30 * 24 * 3_600_000
/** Every superseded canvas is a content that no row names, so these would grow with every save. */
const KEPT_BLOB_BYTES = 2 * 1024 ** 3

/** Clears away what crashes and failed clean-ups left: contents and disk files that no row names, half-removed projects. */
export async function sweepFiles(store: FileStore) {
  const unlisted = `${mediaRoot()}-unlisted`
  for (const name of await readdir(unlisted).catch(() => [])) {
    const status = await statusOf(join(unlisted, name))
    if (status && Date.now() - status.mtimeMs > KEPT_MS) await rm(join(unlisted, name), { recursive: true })
  }
  const kept = join(unlisted, new Date().toISOString().slice(0, 19).replaceAll(':', '-'))
  await store.contents.blobs.sweep(join(kept, BLOB_DIRECTORY))
  await boundKeptBlobs(unlisted)
  for (const entry of await readdir(filesRoot(), { withFileTypes: true }).catch(() => [])) {
    const folder = join(filesRoot(), entry.name)
    try {
      if (entry.name.startsWith('_removed-')) await rm(folder, { recursive: true, force: true })
      else if (entry.isDirectory() && !/^[_.]/.test(entry.name))
        await sweepProject(store, { project: entry.name }, join(kept, entry.name))
    } catch (error) {
      console.warn('[workspace] 处理待回收字节时出错，交给对账回收：', folder, messageOf(error))
    }
  }
}

/** The oldest go first. */
async function boundKeptBlobs(unlisted: string) {
  const blobs = []
  for await (const name of glob(`*/${BLOB_DIRECTORY}/*`, { cwd: unlisted })) {
    const status = await statusOf(join(unlisted, name))
    if (status) blobs.push({ name, size: status.size, written: status.mtimeMs })
  }
  let room = KEPT_BLOB_BYTES
  for (const { name, size } of blobs.sort((one, other) => other.written - one.written)) {
    if (size <= room) room -= size
    else await rm(join(unlisted, name))
  }
}

/** A stray file may be the user's own, put into the folder by hand: it is moved to `kept`. */
async function sweepProject(store: FileStore, scope: FileScope, kept: string) {
  const root = store.contents.folders.root(scope)
  const named = new Set((await store.index.rows(scope)).filter(row => !row.blob).map(row => row.path))
  for (const entry of await readdir(root, { recursive: true, withFileTypes: true })) {
    const file = join(entry.parentPath, entry.name)
    const path = relative(root, file).split(sep).join('/')
    if (!entry.isFile() || !isWorkspacePath(path) || named.has(path)) continue
    const status = await statusOf(file)
    if (!status || Date.now() - status.ctimeMs < BLOB_GC_GRACE_MS) continue
    await store.database.transaction(async () => {
      const row = await store.index.row(scope, path)
      if (row && !row.blob) return // written since the list was made
      await mkdir(dirname(join(kept, path)), { recursive: true, mode: 0o700 })
      await rename(file, join(kept, path))
      console.warn('[workspace] A file that no project lists is kept for 30 days in', join(kept, path))
    })
    await store.contents.folders.prune(scope, dirname(file))
  }
}
