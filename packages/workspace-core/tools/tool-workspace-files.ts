/*
 * Puts checks between tools and a project's file store, while the app's own code goes on using the
 * bare store. A write, move, copy or removal through `changed` is checked before it starts and
 * again through the store's userMutationGuard hook, where an async context tells a tool's change
 * from the user's. Writes also note the revisions they replace and let the beforeRemove hook keep
 * those files first. A second async context remembers which node files the current run wrote, so
 * that the same run may remove them.
 */
import { AsyncLocalStorage } from 'node:async_hooks'
import type { CanvasFileView } from '#contracts/agent/canvas-messages'
import type { WorkspaceMutation } from '#contracts/api/files'
import { failure, unlessMissing } from '#contracts/errors'
import { mapAsync } from '#contracts/sequential'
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
  /** After every change by a tool. */
  onChanged(tell: (project: string) => void): void
  /** Runs one execution of a tool, which may remove again the node files that it wrote itself. */
  run<Result>(operation: () => Result): Result
}

/**
 * A guard holds the views and listeners and occupies the store's userMutationGuard hook. A second
 * guard for the same store would take over that hook without knowing the views of the first.
 */
const facades = new WeakMap<WorkspaceFiles, ToolWorkspaceFiles>()

/** The one guard of a store. Asking for the guard of guarded files gives the same one. */
export function toolWorkspaceFiles<Store extends WorkspaceFiles>(store: Store) {
  if (!facades.has(store)) {
    const facade = guardWorkspaceFiles(store)
    // Registered under the guarded files too; otherwise passing those in would wrap a guard around
    // a guard.
    facades.set(store, facade).set(facade.files, facade)
  }
  return facades.get(store) as ToolWorkspaceFiles<Store>
}

export function assertToolMayRead(path: unknown) {
  if (isProtectedWorkspacePath(path)) throw failure('该文件受保护，不能读取或修改', 403)
}

