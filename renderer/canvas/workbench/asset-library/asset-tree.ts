import {
  assetDisplayName,
  isUnnamedAsset,
  safeAssetName,
  titledAssetName,
} from '#contracts/workspace/asset-name'
import { isNamedById } from '#contracts/workspace/placeholder-label'
import { isAppFile, isSystemPath, nodeOf } from '#contracts/workspace/project-layout'
import { folderOf, isInternalAssetPath, lastSegment } from '#contracts/workspace/workspace-path'
import { filmTitle } from '#renderer/canvas/editing/download-nodes'
import { classifyMediaFile } from '#renderer/canvas/node-kit/media/media-kinds'
import type { WorkspaceFileEntry } from '#renderer/files'
import { translateUi } from '#renderer/i18n'

export type PreviewKind = 'image' | 'video' | 'audio'
export type AssetFile = WorkspaceFileEntry & { type: 'file'; kind?: PreviewKind; searchText: string }
export type AssetFolder = {
  type: 'directory'
  /** Empty for the library itself. */
  path: string
  name: string
  children: AssetItem[]
  /** Of its newest file. */
  updatedAt?: string
  searchText: string
}
export type AssetItem = AssetFile | AssetFolder

export type TreeSurroundings = {
  /** Canvases, and JSON files that may be some. */
  hidden: ReadonlySet<string>
  nodeLabel: (id: string) => string | undefined
  locale?: string
}

/** The app's own files are no assets, nor is one that no node could show; but all that nodes keep for the user is. */
export function isListedAsset(entry: WorkspaceFileEntry) {
  const { type, path, name, mime } = entry
  if (isSystemPath(path) || isAppFile(entry)) return false
  if (type === 'directory') return nodeOf(path) === undefined // those in a node's folder come with what they hold
  return isInternalAssetPath(path) || Boolean(classifyMediaFile({ name, type: mime }).kind)
}

/** The library's root folder, from a listing of the project. */
export function buildAssetTree(entries: readonly WorkspaceFileEntry[], around: TreeSurroundings) {
  const clock = new Intl.DateTimeFormat(around.locale, {
    hour: '2-digit',
    minute: '2-digit',
    hourCycle: 'h23',
  })
  const timeText = (time = '') => (Date.parse(time) ? clock.format(new Date(time)) : translateUi('时间未知'))
  const folders = new Map<string, AssetFolder>()

  function folderAt(path: string): AssetFolder {
    let folder = folders.get(path)
    if (!folder) {
      const name = path === 'assets' ? translateUi('素材') : lastSegment(path)
      folders.set(path, (folder = { type: 'directory', path, name, children: [], searchText: '' }))
      if (path) folderAt(folderOf(path)).children.push(folder)
    }
    return folder
  }

  const shown = entries.filter(entry => isListedAsset(entry) && !around.hidden.has(entry.path))
  for (const { type, path } of shown) if (type === 'directory') folderAt(path)
  for (const entry of shown.filter(({ type }) => type === 'file')) {
    const { path, updatedAt = '' } = entry
    const kind = assetPreviewKind(entry)
    const unnamed = () => `${translateUi(kind ? kindNames[kind] : '文件')} · ${timeText(updatedAt)}`
    const title = () => filmTitle(around.nodeLabel(nodeOf(path) ?? '')?.trim() || unnamed())
    const given = isUnnamedAsset(entry) ? titledAssetName(title(), entry.mime, path) : assetDisplayName(entry)
    const isRenamed = Boolean(entry.displayName) && entry.displayName !== entry.originalName
    const name = !isRenamed && isNumbered(path, given) ? lastSegment(path) : given
    folderAt(folderOf(path)).children.push({
      ...entry,
      type: 'file',
      name,
      kind,
      searchText: searchText(name, path),
    })
    for (let above = folderOf(path); above; above = folderOf(above))
      if (updatedAt > (folderAt(above).updatedAt ?? '')) folderAt(above).updatedAt = updatedAt
  }

  for (const folder of folders.values()) {
    const nodeId = /^assets\/([^/]+)$/i.exec(folder.path)?.[1]
    if (nodeId)
      folder.name =
        nodeFolderName(folder, around.nodeLabel(nodeId)) ||
        `${translateUi('其他画布素材')} · ${timeText(folder.updatedAt)}`
    folder.searchText = searchText(folder.name, folder.path)
  }
  return folderAt('')
}

export const filesBelow = (item: AssetItem): AssetFile[] =>
  item.type === 'file' ? [item] : item.children.flatMap(filesBelow)

/** The name as a disk takes it: a node's title or a time can have signs that stand in no file's name. */
export const fileName = ({ name, mime, path }: AssetFile) =>
  safeAssetName(name.replace(/(\d):(?=\d)/g, '$1.'), mime, path)

/** Where the user may put files: the root, and all folders but the nodes' own, each before those in it. */
export function ownFolders(folder: AssetFolder, depth = 0): { path: string; name: string; depth: number }[] {
  const inner = folder.children.filter(child => child.type === 'directory')
  return [
    { path: folder.path, name: folder.path ? folder.name : translateUi('素材库根目录'), depth },
    ...inner.filter(({ path }) => !isInternalAssetPath(path)).flatMap(child => ownFolders(child, depth + 1)),
  ]
}

const kindNames = { image: '图片', video: '视频', audio: '音频' }
const endings = {
  image: /\.(avif|apng|bmp|gif|ico|jpe?g|png|svg|webp)$/i,
  audio: /\.(mp3|wav|ogg|opus|flac|m4a|aac)$/i,
  video: /\.(mp4|m4v|webm|mov|mkv|avi|ogv)$/i,
}
const kinds = Object.keys(endings) as PreviewKind[]

const assetPreviewKind = ({ mime, path }: WorkspaceFileEntry) =>
  kinds.find(kind => mime.startsWith(`${kind}/`)) ?? kinds.find(kind => endings[kind].test(path))

/** A second upload of the same name got a number in its path, and only that tells the two apart. */
const isNumbered = (path: string, name: string) =>
  lastSegment(path) !== name && lastSegment(path).replace(/ \(\d+\)(?=(\.[\da-z]+)?$)/i, '') === name

const searchText = (name: string, path: string) => `${name} ${path}`.toLowerCase()

/** After its node, or else after its first file. */
function nodeFolderName(folder: AssetFolder, label = '') {
  if (label.trim() && !isNamedById(label.trim())) return label.trim()
  const [first] = filesBelow(folder)
  return first?.name.replace(/\.[a-z\d]{1,12}$/i, '').replace(/ · \d{4}-\d\d-\d\d.*$/, '')
}
