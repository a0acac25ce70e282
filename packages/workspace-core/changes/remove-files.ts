/*
 * Deletes what a user asks for, a tree named by the app, or a whole project. Each removal collects
 * index rows and, within a database transaction, drops them from the index and releases their
 * contents. A user's removal is planned twice: once before the host may take a backup, and again
 * in the transaction, where a different outcome stops it. Closing a project puts it in a set kept
 * by the store, from which the returned function or the project's removal takes it out.
 */
import type { MutationReply, PathRevision, WorkspaceMutation } from '#contracts/api/files'
import { failure, messageOf } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { recordOf } from '#contracts/json'
import { mayBeCanvas } from '#contracts/workspace/project-layout'
import { isProtectedWorkspacePath, isWithin, isWorkspacePath } from '#contracts/workspace/workspace-path'
import { assertCanvasCleanupSafe, canvasCleanupDocument } from '#creative-core/canvas-cleanup'
import { DEFAULT_PROJECT_ID } from '#runtime-core/http/request-project'
import { LOCAL_USER } from '#runtime-core/local-user'
import type { FileRow } from '#workspace-core/file-index'
import { isFolder } from '#workspace-core/file-index'
import { filesRevision } from '#workspace-core/file-reader'
import type { FileScope } from '#workspace-core/file-scope'
import type { FileStore } from '#workspace-core/file-store'
import { CHANGED_ELSEWHERE, sourceTree } from './move-trees.ts'

/** Removes a file or folder, and with a canvas the asset folders that only it used. */
export async function removeFiles(
  store: FileStore,
  scope: FileScope,
  mutation: WorkspaceMutation,
): Promise<MutationReply> {
  const { path, recursive = true, trash = false, discard } = mutation
  // Defaults replace only undefined, so null or the string "false" is refused here and isn't taken
  // for a yes or no.
  if (typeof recursive !== 'boolean' || typeof trash !== 'boolean') throw failure('删除选项无效')
  const cleanup = readCleanup(mutation.canvasCleanup)
  // Holds the state for which the cleanup was last found harmless. A state is a JSON array, so it
  // never equals the empty string and the first plan does the full check.
  let cleanupChecked = ''

  // Works out the rows to delete, without deleting any. It runs again for each `assertCurrent`, so
  // it must stay free of side effects other than `cleanupChecked`.
  const plan = async () => {
    const tree = await sourceTree(store, scope, mutation)
    await store.use.assertUnused(scope, path, { kind: 'remove', byUser: trash })
    // The tree may hold the row of the folder itself, so an empty folder still goes without
    // `recursive`; `notes` together with `notes/a.md` is refused.
    if (!recursive && tree.some(row => row.path !== path)) throw failure('目录内仍有文件，未删除', 409)
    if (!cleanup?.directories.length) return tree
    const rows = await store.index.rows(scope)
    const active = (await store.hooks.canvasCleanupReferences?.(scope.project)) ?? []
    // Reading every canvas and document takes long; while nothing changes, what was found stays true.
    const state = JSON.stringify([await assertListUnchanged(store, scope, cleanup.filesRevision), active])
    // The state covers both the list revision and the active paths, so a task that starts in
    // between forces a new check even when no file changed.
    if (state !== cleanupChecked)
      await assertCleanupSafe(store, scope, cleanup.directories, tree, rows, active)
    cleanupChecked = state
    const goes = (row: FileRow) => cleanup.directories.some(directory => isWithin(row.path, directory))
    // Keyed by path, so a row that is in the tree and also below a cleaned folder counts once.
    // Removing `one.json` with `assets/a` may give `one.json` and `assets/a/x.png`.
    return [...new Map([...tree, ...rows.filter(goes)].map(row => [row.path, row])).values()]
  }

  const rows = await plan()
  // Also handed to the `beforeRemove` hook, which can ask whether the plan still holds while it
  // does its work.
  const assertCurrent = async () => {
    if (!sameRows(rows, await plan())) throw failure(CHANGED_ELSEWHERE, 409)
  }
  // With `discard` the hook isn't called, so there is nothing to undo if the removal fails.
  const undo = discard
    ? undefined
    : await store.hooks.beforeRemove?.(scope.project, rows, { trash, path, assertCurrent })
  try {
    await store.database.transaction(async () => {
      await store.hooks.userMutationGuard?.(scope.project, mutation)
      // Each asset folder is shown to the guard as a removal of its own, so the host can refuse it
      // just like the canvas.
      for (const directory of cleanup?.directories ?? []) {
        const change = { operation: 'remove', path: directory } as const
        await store.hooks.userMutationGuard?.(scope.project, change)
      }
      // Comes after the guards, so that a change made while they were awaited is noticed before
      // any row goes.
      await assertCurrent()
      await dropRows(store, scope, rows)
    })
  } catch (error) {
    // A failing undo is only logged; otherwise it would hide the error that stopped the removal.
    try {
      await undo?.()
    } catch (leftover) {
      console.warn('[workspace] 删除失败后的备份清理未完成', messageOf(leftover))
    }
    throw error
  }
  return { revision: null }
}

/** Removes a tree for the app's own features: nothing is asked and no copy is kept. */
export async function removeTree(store: FileStore, scope: FileScope, path: string, expected?: PathRevision) {
  store.index.path(path)
  if (expected && !isWithin(expected.path, path)) throw failure('删除校验路径不属于目标目录')
  return store.database.transaction(async () => {
    const rows = await store.index.tree(scope, path)
    // Compares just the one named file; the rest of the tree goes as it stands now. Since this
    // precedes the next check, an empty tree gives 409 with `expected` and 404 without.
    if (expected && !rows.some(row => row.path === expected.path && row.revision === expected.revision))
      throw failure('技能文件已发生变化，请重新确认后再删除', 409)
    if (!rows.length) throw failure('文件不存在', 404)
    await dropRows(store, scope, rows)
    return { removed: rows.length }
  })
}

