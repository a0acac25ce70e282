/*
 * Keeps open documents and the project's files consistent while files are moved, deleted, copied,
 * created or rewritten. A change that affects open documents has three stages: their tabs are
 * saved and closed, the change runs, and the tabs reopen where their files are then. The revision
 * list of a change is renewed after that save, because the save itself can alter revisions. The
 * fromTree count tells coordinateWorkspaceFiles whether a change began in fileAction, in which
 * case changed() isn't called.
 */
import type { SerializedDockview } from 'dockview-vue'
import { failure } from '#contracts/errors'
import { isRecord } from '#contracts/json'
import { isAppFile, mayBeLeft, nodeFolder } from '#contracts/workspace/project-layout'
import { assertProjectAssetPath, isWithin } from '#contracts/workspace/workspace-path'
import type { PathRevision } from '#renderer/files'
import { showDocumentError } from './document-error.ts'
import type { FileMutation } from './document-host.ts'
import { beginWork, type DocumentScope } from './document-scope.ts'
import { notUtf8, readFileText, writeFileText, writeNewFile } from './editing/file-text.ts'
import { fileSelection, normalizeDocumentPath, pathOf, rebaseSelection } from './resources.ts'
import { recordOf, type DocumentTabs, type TabRecord } from './tabs/document-tabs.ts'
import { applyLayout } from './tabs/stored-layout.ts'

export type FileAction = 'create' | 'mkdir' | 'openWith' | 'delete' | 'copy' | 'move'
export type FileActionItem = {
  path: string
  name: string
  type: string
  nodeId?: string
  sourceEntries?: PathRevision[]
}
export type FileCoordination = ReturnType<typeof createFileCoordination>

