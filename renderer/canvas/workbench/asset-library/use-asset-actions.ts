/*
 * Turns what the user does to library files into requests, and hands back a result that the view
 * can act on. Dialogs come first and outside the lock; the work itself then passes through `run`,
 * which holds the shared `busy` flag, tells errors and lists the library again. Moves, folder
 * renames and deletions meet in `relocate`, while batches go through `runAll`, which also names
 * the files left unchanged. Revisions seen earlier travel with the requests.
 */
import { ref } from 'vue'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { folderOf, isWithin, joinPath, lastSegment, rebasePath } from '#contracts/workspace/workspace-path'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { tellLeft, workOnFiles, type LeftFiles } from '#renderer/canvas/editing/file-work'
import { saveArchive } from '#renderer/canvas/editing/save-archive'
import { requireConfirmedRevisions, unlessExists, type PathRevision } from '#renderer/files'
import { translateUi } from '#renderer/i18n'
import { askName, askToDelete } from '#renderer/kit'
import { trashName } from '#renderer/local-files'
import { fileName, type AssetFile, type AssetItem } from './asset-tree.ts'
import { assertAssetFolder } from './create-asset-folder.ts'
import { freePlaces } from './free-places.ts'
import { hasSlash, type AssetLibrary } from './use-asset-library.ts'

export type AssetActions = ReturnType<typeof useAssetActions>
/** A file or folder with all that was in it when the user chose it: what has changed since is refused. */
export type SeenAsset = AssetItem & { sourceEntries: PathRevision[] }

