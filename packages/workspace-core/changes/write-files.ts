import type { WorkspaceMutation } from '#contracts/api/files'
import { failure } from '#contracts/errors'
import { MIME_TYPE } from '#contracts/media/media-formats'
import { mayBeCanvas } from '#contracts/workspace/project-layout'
import { FOLDER_MIME } from '#contracts/workspace/workspace-tree'
import type { Staging } from '#workspace-core/contents/staging'
import type { StagedFile } from '#workspace-core/contents/streamed-media'
import type { FileRow } from '#workspace-core/file-index'
import { isFolder } from '#workspace-core/file-index'
import type { FileScope } from '#workspace-core/file-scope'
import type { FileStore } from '#workspace-core/file-store'
import { WORKSPACE_FILE_MAX_BYTES } from '#workspace-core/file-types'
import type { AssetNaming, CommittedFile } from '#workspace-core/file-types'

/** A file on its way into the project. */
export type IncomingFile = {
  path: string
  mime: string
  /** What must stand at the path when the file arrives: a revision, null for nothing, undefined for whatever. */
  revision: string | null | undefined
  /** Copies, hashes and flushes the content; not called for folders. */
  stage(staging: Staging): Promise<StagedFile>
  naming?: AssetNaming
}

export type WriteOptions<File extends IncomingFile> = {
  signal?: AbortSignal
  /** What a writer hears whose file has changed meanwhile. */
  conflict: string
  /** What the host's guard is shown, when the page asked for the write. */
  mutation?: WorkspaceMutation
  beforeCommit?(file: File, size: number): unknown
  onFileCommit?(file: File, committed: CommittedFile, created: boolean): unknown
}

/**
 * Writes all files or none. Every check runs twice: before the contents are prepared, so that a refusal is quick, and
 * in the transaction, which then only changes names and rows.
 */
export async function writeFiles<File extends IncomingFile>(
  store: FileStore,
  scope: FileScope,
  files: readonly File[],
  { signal, conflict, mutation, beforeCommit, onFileCommit }: WriteOptions<File>,
) {
  const check = async ({ path, mime, revision }: File) => {
    const row = await store.index.row(scope, path)
    if (revision !== undefined && revision !== (row?.revision ?? null)) throw failure(conflict, 409)
    await assertWriteTarget(store, scope, path, mime, row)
    return row
  }
  await store.contents.folders.assertProject(scope)
  for (const file of files) await check(file)

  await using staging = await store.contents.blobs.staging()
  const contents = new Map<File, StagedFile>()
  for (const file of files) {
    signal?.throwIfAborted()
    if (!isFolder(file)) contents.set(file, await file.stage(staging))
  }
  return await store.database.transaction(async () => {
    const committed: CommittedFile[] = []
    for (const file of files) {
      signal?.throwIfAborted()
      const content = contents.get(file)
      await beforeCommit?.(file, content?.size ?? 0)
      const change = mutation ?? { operation: 'write', path: file.path }
      await store.hooks.userMutationGuard?.(scope.project, change)
      const row = await check(file)
      const written = await putFile(store, scope, file, content, row)
      await onFileCommit?.(file, written, !row)
      committed.push(written)
    }
    return committed
  })
}

export function fileOfBytes(
  path: string,
  mime: string,
  revision: IncomingFile['revision'],
  bytes: Uint8Array,
): IncomingFile {
  assertFileSize(bytes)
  return { path, mime, revision, stage: staging => staging.bytes(bytes) }
}

/** A media type as it is stored. */
export function cleanMime(mime: unknown, fallback = 'application/octet-stream') {
  return typeof mime === 'string' && MIME_TYPE.test(mime) ? mime : fallback
}

export function assertFileSize({ byteLength }: { byteLength: number }) {
  if (byteLength > WORKSPACE_FILE_MAX_BYTES) throw failure('单个文件不能超过 200MB', 413)
}

/** Whether something that is no folder stands where the path needs one. */
export async function hasFileAbove({ index }: FileStore, scope: FileScope, path: string) {
  for (let cut = path.indexOf('/'); cut > 0; cut = path.indexOf('/', cut + 1)) {
    const parent = await index.row(scope, path.slice(0, cut))
    if (parent && !isFolder(parent)) return true
  }
  return false
}

/** A file never replaces a folder, nor the other way round, nor a picture that others use in place. */
async function assertWriteTarget(
  store: FileStore,
  scope: FileScope,
  path: string,
  mime: string,
  row?: FileRow,
) {
  const folder = mime === FOLDER_MIME
  if (row && isFolder(row) !== folder) throw failure('文件和目录不能互相覆盖，请选择其他路径', 409)
  if (await hasFileAbove(store, scope, path)) throw failure('父路径不是目录，请选择其他路径', 409)
  if (folder) return
  if ((await store.index.tree(scope, path)).some(other => other.path !== path))
    throw failure('目标路径下已有文件，不能替换成普通文件', 409)
  // a canvas whose content is gone is known by its place
  if (row && !(await store.reader.isCanvasFile(scope, path).catch(() => mayBeCanvas(path))))
    await store.use.assertUnused(scope, path, { kind: 'overwrite', mime: row.mime })
}

async function putFile(
  { database, index, contents, hooks }: FileStore,
  scope: FileScope,
  { path, mime, naming }: IncomingFile,
  content: StagedFile | undefined,
  row: FileRow | undefined,
) {
  await contents.folders.assertProject(scope)
  if (content) await contents.blobs.adopt([content])
  const blob = content?.sha256 ?? null
  const revision = crypto.randomUUID()
  const size = content?.size ?? 0
  await index.put(scope, { path, mime, revision, size, blob })
  if (row && content && row.blob !== blob) await contents.release(scope, [row], 'replaced')
  const file = { path, mime, created: !row, naming }
  await hooks.indexed?.(scope.project, [file], { kind: 'write' })
  if (!row) database.afterCommit(() => hooks.arrived?.(scope.project))
  return { path, revision, size, sha256: content?.sha256 ?? '' }
}
