/*
 * Builds the project paths of the files kept for a node. The model path uses the id unchanged and
 * throws if it cannot name a folder, while the journal and index paths replace unsuitable
 * characters instead.
 */
import { failure } from '#contracts/errors'
import { nodeFolder } from '#contracts/workspace/project-layout'

/**
 * For example, "shot 1.a" becomes "shot_1_a".
 */
const folderOf = (nodeId: string) => nodeFolder(nodeId.replace(/[^A-Za-z0-9_-]/g, '_'))

export function directorModelPath(nodeId: string) {
  // Slashes are refused anywhere, dots only when the whole id is "." or "..".
  if (!nodeId || /[/\\]|^\.\.?$/.test(nodeId)) throw failure('节点 ID 不能作为文件夹名称')
  return `${nodeFolder(nodeId)}/model.json`
}

export const journalPath = (nodeId: string, commandId: string) =>
  `${folderOf(nodeId)}/journal/${commandId}.json`
export const pendingJournalFolder = (nodeId: string) => `${folderOf(nodeId)}/journal/pending`
export const pendingJournalPath = (nodeId: string, commandId: string) =>
  `${pendingJournalFolder(nodeId)}/${commandId}.json`
export const directorAssetIndexPath = (nodeId: string) => `${folderOf(nodeId)}/asset-index.json`
export const directorExternalAssetIndexPath = (nodeId: string) => `${folderOf(nodeId)}/external-assets.json`
