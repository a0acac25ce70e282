/*
 * Exchanges the files below a folder for a new set in one transaction. Paths and sizes are checked
 * and the contents staged beforehand, so a bad set is refused before the index is touched. The
 * transaction then compares what is present with what the caller saw, adopts the staged contents,
 * swaps the rows and releases the old contents.
 */
import type { PathRevision } from '#contracts/api/files'
import { failure } from '#contracts/errors'
import { isWithin } from '#contracts/workspace/workspace-path'
import type { StagedFile } from '#workspace-core/contents/streamed-media'
import { isFolder } from '#workspace-core/file-index'
import type { FileScope } from '#workspace-core/file-scope'
import type { FileStore } from '#workspace-core/file-store'
import { assertFileSize, cleanMime, hasFileAbove } from './write-files.ts'

export type TreeFile = { path: string; mime: string; bytes: Uint8Array }

/** Replaces everything below a folder at once, so that nobody sees half of an installed set of files. */
export async function replaceTree(
  store: FileStore,
  scope: FileScope,
  prefix: string,
  files: readonly TreeFile[],
  expected: readonly PathRevision[],
) {
  store.index.path(prefix)
  if (!files.length) throw failure('没有可安装的文件')
  assertDistinct(prefix, files)
  for (const file of files) {
    store.index.path(file.path)
    assertFileSize(file.bytes)
  }
  await store.contents.folders.assertProject(scope)

  await using staging = await store.contents.blobs.staging()
  const contents: StagedFile[] = []
  // Kept in the order of `files`, because the rows below find their content by index.
  for (const file of files) contents.push(await staging.bytes(file.bytes))
  return await store.database.transaction(async () => {
    const above = await store.index.row(scope, prefix)
    if ((above && !isFolder(above)) || (await hasFileAbove(store, scope, prefix)))
      throw failure('技能目录被其他文件占用', 409)
    const present = await store.index.tree(scope, prefix)
    const known = new Map(expected.map(entry => [entry.path, entry.revision]))
    // An empty `expected` therefore means a first install: two files present against none expected
    // is refused.
    if (present.length !== expected.length || present.some(row => known.get(row.path) !== row.revision))
      throw failure('技能文件已发生变化，请重新确认后再安装', 409)

    await store.contents.blobs.adopt(contents)
    await store.index.remove(
      scope,
      present.map(row => row.path),
    )
    for (const [index, { path, mime }] of files.entries()) {
      const { size, sha256 } = contents[index]!
      // Files get a new revision even if their content is the same as before.
      const revision = crypto.randomUUID()
      await store.index.put(scope, { path, mime: cleanMime(mime), revision, size, blob: sha256 })
    }
    await store.contents.release(scope, present, 'replaced')
    return { files: files.length }
  })
}

/** No two files that some disk would take for one, and none where another needs a folder. */
function assertDistinct(prefix: string, files: readonly TreeFile[]) {
  // Lower case makes `skills/x/A` and `skills/x/a` equal, so the set below comes out smaller than
  // the list.
  const paths = files.map(file => file.path.toLowerCase()).sort()
  const inside = files.every(file => file.path !== prefix && isWithin(file.path, prefix))
  const taken = new Set(paths)
  // Looks up each parent: for `skills/x/a/b` that is `skills/x/a`, `skills/x`, then `skills`. A
  // hit means that a file stands where a folder is needed.
  const nested = paths.some(path => {
    for (let cut = path.lastIndexOf('/'); cut > 0; cut = path.lastIndexOf('/', cut - 1))
      if (taken.has(path.slice(0, cut))) return true
    return false
  })
  if (!inside || taken.size !== paths.length || nested) throw failure('文件更新路径冲突')
}
