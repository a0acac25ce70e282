import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { FileStore } from '#workspace-core/file-store'
import { filesRoot } from '#workspace-core/media-root'
import { storePlainFiles } from './plain-files.ts'

/** Clears away what crashes, failed clean-ups and earlier versions left. Files that aren't ours stay where they are. */
export async function sweepFiles(store: FileStore) {
  await storePlainFiles(store)
  await store.contents.blobs.sweep()
  for (const name of await readdir(filesRoot()).catch(() => []))
    if (name.startsWith('_removed-')) await rm(join(filesRoot(), name), { recursive: true, force: true })
}
