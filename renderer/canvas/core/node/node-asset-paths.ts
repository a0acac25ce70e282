import { failure } from '#contracts/errors'
import { nodeFolder, nodeOf } from '#contracts/workspace/project-layout'
import { isWorkspacePath } from '#contracts/workspace/workspace-path'

/** The folder of the project that holds the node's own files. */
export function nodeAssetFolder(nodeId: string) {
  if (!nodeId || /[/\\]/.test(nodeId) || nodeId === '.' || nodeId === '..')
    throw failure('节点 ID 不能作为文件夹名称')
  return nodeFolder(nodeId)
}

/** The file that a node keeps its text in. A canvas may come from anybody, and name any other file or address. */
export const nodeTextPath = (nodeId: string, textPath: unknown) =>
  isWorkspacePath(textPath) && nodeOf(textPath) === nodeId ? textPath : undefined

/** A fresh place there for a file, with the source's ending. */
export function newNodeAssetPath(nodeId: string, sourceName: string) {
  const ending = /\.[a-z\d]{1,10}$/i.exec(sourceName)?.[0].toLowerCase() ?? ''
  return `${nodeAssetFolder(nodeId)}/${crypto.randomUUID()}${ending}`
}
