import { AsyncLocalStorage } from 'node:async_hooks'
import type { CanvasFileView } from '#contracts/agent/canvas-messages'
import type { WorkspaceMutation } from '#contracts/api/files'
import { failure } from '#contracts/errors'
import {
  isInternalAssetPath,
  isProtectedWorkspacePath,
  protectedPathFailure,
} from '#contracts/workspace/workspace-path'
import { FOLDER_MIME } from '#contracts/workspace/workspace-tree'
import { abandonStream } from '#workspace-core/contents/streamed-media'
import { fileImporter } from '#workspace-core/file-importer'
import type { FileScope } from '#workspace-core/file-scope'
import type { StreamedWrite, WorkspaceFiles } from '#workspace-core/file-types'
import { assertToolFileMutation, type ToolFileChange } from './assert-tool-mutation.ts'

/** Tells which files the pages of a project hold just now. */
export type FileViewProvider = (
  project: string,
) => readonly CanvasFileView[] | Promise<readonly CanvasFileView[]>

export type ToolWorkspaceFiles<Store extends WorkspaceFiles = WorkspaceFiles> = {
  /** The store's operations, each behind its check. */
  files: Store
  isCanvasFile(entry: { path: string; mime: string }, project?: string): Promise<boolean>
  /** Gives the function that takes the provider away again. */
  addViews(provider: FileViewProvider): () => void
  /** Runs one execution of a tool, which may remove again the node files that it wrote itself. */
  run<Result>(operation: () => Result): Result
}

const facades = new WeakMap<WorkspaceFiles, ToolWorkspaceFiles>()

/** The one guard of a store. Asking for the guard of guarded files gives the same one. */
export function toolWorkspaceFiles<Store extends WorkspaceFiles>(store: Store) {
  if (!facades.has(store)) {
    const facade = guardWorkspaceFiles(store)
    facades.set(store, facade).set(facade.files, facade)
  }
  return facades.get(store) as ToolWorkspaceFiles<Store>
}

export function assertToolMayRead(path: unknown) {
  if (isProtectedWorkspacePath(path)) throw failure('该文件受保护，不能读取或修改', 403)
}

