import { failure } from '#contracts/errors'
import { isSystemPath } from '#contracts/workspace/project-layout'
import {
  folderOf,
  isInternalAssetPath,
  isWorkspacePath,
  joinPath,
  lastSegment,
} from '#contracts/workspace/workspace-path'

/** Names that some systems keep for devices. */
const DEVICE = /^(con|prn|aux|nul|(com|lpt)[1-9])(\.|$)/i

/** Whether every system can have a file or folder of this name. */
export const isPortableName = (name: string) =>
  name !== '' && !/[<>:"/\\|?*\0-\x1f]|[.\s]$/.test(name) && !DEVICE.test(name)

/** The trimmed name; fails when some system couldn't have a file of that name. */
export function checkCanvasName(text: string) {
  const name = text.trim()
  if (name.length > 120 || !isPortableName(name)) throw failure('画布名称不是有效文件名')
  return name
}

/** The trimmed folder; empty for the project itself. */
export function checkCanvasFolder(text: string) {
  const folder = text.trim()
  if (!folder) return ''
  folder.split('/').forEach(checkCanvasName)
  if (!isCanvasFolder(folder)) throw failure('不能使用项目保留目录')
  return folder
}

/** Fails unless a canvas can have this whole path. */
export function assertCanvasFilePath(path: string) {
  if (!isWorkspacePath(path) || !/\.json$/i.test(path))
    throw failure('画布文件须保留 .json 后缀并使用项目内有效路径')
  checkCanvasName(lastSegment(path).slice(0, -'.json'.length))
  checkCanvasFolder(folderOf(path))
}

/** Whether canvases can lie in this folder of the project. */
export const isCanvasFolder = (folder: string) => !isSystemPath(folder) && !isInternalAssetPath(folder)

export const canvasPath = (folder: string, name: string) => joinPath(folder, `${name}.json`)
