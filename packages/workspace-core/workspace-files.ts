/*
 * Puts the workspace's file operations together over one store, made from the database and the
 * hooks. Reads go from a project's scope to the reader; writes become incoming files with a path,
 * a type and an expected revision, which writeFiles stores. That revision decides about
 * overwriting: undefined replaces whatever is there, null wants a free path, and a string must
 * match the current one. Mutations from pages and agents pass through mutate, which picks the
 * handler by operation.
 */
import { createReadStream } from 'node:fs'
import type { MutationReply, WorkspaceMutation } from '#contracts/api/files'
import { failure } from '#contracts/errors'
import { mayBeCanvas } from '#contracts/workspace/project-layout'
import { hasCanvasMarker } from '#creative-core/canvas-document'
import type { SqliteDatabase } from '#runtime-core/sqlite-database'
import type { FileScope } from './file-scope.ts'
import { createFileStore, type FileStore } from './file-store.ts'
import { WORKSPACE_FILE_MAX_BYTES } from './file-types.ts'
import type { WorkspaceFiles, WorkspaceHooks } from './file-types.ts'
import { CHANGED_ELSEWHERE, copyTrees, renameTree } from './changes/move-trees.ts'
import { closeProject, removeFiles, removeProject, removeTree } from './changes/remove-files.ts'
import { replaceTree } from './changes/replace-tree.ts'
import { saveCanvas } from './changes/save-canvas.ts'
import { abandonStream } from './contents/streamed-media.ts'
import { sweepFiles } from './contents/sweep-files.ts'
import { cleanMime, fileOfBytes, writeFiles, type IncomingFile } from './changes/write-files.ts'

type Change = (store: FileStore, scope: FileScope, mutation: WorkspaceMutation) => Promise<MutationReply>

/**
 * The Record type makes the compiler ask for a handler when an operation is added to
 * WorkspaceMutation.
 */
const changes: Record<WorkspaceMutation['operation'], Change> = {
  saveCanvas,
  write: writeText,
  keep: keepCopy,
  remove: removeFiles,
  rename: renameTree,
  copy: copyTrees,
}

