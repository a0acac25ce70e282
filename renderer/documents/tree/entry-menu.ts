/*
 * Builds the menu for one entry of the tree from a table of rows, each with its key, condition,
 * label and action. A row whose condition fails is left out, because it doesn't suit the entry;
 * one that suits it but can't run now is shown disabled. Except for opening and copying the path,
 * the rows call the tree actions passed in.
 */
import { mediaKindOf } from '#contracts/media/file-extensions'
import { mayBeLeft } from '#contracts/workspace/project-layout'
import { folderOf, isInternalAssetPath } from '#contracts/workspace/workspace-path'
import { matchingFileExtensions } from '#renderer/documents/viewers/extension-list'
import { translateUi } from '#renderer/i18n'
import { copyText, type MenuItem } from '#renderer/kit'
import { isDesktopApp, revealLabel } from '#renderer/local-files'
import { isOpenable, type FileTreeEntry } from './tree-entries.ts'
import type { TreeActions } from './use-tree-actions.ts'

type Row = [key: string, shown: boolean, label: string, run: () => unknown, more?: Partial<MenuItem>]

export function entryMenu(entry: FileTreeEntry, actions: TreeActions, open: () => void): MenuItem[] {
  const { type, path, mime = '' } = entry
  // A node has no path of its own, only that of its canvas, so of all rows it gets just "open" and
  // "delete".
  const [isFile, hasPath] = [type === 'file', type !== 'node']
  // nodes keep their files in `assets`, and find them by their paths
  const isFixed = isInternalAssetPath(path)
  // Such files get the row for the asset name in place of the one for renaming, never both.
  const isAsset = isFile && (isFixed || mediaKindOf(mime) !== undefined)
  // With a single viewer there is nothing to choose.
  const hasChoice = isFile && matchingFileExtensions({ kind: 'file', path }).length > 1
  const isLocal = isFile && isDesktopApp()
  // New and pasted entries land here: in `pics` for the folder `pics` as well as for the file
  // `pics/cat.png`.
  const folder = type === 'directory' ? path : folderOf(path)
  // These flags are read once, when the menu is built. A list already built doesn't change when an
  // action starts or ends.
  const waits = { disabled: actions.busy.value }
  // Under a fixed path nothing may be added or cut, though copying stays possible.
  const changes = { disabled: actions.busy.value || isFixed }
  const pastes = { disabled: changes.disabled || !actions.clipboard.value }

  // Deleting is barred under a fixed path too, unless `mayBeLeft` allows it.
  const rows: Row[] = [
    ['open', isOpenable(entry), translateUi('打开'), open],
    ['openWith', hasChoice, translateUi('打开方式…'), () => actions.openWith(entry), waits],
    ['assetName', isAsset, translateUi('素材名称'), () => actions.renameAsset(entry), waits],
    ['rename', hasPath && !isFixed && !isAsset, translateUi('重命名'), () => actions.rename(entry), waits],
    [
      'newFile',
      hasPath,
      translateUi('新建文件…'),
      () => actions.create('file', folder),
      { ...changes, heading: '' },
    ],
    ['newFolder', hasPath, translateUi('新建文件夹…'), () => actions.create('directory', folder), changes],
    ['copy', hasPath, translateUi('复制'), () => actions.take(entry, false), { ...waits, heading: '' }],
    ['cut', hasPath, translateUi('剪切'), () => actions.take(entry, true), changes],
    ['paste', hasPath, translateUi('粘贴'), () => actions.paste(folder), pastes],
    ['copyPath', hasPath, translateUi('复制路径'), () => copyText(path)],
    ['reveal', isLocal, translateUi(revealLabel()), () => actions.showInFolder(entry)],
    ['copyLocalPath', isLocal, translateUi('复制文件路径'), () => actions.copyLocalPath(entry)],
    [
      'delete',
      true,
      translateUi('删除'),
      () => actions.remove(entry),
      { disabled: actions.busy.value || (isFixed && !mayBeLeft(path)), heading: '', danger: true },
    ],
  ]
  // An empty array makes `flatMap` drop the row.
  return rows.flatMap(([key, shown, label, onSelect, more]) =>
    shown ? { key, label, onSelect, ...more } : [],
  )
}