function guardWorkspaceFiles(store: WorkspaceFiles): ToolWorkspaceFiles {
  const providers = new Set<FileViewProvider>()
  const ownedRevisions = new AsyncLocalStorage<Map<string, string>>()

  const ownerKey = ({ project }: FileScope, path: string) =>
    JSON.stringify([project, store.hooks.referenceOwner?.(), path])

  function recordWrite(scope: FileScope, path: string, revision: string | null) {
    if (revision && isInternalAssetPath(path)) ownedRevisions.getStore()?.set(ownerKey(scope, path), revision)
  }

  const isCanvasFile: ToolWorkspaceFiles['isCanvasFile'] = async ({ path, mime }, project) =>
    mime !== FOLDER_MIME && store.isCanvasFile(path, project)

  async function check(scope: FileScope, ...changes: ToolFileChange[]) {
    const { project } = scope
    for (const { path, target = path } of changes)
      for (const end of [path, target]) {
        // before the store sees it, which has other words for this
        if (isProtectedWorkspacePath(end)) throw protectedPathFailure()
        store.path(end)
      }
    const views = (await Promise.all([...providers].map(provider => provider(project)))).flat()
    const around = (path: string) => store.withProviderStoreAccess(() => store.around(path, project))
    for (const change of changes)
      await assertToolFileMutation({
        ...change,
        // of a large project only what the change can touch
        entries: [
          ...(await around(change.path)),
          ...(change.target === undefined ? [] : await around(change.target)),
        ],
        views,
        isCanvas: entry => isCanvasFile(entry, project),
        ownsWrite: (path, revision) => ownedRevisions.getStore()?.get(ownerKey(scope, path)) === revision,
      })
  }

  /** A write of one file: checked before, and remembered afterwards. */
  async function written<Reply extends { revision: string }>(
    { path, mime, project }: { path: string; mime: string; project?: string },
    write: (scope: FileScope) => Promise<Reply>,
  ) {
    const scope = await store.scope(project)
    await check(scope, { path, operation: mime === FOLDER_MIME ? 'mkdir' : 'write' })
    const reply = await write(scope)
    recordWrite(scope, path, reply.revision)
    return reply
  }

  const reading =
    <Rest extends unknown[], Reply>(read: (path: string, ...rest: Rest) => Promise<Reply>) =>
    async (path: string, ...rest: Rest) => {
      assertToolMayRead(path)
      return read(path, ...rest)
    }

  async function writeStream(write: StreamedWrite) {
    write.stream.on('error', () => undefined) // it may break off while it is checked
    try {
      return await written(write, scope =>
        store.writeStream({
          ...write,
          ...(isInternalAssetPath(write.path) && { overwrite: false, revision: null }),
          project: scope.project,
          // while the bytes were copied, a page may have opened the file
          async beforeCommit(size) {
            await check(scope, { path: write.path })
            await write.beforeCommit?.(size)
          },
        }),
      )
    } catch (error) {
      abandonStream(write.stream)
      throw error
    }
  }

  const files: WorkspaceFiles = {
    ...store,
    read: reading(store.read),
    locate: reading(store.locate),
    stat: reading(store.stat),
    copyTo: reading(store.copyTo),
    list: async project => (await store.list(project)).filter(entry => !isProtectedWorkspacePath(entry.path)),

    async upsert(path, mime, bytes, project) {
      const file = { path, mime, bytes, project }
      const { revision } = await written(file, async () =>
        isInternalAssetPath(path)
          ? store.writeBytes({ ...file, revision: null })
          : { revision: await store.upsert(path, mime, bytes, project) },
      )
      return revision
    },
    writeBytes: file => written(file, () => store.writeBytes(file)),
    writeStream,

    async importFiles(sources, options = {}) {
      const scope = await store.scope(options.project)
      await check(scope, ...sources.map(({ path }) => ({ path })))
      const incoming = sources.map(file =>
        isInternalAssetPath(file.path) ? { ...file, revision: null } : file,
      )
      const committed = await store.importFiles(incoming, {
        ...options,
        async beforeCommit(path) {
          await check(scope, { path })
          await options.beforeCommit?.(path)
        },
      })
      for (const { path, revision } of committed) recordWrite(scope, path, revision)
      return committed
    },

    async mutate(mutation) {
      const scope = await store.scope(mutation.project)
      await check(scope, ...changesOf(mutation))
      const reply = await store.mutate(mutation)
      if (mutation.operation === 'write') recordWrite(scope, mutation.path, reply.revision)
      return reply
    },

    async removeTree(path, project, expected) {
      await check(await store.scope(project), { path, operation: 'remove' })
      return store.removeTree(path, project, expected)
    },

    async replaceTree(prefix, tree, options) {
      const writes = tree.map(({ path }) => ({ path }))
      await check(await store.scope(options?.project), { path: prefix, operation: 'replace' }, ...writes)
      return store.replaceTree(prefix, tree, options)
    },

    // The desktop's store has this short form of a streamed write, which would go past ours.
    ...('importFile' in store && { importFile: fileImporter(writeStream) }),
  }

  return {
    files,
    isCanvasFile,
    addViews(provider) {
      providers.add(provider)
      return () => void providers.delete(provider)
    },
    run: operation => ownedRevisions.run(new Map(), operation),
  }
}

/** One mutation can touch many paths. */
function changesOf(mutation: WorkspaceMutation): ToolFileChange[] {
  const { operation, path, target, revision, copies, canvasCleanup } = mutation
  if (operation === 'copy' && copies) return copies.map(copy => ({ ...copy, operation }))
  if (operation === 'copy' || operation === 'rename') return [{ operation, path, target, revision }]
  const folders = canvasCleanup?.directories ?? []
  return [{ operation, path, revision }, ...folders.map(folder => ({ operation: 'remove', path: folder }))]
}
