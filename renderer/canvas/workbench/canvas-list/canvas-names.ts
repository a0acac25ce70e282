import { failure } from '#contracts/errors'

/** Names that some systems keep for devices. */
const DEVICE = /^(con|prn|aux|nul|(com|lpt)[1-9])(\.|$)/i
const OWN_FOLDERS = ['agent', 'assets', 'settings', 'skills']

/** The trimmed name; fails when some system couldn't have a file of that name. */
export function checkCanvasName(text: string) {
  const name = text.trim()
  const wrong = !name || name.length > 120 || /[<>:"/\\|?*\0-\x1f]|\.$/.test(name) || DEVICE.test(name)
  if (wrong) throw failure('画布名称不是有效文件名')
  return name
}

/** The trimmed folder; empty for the project itself. */
export function checkCanvasFolder(text: string) {
  const folder = text.trim()
  if (!folder) return ''
  folder.split('/').forEach(checkCanvasName)
  if (OWN_FOLDERS.includes(folder.split('/')[0]!.toLowerCase())) throw failure('不能使用项目保留目录')
  return folder
}

/** Whether canvases can lie in this folder of the project. */
export const isCanvasFolder = (folder: string) => !OWN_FOLDERS.includes(folder.split('/')[0]!)

export const canvasPath = (folder: string, name: string) => `${folder && `${folder}/`}${name}.json`
export const folderOf = (path: string) => path.slice(0, Math.max(0, path.lastIndexOf('/')))
