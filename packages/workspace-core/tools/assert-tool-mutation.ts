import type { CanvasFileView } from '#contracts/agent/canvas-messages'
import { failure } from '#contracts/errors'
import { someAsync } from '#contracts/sequential'
import { assertOpenPlace } from '#contracts/workspace/project-layout'
import {
  assertAgentMayWrite,
  isInternalAssetPath,
  isProtectedWorkspacePath,
  isWithin,
  protectedPathFailure,
} from '#contracts/workspace/workspace-path'
import { FOLDER_MIME } from '#contracts/workspace/workspace-tree'

export type ToolFileChange = {
  path: string
  /** Where a renamed or copied path goes. */
  target?: string
  /** One of the store's, or "mkdir" or "replace". */
  operation?: string
  revision?: string | null
}

type Entry = { path: string; mime: string }

export type ToolFileSituation = {
  /** What lies at the path and the target, below and above them, the protected file included. */
  entries: readonly Entry[]
  views: readonly CanvasFileView[]
  isCanvas(entry: Entry): boolean | Promise<boolean>
  /** Whether the running tool itself wrote this revision. */
  ownsWrite(path: string, revision: string): boolean
}

/** Refuses what only the app's own editors may do to a project's files, and what would collide with an open page. */
export async function assertToolFileMutation(change: ToolFileChange & ToolFileSituation) {
  const { path, target, operation = 'write', entries, views, isCanvas } = change
  const tree = entries.filter(entry => lies(entry.path, path))
  const leavesSource = operation === 'copy'
  const touched = [...(leavesSource ? [] : [path]), ...(target === undefined ? [] : [target])]

  if (target !== undefined || !tree.length) assertOpenPlace(target ?? path)
  touched.forEach(assertAgentMayWrite)
  if (reachesProtectedFile(change, tree)) throw protectedPathFailure()

  const changesFiles = tree.length > 0 && !leavesSource && operation !== 'mkdir'
  if (changesFiles && views.some(view => view.uncertain || view.busy))
    throw failure('画布正在同步状态或处理操作，暂不能直接修改已有文件；请稍后读取应用状态', 409)

  if (views.some(view => view.paths.some(held => touched.some(one => overlap(held, one)))))
    throw failure('这个文件正在Quorvex里打开，请改用画布或文档工具修改', 409)

  if (target !== undefined && isInternalAssetPath(target))
    throw failure('节点内部文件保持原位，请将副本保存到素材库目录', 409)
  if (leavesSource) return

  if (isInternalAssetPath(path) && !leavesNodeFilesAlone(change, tree))
    throw failure('节点内部文件保持原位；请用节点工具编辑，或另存到素材库后整理副本', 409)
  if (await someAsync(tree, isCanvas))
    throw failure('画布文件请使用画布工具修改、重命名或删除；复制请使用 duplicateCanvas', 409)
}

function reachesProtectedFile({ path, target, entries }: ToolFileChange & ToolFileSituation, tree: Entry[]) {
  const ends = target === undefined ? [path] : [path, target]
  const arrivals = target === undefined ? [] : tree.map(entry => target + entry.path.slice(path.length))
  const holdsOne = (end: string) =>
    entries.some(entry => isProtectedWorkspacePath(entry.path) && lies(entry.path, end))
  return [path, ...arrivals].some(isProtectedWorkspacePath) || ends.some(holdsOne)
}

/** A tool may add to the nodes' folders, and take back what it has just added. */
function leavesNodeFilesAlone(change: ToolFileChange & ToolFileSituation, tree: Entry[]) {
  const { path, operation = 'write', revision, entries, ownsWrite } = change
  if (operation === 'remove')
    return Boolean(revision && ownsWrite(path, revision)) && tree.every(entry => entry.path === path)
  const fileAbove = entries.some(entry => entry.mime !== FOLDER_MIME && lies(path, entry.path))
  return (operation === 'write' || operation === 'mkdir') && !tree.length && !fileAbove
}

/** Most disks ignore the case of letters. */
const lies = (path: string, folder: string) => isWithin(path.toLowerCase(), folder.toLowerCase())
const overlap = (one: string, other: string) => lies(one, other) || lies(other, one)
