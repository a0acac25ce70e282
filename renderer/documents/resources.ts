import { failure } from '#contracts/errors'
import { isAppFile } from '#contracts/workspace/project-layout'
import {
  hasUrlScheme,
  isMarkdownFile,
  isProtectedWorkspacePath,
  rebasePath,
} from '#contracts/workspace/workspace-path'

/** What a tab shows. The path of a node is that of its canvas. */
export type DocumentResource = {
  kind: 'file' | 'canvasNode'
  directory: string
  path: string
  nodeId?: string
  label: string
}

/** A resource as it is stored, and as agents see it. */
export type DocumentSelection =
  { filePath: string; label: string } | { canvasPath: string; nodeId: string; label: string }

/** A place in a text, counted from 1. `revision` makes every jump a new one. */
export type DocumentLocation = { query: string; revision: number; line: number; column: number }

export function normalizeDocumentPath(given: string) {
  const segments = given.split(/[\\/]/).filter(segment => segment && segment !== '.')
  if (!segments.length || /^[\\/]|\0/.test(given) || hasUrlScheme(given) || segments.includes('..'))
    throw failure('请选择工作区内的文件或节点')
  const path = segments.join('/')
  if (isProtectedWorkspacePath(path)) throw failure('供应商配置只能在设置中管理', 403)
  return path
}

/** A path without a dot is its own. */
export const suffixOf = (path: string) => path.slice(path.lastIndexOf('.') + 1).toLowerCase()

export const fileSelection = (filePath: string, label = filePath.split(/[\\/]/).at(-1)!) => ({
  filePath,
  label,
})
/** The view in which a file's text is written, for the page's selectors. */
export const viewSelector = (filePath: string) => `.ext-view[data-path="${CSS.escape(filePath)}"]`
export const pathOf = (selection: DocumentSelection) =>
  'filePath' in selection ? selection.filePath : selection.canvasPath

export function resourceOf(selection: DocumentSelection, directory: string): DocumentResource {
  const path = normalizeDocumentPath(pathOf(selection))
  const common = { directory, path, label: selection.label }
  if (!('filePath' in selection)) return { kind: 'canvasNode', nodeId: selection.nodeId, ...common }
  // a letter typed into such data takes away characters or a whole stage; rules and memory are texts
  if (isAppFile({ path }) && !isMarkdownFile(path)) throw failure('这是应用自己的数据，不能作为文档打开', 403)
  return { kind: 'file', ...common }
}

export const selectionOf = ({ path, nodeId, label }: DocumentResource): DocumentSelection =>
  nodeId === undefined ? { filePath: path, label } : { canvasPath: path, nodeId, label }

export const identityOf = ({ kind, directory, path, nodeId = '' }: DocumentResource) =>
  JSON.stringify([kind, directory, path, nodeId])

export function rebaseSelection(selection: DocumentSelection, from: string, to: string): DocumentSelection {
  const path = rebasePath(pathOf(selection), from, to)
  if (!('filePath' in selection)) return { ...selection, canvasPath: path }
  return fileSelection(path, selection.filePath === from ? undefined : selection.label)
}