/** Keeps the tabs and the project's files in step. `changed`: files may have moved or gone, and not by the tree's doing. */
export function createFileCoordination(scope: DocumentScope, tabs: DocumentTabs, changed: () => void) {
  const { files, host, revisions, signal } = scope
  // A count and not a flag, because mutations can overlap: when the first of two ends, 1 is left
  // and the other still counts as the tree's own.
  let fromTree = 0

  /** Puts in the revisions that documents have written themselves since the list was read. */
  const adoptMutationEntries = (entries: readonly PathRevision[]) =>
    entries.map(({ path, revision }) => ({ path, revision: revisions.resolve(revision) }))

  /** Saves and closes the tabs at and under a path. Where one can't be saved, all stay. */
  async function detachDocuments(mutation: FileMutation, nodeId?: string) {
    // With a nodeId, only that node's documents are taken, so the editors of other nodes in the
    // same canvas stay open.
    const affected = tabs.all().filter(({ document: { context } }) => {
      return isWithin(context.resource.path, mutation.path) && (!nodeId || context.resource.nodeId === nodeId)
    })
    // Saving comes before any tab is closed, so a rejection here leaves them all open.
    await tabs.flushSave(affected.map(({ document }) => document))
    if (affected.length) await assertFree(mutation)
    // The layout must be read before the loop below closes tabs, or their places would be gone
    // from it.
    const layout = tabs.dock.value?.toJSON()
    const isActive = (tab: unknown) => Number(tab === tabs.active.value)
    // The active tab goes last, and reattach opens in this order. The sort is stable, so with A
    // active, A, B, C becomes B, C, A.
    const records = affected.toSorted((one, other) => isActive(one) - isActive(other)).map(recordOf)
    // The save above may have given files new revisions. They are written into the caller's own
    // mutation object; a mutation without a list stays without one.
    mutation.sourceEntries &&= adoptMutationEntries(mutation.sourceEntries)
    for (const { id } of affected) await tabs.closeTab(id, { reopenable: false })
    return { records, layout }
  }

  /** The store would refuse it as well, but a tab that has been closed by then can undo nothing any more. */
  async function assertFree({ target }: FileMutation) {
    // A deletion has no target, so nothing can be in its way.
    if (target === undefined) return
    const { entries } = await files.list('', signal)
    // Besides the target itself, anything under it counts as taken.
    if (entries.some(({ path }) => isWithin(path, target))) throw failure('目标文件已存在', 409)
  }

  /** Under new ids, in the splits that they had. */
  async function reattach(records: TabRecord[], layout?: SerializedDockview) {
    const ids = new Map(records.map(({ id }) => [id, `document:${crypto.randomUUID()}`]))
    // One tab after another, to keep the order of the records. One that can't be opened is
    // reported, and the next is still tried.
    for (const { selection, id, ...how } of records)
      await tabs.openSelection(selection, { ...how, id: ids.get(id) }).catch(showDocumentError)
    // The saved layout still names the old ids, so they are exchanged for the new ones before it
    // is applied.
    if (records.length && layout && !signal.aborted) applyLayout(tabs, renamed(layout, ids) as typeof layout)
  }

  async function coordinateWorkspaceFiles(
    mutation: FileMutation,
    run: () => Promise<void>,
    own?: AbortSignal,
  ) {
    const { step } = beginWork(scope, own)
    const { path, target } = mutation
    // Gives a list of one or none, for flatMap: after a move the record points to the new path,
    // after a deletion it drops out.
    const moved = (record: TabRecord) =>
      target === undefined ? [] : [{ ...record, selection: rebaseSelection(record.selection, path, target) }]
    // Stands before the try: if saving or the check of the target rejects, no tab has been closed
    // yet and there is nothing to reopen.
    const { records, layout } = await detachDocuments(mutation)

    /** A failure may be only a lost answer, so the disk says where each document is. */
    async function recover() {
      const there = new Set((await files.list('', signal)).entries.map(entry => entry.path))
      const exists = ({ selection }: TabRecord) => there.has(pathOf(selection))
      // The old place is tried before the new one. A document found at neither stays closed.
      await reattach(
        records.flatMap(record => [record, ...moved(record)].find(exists) ?? []),
        layout,
      )
    }

    try {
      // Inside the try, so that a rejection here also brings the closed tabs back.
      await step(undefined)
      await run()
    } catch (error) {
      await recover().catch(() => {}) // the first failure is the one to tell
      // Also told after a failure, since the files may have changed all the same.
      if (!fromTree) changed()
      throw error
    }
    await reattach(records.flatMap(moved), layout)
    if (!fromTree) changed()
  }

  async function mutate(mutation: FileMutation) {
    fromTree++
    // The count goes down on failure too; otherwise later changes from elsewhere would pass for
    // the tree's own and never be announced.
    await host.mutateFiles(mutation, signal).finally(() => fromTree--)
  }

  async function fileAction(action: FileAction, item: FileActionItem, wanted?: string): Promise<unknown> {
    const { step } = beginWork(scope)
    const { nodeId, sourceEntries } = item
    const path = normalizeDocumentPath(item.path)
    if (item.type === 'node') {
      // A node can only be deleted here, and only when its id is known.
      if (action !== 'delete' || !nodeId) throw failure('请在画布中操作该节点')
      // Its editor is saved and closed before the host deletes the node, so no later save comes
      // from that tab.
      await step(detachDocuments({ path }, nodeId))
      return host.deleteNode({ canvasPath: path, nodeId }, signal)
    }
    // A function, so that a missing path is an error only for copy and move, which call it.
    function target() {
      if (!wanted) throw failure('缺少目标路径')
      assertProjectAssetPath(normalizeDocumentPath(wanted))
      return normalizeDocumentPath(wanted)
    }
    const isLeft = action === 'delete' && mayBeLeft(path)
    // Copying and opening leave the source as it is, so they skip this check, as does deleting a
    // path that mayBeLeft accepts.
    if (action !== 'copy' && action !== 'openWith' && !isLeft) assertProjectAssetPath(path)
    if (action === 'delete' || action === 'move')
      if (item.type === 'directory' && sourceEntries?.some(isAppFile))
        throw failure('这个文件夹里也有应用自己的文件，请打开它，只移动或删除你自己的内容', 409)
    // Each entry is a closure and only the chosen one is called, so target() isn't evaluated for
    // the other actions.
    return {
      create: () => writeNewFile(scope, path, '', signal),
      mkdir: () => files.mkdir(path, signal),
      openWith: () => tabs.openSelection(fileSelection(path, item.name), { chooseViewer: true }),
      delete: () => mutate({ path, recursive: item.type === 'directory', sourceEntries }),
      copy: () => host.copyFiles(path, target(), signal, sourceEntries),
      move: () => mutate({ path, target: target(), sourceEntries }),
    }[action]()
  }

  /** Only while the file still holds `expectedText`; through its document, if it has one. */
  async function replaceFile(wanted: string, expectedText: string, text: string) {
    const path = normalizeDocumentPath(wanted)
    const holders = tabs.documents().filter(({ context }) => context.sourcePath === path)
    // Several documents can share one source path. The one opened as a file is preferred to a
    // node's.
    const document = holders.find(({ context }) => context.resource.kind === 'file') ?? holders[0]
    if (document) {
      const { context } = document
      if (context.readOnly && !context.resource.nodeId) throw notUtf8()
      // Text that is still loading, or differs from what was searched, must not be overwritten,
      // nor a document that is closing or takes no text.
      if (!document.canWriteText() || context.loading || document.closing || context.text !== expectedText)
        throw failure('打开的文档内容已变化，请重新搜索', 409)
      // The change goes through the open document, so its editor and the disk don't drift apart.
      context.updateText(text)
      return context.flushSave()
    }
    const read = await beginWork(scope).step(readFileText(scope, path, signal))
    if (read.text !== expectedText) throw failure('磁盘内容已变化，请重新搜索', 409)
    // Links the revision that was read to the one just written, so that adoptMutationEntries can
    // bring older lists up to date.
    revisions.written(read.revision, (await writeFileText(scope, path, read, text)).revision)
  }

  /** Before nodes are deleted. The user may go on typing meanwhile. */
  async function flushNodeDocuments(canvasPath: string, nodeIds: readonly string[], own?: AbortSignal) {
    const { step } = beginWork(scope, own)
    // Asked anew for each round, because tabs may open or close while a save is awaited.
    const open = () =>
      tabs.documents().filter(({ context: { resource } }) => {
        return resource.path === canvasPath && nodeIds.includes(resource.nodeId!)
      })
    // Saves at least once, then again for as long as a document has text typed during the last
    // save. A failed save ends the loop by rejecting.
    do await step(tabs.flushSave(open()))
    while (open().some(document => document.hasPendingText()))
  }

  function getRetainedPaths() {
    const resources = tabs.documents().map(({ context }) => context.resource)
    // A node's document retains its canvas and the node's own folder. Two nodes of one canvas give
    // three paths, because the Set drops the repeated canvas.
    return [...new Set(resources.flatMap(({ path, nodeId }) => (nodeId ? [path, nodeFolder(nodeId)] : path)))]
  }

  return {
    fileAction,
    replaceFile,
    coordinateWorkspaceFiles,
    adoptMutationEntries,
    flushNodeDocuments,
    getRetainedPaths,
  }
}

/** With new ids in place of old ones, as values and as keys. */
function renamed(value: unknown, ids: Map<string, string>): unknown {
  // A string is exchanged only if the whole of it is an old id; other strings, numbers and null
  // come back unchanged.
  if (typeof value === 'string') return ids.get(value) ?? value
  if (Array.isArray(value)) return value.map(item => renamed(item, ids))
  if (!isRecord(value)) return value
  return Object.fromEntries(
    Object.entries(value).map(([key, item]) => [ids.get(key) ?? key, renamed(item, ids)]),
  )
}