/**
 * Lets no more files into a project that is about to be removed, provided that it is still as the caller knows it.
 * Gives the function that lets them in again.
 */
export async function closeProject(store: FileStore, scope: FileScope, expected: string) {
  const { closed } = store.contents.folders
  // Comparing and closing share one transaction, so the list that was compared is the one that
  // gets closed.
  await store.database.transaction(async () => {
    if (filesRevision(scope, await store.reader.list(scope)) !== expected)
      throw failure('目录内文件已更新，操作未执行，请重新选择后操作', 409)
    closed.add(scope.project)
  })
  // A caller that gives up on the removal has to call this, or the project stays closed.
  return () => void closed.delete(scope.project)
}

/** Removes a project; the default one stays, empty. The providers' settings outlive their project's files. */
export async function removeProject(store: FileStore, scope: FileScope, { preserveDefault = false } = {}) {
  const { project } = scope
  const isDefault = project === DEFAULT_PROJECT_ID
  if (isDefault && !preserveDefault) throw failure('默认项目不能删除')
  return store.database.transaction(async () => {
    store.contents.folders.closed.delete(project)
    await store.contents.folders.assertProject(scope)
    await store.hooks.beforeProjectRemoval?.(project)
    // When the provider settings live in this project, its protected rows keep their index entries
    // and contents, and aren't counted in the result.
    const keepProviders = store.hooks.providerProject?.() === project
    const all = await store.index.rows(scope)
    const rows = all.filter(row => !(keepProviders && isProtectedWorkspacePath(row.path)))
    await store.index.remove(
      scope,
      rows.map(row => row.path),
    )
    // Both statements take the same two parameters in the same order, so a single call serves
    // either case.
    const sql = isDefault
      ? "UPDATE projects SET last_opened_at = NULL, name = '' WHERE user_id = ? AND id = ?"
      : 'DELETE FROM projects WHERE user_id = ? AND id = ?'
    await store.database.run(sql, LOCAL_USER, project)
    await store.database.run(
      'DELETE FROM workspace_state WHERE user_id = ? AND project_id = ?',
      LOCAL_USER,
      project,
    )
    await store.contents.release(scope, rows)
    return { rows: rows.length, bytes: rows.reduce((sum, row) => sum + row.size, 0) }
  })
}

/**
 * Opens no transaction itself; both callers are already in one, so the index and the contents
 * change together.
 */
async function dropRows(store: FileStore, scope: FileScope, rows: readonly FileRow[]) {
  await store.index.remove(
    scope,
    rows.map(row => row.path),
  )
  await store.contents.release(scope, rows)
}

/**
 * Ignores order. With distinct paths, equal length and a match for each row of `one` mean the same
 * set: a changed revision, a new file or a missing one all give false.
 */
function sameRows(one: readonly FileRow[], other: readonly FileRow[]) {
  const known = new Map(other.map(row => [row.path, row.revision]))
  return one.length === other.length && one.every(row => known.get(row.path) === row.revision)
}

function readCleanup(cleanup: unknown) {
  if (cleanup === undefined) return undefined
  const { directories, filesRevision } = recordOf(cleanup)
  if (!Array.isArray(directories) || !/^[\da-f]{64}$/.test(String(filesRevision)))
    throw failure('画布素材清理数据无效')
  // Exactly one level below `assets`: `assets/a` passes, while `assets` and `assets/a/b` don't.
  const valid = (entry: unknown) => isWorkspacePath(entry) && /^assets\/[^/]+$/.test(entry)
  if (!directories.every(valid) || new Set(directories).size !== directories.length)
    throw failure('画布素材清理目录无效')
  return { directories: directories as string[], filesRevision: String(filesRevision) }
}

/**
 * Gives the revision back so that the plan can use it as part of its state.
 */
async function assertListUnchanged({ reader }: FileStore, scope: FileScope, expected: string) {
  const current = filesRevision(scope, await reader.list(scope))
  if (current !== expected) throw failure('项目文件已更新，画布与素材均未删除，请重新操作', 409)
  return current
}

async function assertCleanupSafe(
  store: FileStore,
  scope: FileScope,
  directories: string[],
  removed: readonly FileRow[],
  files: readonly FileRow[],
  activePaths: string[],
) {
  // The path only narrows the choice; the content decides below whether a file counts as a canvas.
  const candidates = files.filter(row => !isFolder(row) && mayBeCanvas(row.path))
  const canvases = []
  for (const { path } of candidates) {
    // A canvas that can't be read might still use the folders, so one failed read refuses the
    // whole removal.
    const { bytes } = await store.reader.read(scope, path).catch(cause => {
      throw failure(msg`无法确认画布 ${path} 的文件引用，画布与素材均未删除`, 409, { cause })
    })
    const document = canvasCleanupDocument(bytes, path)
    if (document) canvases.push(document)
  }
  await assertCanvasCleanupSafe({
    directories,
    removedFiles: new Set(removed.map(row => row.path)),
    canvases,
    files,
    scope: store.use.referenceScope(scope),
    // Invalid UTF-8 throws here; replacement characters could otherwise hide a reference.
    readText: async (path: string) =>
      new TextDecoder('utf-8', { fatal: true }).decode((await store.reader.read(scope, path)).bytes),
    activePaths,
  })
}