/** What changes the library's files, one change at a time. Each tells whether it worked; what fails is told. */
export function useAssetActions(library: AssetLibrary) {
  const { files, signal, inventory, current } = library
  const mutateWorkspaceFiles = useCanvasService('mutateWorkspaceFiles')
  const busy = ref(false)

  // A call made while another is at work is dropped, not queued, and gives false just as a failure
  // does.
  async function run(work: () => Promise<unknown>, { changes = true } = {}) {
    if (busy.value) return false
    busy.value = true
    try {
      await work()
      return true
    } catch (error) {
      library.tell(error)
      changes = true // the list may be what was wrong
      return false
    } finally {
      // The flag is released only after the new listing, so that the next action starts from
      // current paths and revisions.
      if (changes) await library.reload()
      busy.value = false
    }
  }

  /** Without a target, to the trash. Many go on after their canvas has closed, with a signal of their own. */
  async function relocate({ path, sourceEntries }: SeenAsset, target?: string, life = signal) {
    await mutateWorkspaceFiles(library.directory(), { path, target, recursive: false, sourceEntries }, life)
    // Reached only once the change has succeeded. If the open folder is the moved one or lies
    // within it, it follows to the new place; after a deletion the view falls back to the root.
    if (isWithin(current.value, path)) current.value = target ? rebasePath(current.value, path, target) : ''
  }
  // Keeps the last path segment and looks for no free name, unlike the batch moves below.
  const moveInto = (item: SeenAsset, folder: string) =>
    relocate(item, joinPath(folder, lastSegment(item.path)))
  // For batches, the revision comes from the chosen file itself, not from the inventory as in
  // `see`.
  const seen = (file: AssetFile) => ({
    ...file,
    sourceEntries: [{ path: file.path, revision: file.revision }],
  })

  const refuse = (name: string) => (hasSlash(name) ? translateUi('名称不能包含斜杠') : undefined)
  const confirmDeletion = (message: string, detail?: string) =>
    askToDelete({ title: translateUi('删除素材'), message, detail, signal })

  /** What can't be changed stays, is named and remains chosen; the others go on. Whether all are done. */
  async function runAll(work: () => Promise<LeftFiles>) {
    // Stays empty if `run` refuses or the work throws; that is why the result also needs `ended`.
    let left: LeftFiles = new Map()
    const ended = await run(async () => (left = await work()))
    tellLeft(left, (names, reason) => msg`${names} 保持不变：${reason}`)
    return ended && !left.size
  }

  return {
    busy,
    // Call this when the user picks the item, before any dialog: the revisions are taken from the
    // listing of that moment, which also holds files that the tree doesn't show.
    see: (item: AssetItem): SeenAsset => ({
      ...item,
      sourceEntries: requireConfirmedRevisions(inventory.value, item.path),
    }),
    move: (item: SeenAsset, folder: string) => run(() => moveInto(item, folder)),

    async moveToNewFolder(item: SeenAsset) {
      const title = translateUi('新建文件夹')
      const texts = {
        title,
        label: translateUi('新文件夹将创建在素材库根目录'),
        confirm: translateUi('创建并移动'),
      }
      const name = await askName({ ...texts, name: title, refuse, signal })
      if (!name) return
      await run(async () => {
        // The dialog has refused slashes, so this is one segment directly under the root.
        const folder = name.trim()
        assertAssetFolder(folder)
        await moveInto(item, folder)
        // it came to be with what moved there, and stays without it
        await library.createFolder('', folder).catch(unlessExists)
      })
    },

    /** A file keeps its path, so that nothing loses it. */
    async rename(item: SeenAsset) {
      const texts = { title: translateUi('重命名'), label: translateUi('名称') }
      // The dialog offers the name in its disk form, so a displayed time `12:30` appears as
      // `12.30`. The same form is compared afterwards, and confirming it untouched changes
      // nothing.
      const former = item.type === 'file' ? fileName(item) : item.name
      const name = await askName({ ...texts, name: former, refuse, signal })
      if (!name || name === former) return
      await run(() => {
        // A file gets a new display name only, guarded by both its content and its name revision.
        // A folder has just its path, so renaming it is a move to a sibling path.
        if (item.type === 'file') {
          const { path, revision, nameRevision = '' } = item
          return files().renameDisplayName(path, name, { revision, nameRevision }, signal)
        }
        const target = joinPath(folderOf(item.path), name)
        assertAssetFolder(target)
        return relocate(item, target)
      })
    },

    async remove(item: SeenAsset) {
      const trash = translateUi(trashName())
      if (await confirmDeletion(translateUi(msg`确定删除“${item.name}”？文件会移到电脑的${trash}。`)))
        await run(() => relocate(item))
    },

    copyAll(chosen: readonly AssetFile[], folder: string) {
      return runAll(async () => {
        // One lookup of taken paths serves the whole batch; it is renewed when a path is refused.
        const place = await freePlaces(files())
        return workOnFiles('正在复制', chosen, (file, { signal }) =>
          place(joinPath(folder, fileName(file)), target =>
            files().copyBatch([{ path: file.path, revision: file.revision, target }], signal),
          ),
        )
      })
    },

    moveAll(chosen: readonly AssetFile[], folder: string) {
      // A file already directly in the folder would find its own path taken and end up as
      // something like `a (2).png`, so it is left out. One from a subfolder does move up.
      const others = chosen.filter(({ path }) => folderOf(path) !== folder)
      return runAll(async () => {
        const place = await freePlaces(files())
        return workOnFiles('正在移动', others, (file, work) =>
          place(joinPath(folder, fileName(file)), target => relocate(seen(file), target, work.signal)),
        )
      })
    },

    async removeAll(chosen: readonly AssetFile[]) {
      const message = translateUi(msg`这 ${chosen.length} 个素材会移到电脑的${translateUi(trashName())}：`)
      if (!(await confirmDeletion(message, chosen.map(({ name }) => name).join('\n')))) return false
      return runAll(async () => {
        let rest = chosen
        // Repeats with the leftovers as long as a pass removes something. With a text and two
        // pictures it shows, the first pass may leave 2 and the second 0; if 2 stay 2, the loop
        // ends and those are reported. Each further pass is smaller, so it can't run forever.
        for (;;) {
          const left = await workOnFiles('正在删除', rest, (file, work) =>
            relocate(seen(file), undefined, work.signal),
          )
          // a picture may go once the text has gone that showed it
          if (!left.size || left.size === rest.length) return left
          rest = [...left.keys()]
        }
      })
    },

    downloadAll(chosen: readonly AssetFile[]) {
      // One client for all entries, so the whole archive is read from the directory that was
      // current at the start.
      const client = files()
      async function read({ path, revision }: AssetFile, signal: AbortSignal) {
        const stored = await client.stat(path, signal)
        // Checked right before the read, so a file changed since it was chosen fails the download
        // instead of slipping in with other content.
        if (stored.revision !== revision) throw failure('素材已变化，请重新选择后操作', 409)
        return client.read(path, signal)
      }
      const entries = chosen.map(file => ({
        name: fileName(file),
        read: (signal: AbortSignal) => read(file, signal),
      }))
      // A download alters nothing, so success needs no new listing; a failure still brings one.
      return run(() => saveArchive(`${translateUi('素材')}.zip`, entries), { changes: false })
    },
  }
}
