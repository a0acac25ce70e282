import { failure } from '#contracts/errors'

/** Project files are named relative to the project root, segments separated by "/". */
export function isWorkspacePath(value: unknown): value is string {
  return (
    typeof value === 'string' &&
    value.length <= 500 &&
    value.isWellFormed() && // else it is stored under another name
    !/^[_.]|[\\\0]/.test(value) &&
    value.split('/').every(segment => segment !== '' && segment !== '.' && segment !== '..')
  )
}

/** Only the store of text providers reads and writes these: they hold keys. */
const protectedPaths = ['settings/providers.json']

export function isProtectedWorkspacePath(value: unknown) {
  return protectedPaths.includes(lowerText(value))
}

/** Whether a path is a protected file or a folder around one. */
export function isProtectedWorkspaceTree(value: unknown) {
  const path = lowerText(value)
  return path !== '' && protectedPaths.some(entry => isWithin(entry, path) || isWithin(path, entry))
}

/** The page runs the scripts of plug-ins with all its rights, so agents may read these folders and change nothing. */
export function isPluginPath(path: string) {
  return ['nodes', 'ext'].some(folder => isWithin(path.toLowerCase(), folder))
}

/** The scripts of plug-ins, and the lists of what is installed and how it is set. */
export const isPluginFile = (path: string) =>
  isPluginPath(path) && /\.js$|^[^/]+\/(plugins|state|configs)\.json$/i.test(path)

/**
 * What the user tells every agent, and has said before; and the saved characters, which hold the project's files. Agents
 * may read it; one that a stranger has talked round must not rewrite it.
 */
const closed = ['settings', 'agent', 'assets/characters.json']

/** Refuses a path that no tool of an agent may write to: the files themselves, and the folder that holds them. */
export function assertAgentMayWrite(path: string) {
  const reaches = (entry: string) =>
    isWithin(path.toLowerCase(), entry) || isWithin(entry, path.toLowerCase())
  if (closed.some(reaches) || isPluginPath(path)) throw protectedPathFailure()
}

export const protectedPathFailure = () => failure('该路径受保护，不能修改或移动', 403)

/** Nodes keep their files in `assets/<node id>`. */
export function isInternalAssetPath(path: string) {
  return isWithin(path.toLowerCase(), 'assets')
}

/** For what users and agents arrange: nodes' own files and the users' keys lie in the same project. */
export function assertProjectAssetPath(path: string) {
  if (!isWorkspacePath(path)) throw failure('请输入项目内有效素材路径')
  if (isProtectedWorkspaceTree(path)) throw failure('供应商配置只能在设置中管理', 403)
  if (isInternalAssetPath(path)) throw failure('节点内部文件保持原位，请先另存到素材库再整理副本')
}

export function isMarkdownFile(path: string, mime = '') {
  return /\.(md|markdown)$/i.test(path) || /^text\/markdown(;|$)/i.test(mime)
}

/** Whether the path is the folder itself or lies below it. */
export function isWithin(path: string, folder: string) {
  return path === folder || path.startsWith(`${folder}/`)
}

/** What stands at the end of a path. */
export const lastSegment = (path: string) => path.slice(path.lastIndexOf('/') + 1)

/** The folder around a file or folder; empty for the project itself. */
export const folderOf = (path: string) => path.slice(0, Math.max(0, path.lastIndexOf('/')))

export const joinPath = (folder: string, name: string) => (folder ? `${folder}/${name}` : name)

/** Where a path is once the file or folder `from` has become `to`. */
export function rebasePath(path: string, from: string, to: string) {
  return isWithin(path, from) ? to + path.slice(from.length) : path
}

export function hasUrlScheme(text: string) {
  return /^[a-z][a-z\d+.-]*:/i.test(text)
}

function lowerText(value: unknown) {
  return String(value ?? '').toLowerCase()
}
