/*
 * Carries out what the user does to entries of the file tree: create, copy, move, rename, delete
 * and open. Changing operations run through action, which lets one run at a time through the
 * shared busy flag, reports a failure and then rereads the tree. Names and confirmations are asked
 * for first, then fileAction does the work, and the tree is refreshed so that the result can be
 * found in it. The clipboard keeps an entry with the revisions seen when it was taken, until a
 * move, a deletion or another take replaces or clears it.
 */
import { ElMessage } from 'element-plus'
import { ref, shallowRef } from 'vue'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { underFreeName } from '#contracts/workspace/under-free-name'
import { folderOf, isWithin, joinPath, lastSegment } from '#contracts/workspace/workspace-path'
import { showDocumentError } from '#renderer/documents/document-error'
import { fileSelection, viewSelector, type DocumentSelection } from '#renderer/documents/resources'
import { useDocumentWorkspace } from '#renderer/documents/use-document-workspace'
import { matchingFileExtensions } from '#renderer/documents/viewers/extension-list'
import { requireConfirmedRevisions, workspaceRef, type PathRevision } from '#renderer/files'
import { translateUi } from '#renderer/i18n'
import { awaitField, isFieldAwaited, takeTyped } from '#renderer/keys'
import { askName, askToDelete, showErrorToast } from '#renderer/kit'
import { copyLocalPath, restoredNote, revealLocalPath, trashName } from '#renderer/local-files'
import { endingOf, freeName, validateEntryName, withEnding, type Named } from './entry-names.ts'
import type { FileTreeEntry } from './tree-entries.ts'
import type { FileTree } from './use-file-tree.ts'

export type TreeActions = ReturnType<typeof useTreeActions>