function guardWorkspaceFiles(store: WorkspaceFiles): ToolWorkspaceFiles {
  const providers = new Set<FileViewProvider>()
  const listeners = new Set<(project: string) => void>()
  // One map for each run, from owner key to the revision last written. Outside of a run there is
  // no map: nothing is recorded and no file counts as the tool's own.
  const ownedRevisions = new AsyncLocalStorage<Map<string, string>>()
  /** Set while a tool's change is carried out. */
  const changing = new AsyncLocalStorage<FileScope>()

  // As a JSON array the parts cannot run into each other, whatever characters a path contains.
  const ownerKey = ({ project }: FileScope, path: string) =>
    JSON.stringify([project, store.hooks.referenceOwner?.(), path])

  function recordWrite(scope: FileScope, path: string, revision: string | null) {
    // Ownership matters just for the nodes' files, so other paths are not recorded. A later write
    // replaces the revision, and once somebody else changes the file, its revision no longer
    // matches.
    if (revision && isInternalAssetPath(path)) ownedRevisions.getStore()?.set(ownerKey(scope, path), revision)
  }

  const isCanvasFile: ToolWorkspaceFiles['isCanvasFile'] = async ({ path, mime }, project) =>
    mime !== FOLDER_MIME && store.isCanvasFile(path, project)

  async function check(scope: FileScope, ...changes: ToolFileChange[]) {
    const { project } = scope
    // All paths are tested before any page is asked, so one bad path in a batch refuses the whole
    // of it early.
    for (const { path, target = path } of changes)
      for (const end of [path, target]) {
        // before the store sees it, which has other words for this
        if (isProtectedWorkspacePath(end)) throw protectedPathFailure()
        store.path(end)
      }
    // If one provider fails, the check fails with it, and the change does not go ahead on partial
    // knowledge of the open files.
    const views = (await Promise.all([...providers].map(provider => provider(project)))).flat()
    // Read with access to the protected file, so that it appears among the entries. Without it,
    // renaming the folder "settings" would not be seen to carry settings/providers.json along.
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

  // again where a change is committed: a page may have opened the file while its bytes were prepared
  store.hooks.userMutationGuard = async (_project, change) => {
    // The hook also runs for the app's own changes. Those have no scope here and pass without the
    // rules for tools.
    const scope = changing.getStore()
    if (scope) await check(scope, ...changesOf(change))
  }

  async function changed<Reply>(scope: FileScope, changes: ToolFileChange[], change: () => Promise<Reply>) {
    await check(scope, ...changes)
    // The store must do its work inside this context, or the check at the commit would take the
    // change for the user's own. Listeners hear of it after success; a failure leaves before the
    // loop.
    const reply = await changing.run(scope, change)
    for (const tell of listeners) tell(scope.project)
    return reply
  }

  /** A write is told the revisions that it replaces. Those files are kept first, like what a tool removes. */
  async function written<Reply>(
    scope: FileScope,
    files: readonly { path: string; mime: string }[],
    write: (seen: ReadonlyMap<string, string>) => Promise<Reply>,
  ) {
    const changes = files.map(({ path, mime }) => ({
      path,
      operation: mime === FOLDER_MIME ? 'mkdir' : 'write',
    }))
    return changed(scope, changes, async () => {
      // A path where nothing lies yet gives undefined and is dropped below, so `replaced` holds
      // just what would be overwritten.
      const found = await mapAsync(files, ({ path }) => store.stat(path, scope.project).catch(unlessMissing))
      const replaced = found.filter(file => file !== undefined)
      // With nothing to replace this is 0, and without a hook it is undefined; in both cases there
      // is nothing to take back later.
      const undo =
        replaced.length &&
        (await store.hooks.beforeRemove?.(scope.project, replaced, { trash: false, path: replaced[0]!.path }))
      try {
        // The store is told the revisions from before the files were kept. If somebody saves in
        // between, the write is refused, so no text is overwritten that was not kept.
        return await write(new Map(replaced.map(({ path, revision }) => [path, revision])))
      } catch (error) {
        // The write did not happen, so the files kept for it are released before the error goes
        // on.
        if (undo) await undo()
        throw error
      }
    })
  }

  // Puts the check for the protected file before a store method that takes the path first. As the
  // wrapper is async, a refusal arrives as a rejected promise, like the store's own errors.
  const reading =
    <Rest extends unknown[], Reply>(read: (path: string, ...rest: Rest) => Promise<Reply>) =>
    async (path: string, ...rest: Rest) => {
      assertToolMayRead(path)
      return read(path, ...rest)
    }

  async function writeBytes(file: Parameters<WorkspaceFiles['writeBytes']>[0], overwrite = false) {
    const scope = await store.scope(file.project)
    const { path, revision } = file
    // With `overwrite` the revision found a moment ago counts, or undefined for a new file;
    // otherwise the caller's own revision decides.
    const reply = await written(scope, [file], seen =>
      store.writeBytes({ ...file, revision: overwrite ? seen.get(path) : revision }),
    )
    recordWrite(scope, path, reply.revision)
    return reply
  }

  async function writeStream(write: StreamedWrite) {
    const { path, overwrite, revision } = write
    // An "error" event that nobody listens for is thrown as an uncaught exception, and until the
    // store takes over nobody else may be listening.
    write.stream.on('error', () => undefined) // it may break off while it is checked
    try {
      const scope = await store.scope(write.project)
      // The store is told not to overwrite even when that is wanted. The revision seen beforehand
      // stands in for the permission, and it covers that one state of the file, not a newer one.
      const reply = await written(scope, [write], seen =>
        store.writeStream({
          ...write,
          overwrite: false,
          revision: overwrite ? seen.get(path) : revision,
          project: scope.project,
        }),
      )
      recordWrite(scope, path, reply.revision)
      return reply
    } catch (error) {
      // A refusal can come before the store has touched the stream, so it is given up here.
      abandonStream(write.stream)
      throw error
    }
  }

  // The spread comes first, so that the members below take the place of the store's. It copies own
  // properties, and the methods are called without their object, so a store has to be a plain
  // object whose functions do not use `this`.
  const files: WorkspaceFiles = {
    ...store,
    read: reading(store.read),
    locate: reading(store.locate),
    stat: reading(store.stat),
    copyTo: reading(store.copyTo),
    list: async project => (await store.list(project)).filter(entry => !isProtectedWorkspacePath(entry.path)),

    upsert: async (path, mime, bytes, project) =>
      (await writeBytes({ path, mime, bytes, project }, true)).revision,
    // Wrapped rather than passed by name, so that a second argument from a caller cannot reach
    // `overwrite`.
    writeBytes: file => writeBytes(file),
    writeStream,

    async importFiles(sources, options = {}) {
      const scope = await store.scope(options.project)
      // A source's own revision wins over the one found, since it is spread last. A path without a
      // file gets null.
      const committed = await written(scope, sources, seen =>
        store.importFiles(
          sources.map(file => ({ revision: seen.get(file.path) ?? null, ...file })),
          options,
        ),
      )
      for (const { path, revision } of committed) recordWrite(scope, path, revision)
      return committed
    },

    async mutate(mutation) {
      const scope = await store.scope(mutation.project)
      const { path, mime = '' } = mutation
      const change = () => store.mutate(mutation)
      if (mutation.operation !== 'write') return changed(scope, changesOf(mutation), change)
      // The revisions found are not handed on here: the mutation carries its own, and that one
      // decides.
      const reply = await written(scope, [{ path, mime }], change)
      recordWrite(scope, path, reply.revision)
      return reply
    },

    async removeTree(path, project, expected) {
      await check(await store.scope(project), { path, operation: 'remove' })
      return store.removeTree(path, project, expected)
    },

    async replaceTree(prefix, tree, options) {
      const writes = tree.map(({ path }) => ({ path }))
      // The folder is checked as a whole, so a canvas or an open file anywhere below it stops the
      // replacement; the new files are checked as writes besides.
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
      // Providers form a set, so a function added twice is asked once, and the first removal takes
      // it away.
      return () => void providers.delete(provider)
    },
    onChanged: tell => void listeners.add(tell),
    // The map follows the operation through its awaits. A run inside another starts with an empty
    // map and does not own what the outer one wrote.
    run: operation => ownedRevisions.run(new Map(), operation),
  }
}

/** One mutation can touch many paths. */
function changesOf(mutation: WorkspaceMutation): ToolFileChange[] {
  const { operation, path, target, revision, copies, canvasCleanup } = mutation
  // In a batch the copies alone say what is touched; the mutation's own path and target are left
  // aside.
  if (operation === 'copy' && copies) return copies.map(copy => ({ ...copy, operation }))
  if (operation === 'copy' || operation === 'rename') return [{ operation, path, target, revision }]
  // Tidying up after a canvas removes further folders, so these are checked as removals in their
  // own right.
  const folders = canvasCleanup?.directories ?? []
  return [{ operation, path, revision }, ...folders.map(folder => ({ operation: 'remove', path: folder }))]
}