/** Opens the files of all projects that the database knows. */
export function createWorkspaceFiles(database: SqliteDatabase, hooks: WorkspaceHooks = {}): WorkspaceFiles {
  const store = createFileStore(database, hooks)
  const { index, reader } = store
  const scopeOf = (project?: string) => index.scope(project)

  return {
    hooks,
    path: path => index.path(path),
    scope: scopeOf,
    withProviderStoreAccess: work => index.providerAccess.run(work),
    withPluginAccess: work => index.pluginAccess.run(work),

    locate: async (path, project) => reader.locate(await scopeOf(project), path),
    read: async (path, project) => reader.read(await scopeOf(project), path),
    async stat(path, project) {
      const { mime, size, revision, updated_at } = await reader.row(await scopeOf(project), path)
      return { path, mime, size, revision, updated_at }
    },
    list: async project => reader.list(await scopeOf(project)),
    // Rows come straight from the index here, so those that the caller may not see are filtered
    // out at this point.
    around: async (path, project) =>
      (await index.around(await scopeOf(project), path)).filter(row => index.isVisible(row.path)),
    listSnapshot: async project => reader.snapshot(await scopeOf(project)),
    fileCounts: () => reader.fileCounts(),
    // whoever looks for canvases asks of every file, and finding the project takes its time
    isCanvasFile: async (path, project) =>
      mayBeCanvas(path) && reader.isCanvasFile(await scopeOf(project), path),
    copyTo: async (path, destination, project) => reader.copyTo(await scopeOf(project), path, destination),

    async upsert(path, mime, bytes, project) {
      // With an undefined revision the write replaces any present content unasked. Callers that
      // must not lose somebody's change use writeBytes or writeStream.
      const file = fileOfBytes(index.path(path), mime, undefined, bytes)
      const scope = await scopeOf(project)
      const [written] = await writeFiles(store, scope, [file], { conflict: CHANGED_ELSEWHERE })
      return written!.revision
    },

    // A revision left out becomes null, so without one only a new file can be written.
    async writeBytes({ path, mime, bytes, revision = null, project }) {
      const file = fileOfBytes(index.path(path), cleanMime(mime), revision, bytes)
      const scope = await scopeOf(project)
      const [written] = await writeFiles(store, scope, [file], { conflict: CHANGED_ELSEWHERE })
      return { revision: written!.revision }
    },

    async writeStream({ stream, signal, maxBytes, overwrite, revision = null, ...write }) {
      stream.on('error', () => undefined) // it may break off before anybody reads it
      try {
        const mime = cleanMime(write.mime)
        // The bytes are not read yet: stage runs within writeFiles, which hands it the staging
        // area. Only overwrite gives up the revision check; otherwise a missing revision means a
        // new file.
        const file: IncomingFile = {
          path: index.path(write.path),
          mime,
          revision: overwrite ? undefined : revision,
          stage: staging => staging.stream(stream, { signal, maxBytes }),
          naming: write,
        }
        const [written] = await writeFiles(store, await scopeOf(write.project), [file], {
          signal,
          conflict: '文件已更新，请重新打开后再保存。',
          beforeCommit: (_file, size) => write.beforeCommit?.(size),
          onFileCommit: (_file, committed) => write.onFileCommit?.({ ...committed, mime }),
        })
        const { path: _path, ...result } = written!
        return result
      } catch (error) {
        // Also reached when the type, path or project is refused before anybody has read the
        // stream, so the source is not left hanging.
        abandonStream(stream)
        throw error
      }
    },

    async importFiles(files, options = {}) {
      const { project, signal, maxBytes = WORKSPACE_FILE_MAX_BYTES, beforeCommit, onFileCommit } = options
      const scope = await scopeOf(project)
      const paths = new Set<string>()
      const incoming = []
      for (const source of files) {
        const path = index.path(source.path)
        const mime = cleanMime(source.mime)
        if (mime === 'inode/directory' || paths.has(path.toLowerCase()))
          throw failure('媒体输出路径重复或不是普通文件')
        // Compared in lower case, so A.png and a.png in one import count as the same path and are
        // refused.
        paths.add(path.toLowerCase())
        // The default applies to undefined only: an explicit null still demands a new file.
        // Otherwise the revision of this moment is noted, and a change made before the commit
        // leads to a refusal instead of being overwritten.
        const { revision = (await index.row(scope, path))?.revision ?? null } = source
        if (revision !== null && typeof revision !== 'string') throw failure('媒体输出修订号无效')
        incoming.push({
          path,
          mime,
          revision,
          // A spent source is moved into place, so the caller must not need it afterwards; another
          // is copied by stream. The stream is opened within stage, so a refusal in this loop
          // leaves no file open.
          stage: staging =>
            source.spent
              ? staging.move(source.source)
              : staging.stream(createReadStream(source.source), { signal, maxBytes }),
          naming: source,
          source,
        } satisfies IncomingFile & { source: typeof source })
      }
      // All files go in one call, which lets them be stored together or not at all.
      return writeFiles(store, scope, incoming, {
        signal,
        conflict: '媒体输出文件已更新，本次结果未覆盖现有文件',
        beforeCommit: file => beforeCommit?.(file.path),
        onFileCommit: (file, committed, created) => onFileCommit?.(file.source, committed, created),
      })
    },

    async mutate(mutation) {
      index.path(mutation?.path)
      // A plain lookup would also find inherited names: 'constructor' would give a function that
      // is no handler.
      const change = Object.hasOwn(changes, mutation.operation) ? changes[mutation.operation] : undefined
      if (!change) throw failure('文件操作无效')
      return change(store, await scopeOf(mutation.project), mutation)
    },

    removeTree: async (path, project, expected) => removeTree(store, await scopeOf(project), path, expected),
    replaceTree: async (prefix, files, { expected = [], project } = {}) =>
      replaceTree(store, await scopeOf(project), prefix, files, expected),
    closeProject: async (project, revision) => closeProject(store, await scopeOf(project), revision),
    removeProject: async (project, options) => removeProject(store, await scopeOf(project), options),

    // Writes made by the work join one transaction, so an error thrown at its end undoes the
    // earlier ones too.
    withDeferredBytes: work => database.transaction(work),
    sweep: () => sweepFiles(store),
    sweepReplaced: () => store.contents.blobs.sweepReplaced(),
  }
}

/** A page's text or small file. Canvases are only stored through their merge, or somebody's work would be lost. */
async function writeText(store: FileStore, scope: FileScope, mutation: WorkspaceMutation) {
  const { path, revision, content, encoding } = mutation
  // A canvas text is refused only where a file already exists, since there is nothing to merge
  // with at a free path.
  if (encoding === 'text' && mayBeCanvas(path) && isCanvasText(content)) {
    if (await store.index.row(scope, path))
      throw failure('画布保存已升级，请先保留本页内容再刷新页面；在线内容未被覆盖', 409)
  }
  // Undefined would mean overwriting further down, so a page that names no revision is refused.
  // Null passes and stands for a new file.
  if (revision === undefined) throw failure(CHANGED_ELSEWHERE, 409)
  if (typeof content !== 'string' || (encoding !== 'text' && encoding !== 'base64'))
    throw failure('文件内容无效')
  const bytes = Buffer.from(content, encoding === 'text' ? 'utf8' : 'base64')
  const file = fileOfBytes(path, cleanMime(mutation.mime), revision, bytes)
  const [written] = await writeFiles(store, scope, [file], { conflict: CHANGED_ELSEWHERE, mutation })
  return { revision: written!.revision }
}

/** Before an agent writes over what the user has written. */
async function keepCopy({ reader, hooks }: FileStore, scope: FileScope, { path }: WorkspaceMutation) {
  const row = await reader.row(scope, path)
  await hooks.beforeRemove?.(scope.project, [row], { trash: false, path })
  return { revision: row.revision }
}

function isCanvasText(content: unknown) {
  try {
    // Runs before the content's type is checked. Undefined becomes the text 'undefined', which is
    // no JSON and so no canvas.
    return hasCanvasMarker(JSON.parse(String(content)))
  } catch {
    return false // any other text
  }
}