/** What the user does to files in the tree. One thing at a time; what fails is told. */
export function useTreeActions(
  tree: FileTree,
  { openNew, comeBack }: { openNew: (selection: DocumentSelection) => void; comeBack: () => void },
) {
  const { scope, fileAction } = useDocumentWorkspace()
  const { signal } = scope
  const busy = ref(false)
  const clipboard = shallowRef<{ item: FileTreeEntry & { sourceEntries?: PathRevision[] }; cut: boolean }>()

  const action =
    <Args extends unknown[]>(run: (...args: Args) => unknown) =>
    async (...args: Args) => {
      // A call that comes while another runs is dropped, not queued.
      if (busy.value) return
      busy.value = true
      try {
        await run(...args)
      } catch (error) {
        // Once the workspace has closed there is no tree left to refresh and nobody to tell.
        if (signal.aborted) return
        showDocumentError(error)
        await lookAgain()
      } finally {
        busy.value = false
      }
    }

  /** The user is then where they were in the tree, whatever they have answered. */
  const fromEntry = (run: (entry: FileTreeEntry) => Promise<unknown>) => {
    const act = action(run)
    // act catches what run throws, so comeBack follows a failure or a cancelled question as well
    // as a success.
    return (entry: FileTreeEntry) => act(entry).then(comeBack)
  }

  /** With its files as the tree shows them: what has changed since isn't touched. */
  const asSeen = (entry: FileTreeEntry) =>
    entry.type === 'node'
      ? entry
      : { ...entry, sourceEntries: requireConfirmedRevisions(tree.listing.value?.listed ?? [], entry.path) }

  /** What the user saw may be outdated. They know now, and the next try is for what is there. */
  async function lookAgain() {
    // The revisions taken with the entry would keep describing the state that has just been
    // refused, so a later paste goes without them.
    if (clipboard.value) clipboard.value.item.sourceEntries = undefined
    await tree.refresh()
  }

  /** With an ending, if it is a file's. Nothing where the user leaves it as it is. */
  async function askEntryName(texts: { title: string; label: string; selected?: number }, former: Named) {
    const typed = await askName({
      ...texts,
      name: former.name,
      // Checks the bare input first, then the name as it will be once the ending is added, since
      // either can be unacceptable.
      refuse: typed => validateEntryName(typed) ?? validateEntryName(withEnding(typed, former), former),
      signal,
    })
    // An empty or cancelled answer passes through as it is and gets no ending; callers test for
    // that.
    return typed && withEnding(typed, former)
  }
  async function askNewName(entry: FileTreeEntry, label: string) {
    // Counts the characters before the ending, so typing replaces the stem. With an ending of 3
    // characters, a name of 9 gives 6.
    const selected = entry.name.length - endingOf(entry).length
    const name = await askEntryName({ title: translateUi('重命名'), label, selected }, entry)
    return name === entry.name ? undefined : name
  }

  async function create(type: 'file' | 'directory', folder = '') {
    const isFile = type === 'file'
    const place = folder || translateUi('工作区根目录')
    const name = await askEntryName(
      {
        title: isFile ? translateUi('新建文件') : translateUi('新建文件夹'),
        label: translateUi(msg`在“${place}”中新建${isFile ? translateUi('文件') : translateUi('文件夹')}`),
      },
      { type, name: isFile ? translateUi('文档.md') : translateUi('新建文件夹') },
    )
    if (!name) return
    const path = joinPath(folder, name)
    // A file that no enabled viewer matches is still created, but then just revealed in the tree.
    const opens = isFile && matchingFileExtensions({ kind: 'file', path }).length > 0
    const view = viewSelector(path)
    // Starts before the file exists, so that isFieldAwaited can tell after the two awaits whether
    // the user has meanwhile gone elsewhere.
    if (opens) awaitField(view)
    try {
      await fileAction(isFile ? 'create' : 'mkdir', { type, path, name })
      await tree.refresh()
      if (!opens || isFieldAwaited(view)) tree.reveal(path) // whoever searches in the tree by now goes on with that
      if (opens) openNew(fileSelection(path))
    } catch (error) {
      takeTyped(view)
      throw error
    }
  }

  async function paste(folder: string) {
    // Needs a filled clipboard; there is no check for an empty one here.
    const { item, cut } = clipboard.value!
    if (item.type === 'directory' && isWithin(folder, item.path))
      throw failure('不能将文件夹粘贴到自身或其子目录')
    // A copy leaves the clipboard filled and can be pasted again, whereas a move empties it
    // because the entry has left its old path.
    if (!cut) return showUnderItsName(await copyInto(folder, item))
    const target = joinPath(folder, item.name)
    // Cut and pasted into the folder it is already in: nothing moves, and the clipboard stays as
    // it was.
    if (target === item.path) return
    await fileAction('move', item, target)
    // Comes before the refresh in showUnderItsName, which looks up unfolded canvases by their new
    // keys.
    tree.followMove(item.path, target)
    clipboard.value = undefined
    await showUnderItsName(target)
  }

  function copyInto(folder: string, item: FileTreeEntry) {
    async function findFree(refused?: string) {
      // The name was refused although it looked free, so the listing is outdated; reading it again
      // brings in whatever took the name.
      if (refused) await tree.refresh()
      const there = tree.entries.value.filter(({ path }) => folderOf(path) === folder)
      // A file's shown name can differ from its path. One shown as "Plan.md" at "docs/a1.md"
      // blocks both "Plan.md" and "a1.md".
      const taken = new Set(there.flatMap(({ name, path }) => [name, lastSegment(path)]))
      return joinPath(folder, freeName(item, taken))
    }
    return underFreeName(findFree, async target => {
      await fileAction('copy', item, target)
      return target
    })
  }

  async function rename(entry: FileTreeEntry) {
    // Taken before the question, so the move is tied to the files as they were when the user
    // began, not when they answered.
    const seen = asSeen(entry)
    const name = await askNewName(entry, translateUi('名称'))
    if (!name) return
    const target = joinPath(folderOf(entry.path), name)
    // The target can equal the path although the name is new: "docs/a1.md" shown as "Plan.md" and
    // renamed to "a1.md" needs no move, just the display name set further down.
    if (target !== entry.path) await fileAction('move', seen, target)
    tree.followMove(entry.path, target)
    await showUnderItsName(target)
  }

  /** An uploaded text also has the name that it came with, which stays when its path changes. */
  async function showUnderItsName(path: string) {
    await tree.refresh()
    const name = lastSegment(path)
    const entry = tree.entries.value.find(entry => entry.path === path)
    // Folders and canvases end here, as does a file already shown under the last segment of its
    // path.
    if (entry?.type !== 'file' || entry.name === name) return
    const { revision = '', nameRevision = '' } = entry
    await scope.files.renameDisplayName(path, name, { revision, nameRevision }, signal)
  }

  /** The file keeps its path. The tree hears of the new name as everybody does. */
  async function renameAsset(entry: FileTreeEntry) {
    const { path, nameRevision = '' } = entry
    const revision = scope.revisions.resolve(entry.revision ?? '')
    const name = await askNewName(entry, translateUi('素材名称'))
    if (name) await scope.files.renameDisplayName(path, name, { revision, nameRevision }, signal)
  }

  async function remove(entry: FileTreeEntry) {
    const seen = asSeen(entry)
    const isNode = entry.type === 'node'
    const contents =
      entry.type === 'file' ? '' : translateUi('所选文件夹的全部内容、画布的全部节点会一并删除。')
    const what = isNode ? translateUi('该节点会从画布中删除。') : contents
    const undo = isNode
      ? translateUi('可在该画布中撤销。')
      : translateUi(msg`删除的内容会移到电脑的${translateUi(trashName())}。`)
    const title = isNode ? translateUi('删除节点') : translateUi('删除文件')
    const message = translateUi(msg`删除“${entry.name}”？${what}${undo}`)
    // Looks for canvases at or below the entry, so deleting a folder that holds one also shows the
    // note about restoring.
    const takesCanvas = tree.entries.value.some(
      ({ type, path }) => type === 'canvas' && isWithin(path, entry.path),
    )
    const detail = !isNode && takesCanvas ? restoredNote() : undefined
    if (!(await askToDelete({ title, message, detail, signal }))) return
    await fileAction('delete', seen)
    // Emptied whatever was deleted, since the entry on the clipboard may have been that one or
    // have lain within it.
    clipboard.value = undefined
    await tree.refresh()
  }

  const notFound = (error: unknown) => showErrorToast(error, '无法定位文件')

  return {
    busy,
    clipboard,
    create: action(create),
    paste: action(paste),
    rename: fromEntry(rename),
    renameAsset: fromEntry(renameAsset),
    remove: fromEntry(remove),
    take: action((entry: FileTreeEntry, cut: boolean) => (clipboard.value = { item: asSeen(entry), cut })),
    openWith: action((entry: FileTreeEntry) => fileAction('openWith', entry)),
    // Not wrapped in action: it works while something else is busy, and a failure shows a toast
    // without rereading the tree.
    showInFolder: ({ path }: FileTreeEntry) => revealLocalPath(workspaceRef(path)).catch(notFound),
    copyLocalPath: ({ path }: FileTreeEntry) =>
      copyLocalPath(workspaceRef(path)).then(
        () => ElMessage.success(translateUi('已复制文件路径')),
        notFound,
      ),
  }
}
