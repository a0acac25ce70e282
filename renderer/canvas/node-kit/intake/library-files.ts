import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { assetDisplayName } from '#contracts/workspace/asset-name'
import {
  isInternalAssetPath,
  isProtectedWorkspacePath,
  isWorkspacePath,
} from '#contracts/workspace/workspace-path'
import { newNodeAssetPath } from '#renderer/canvas/core/node/node-asset-paths'
import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import type { WorkspaceFileClient, WorkspaceFileStat } from '#renderer/files'
import {
  assertShown,
  classifyMediaFile,
  TEXT_LIMIT,
  type MediaKind,
} from '#renderer/canvas/node-kit/media/media-kinds'

export type CanvasAsset = WorkspaceFileStat & { name: string; kind: MediaKind; mimeType: string }

/** A file of the project that is to go into a node; fails when no node can hold it. */
export async function statCanvasAsset(
  files: WorkspaceFileClient,
  path: string,
  signal?: AbortSignal,
  mimeType = '',
): Promise<CanvasAsset> {
  if (!isWorkspacePath(path) || isProtectedWorkspacePath(path)) throw failure('请选择工作区内的素材文件')
  const found = await files.stat(path, signal)
  const name = assetDisplayName(found)
  const own = classifyMediaFile({ name, type: found.mime })
  const { kind, mimeType: type } = own.kind ? own : classifyMediaFile({ name, type: mimeType })
  if (!kind || !found.size || (kind === 'text' && found.size > TEXT_LIMIT))
    throw failure(msg`素材不支持导入或超过大小上限：${path}`)
  assertShown(name, type)
  return { ...found, name, kind, mimeType: type }
}

/**
 * Where a node finds a media file for as long as the canvas needs it: in its own folder, whatever becomes of the
 * library. Files of other nodes are never changed, so they are shared.
 */
export const retainedPath = (nodeId: string, path: string) =>
  isInternalAssetPath(path) ? path : newNodeAssetPath(nodeId, path)

/** Makes a file of the project a node's own. */
export async function retainNodeMedia(
  files: WorkspaceFileClient,
  nodeId: string,
  { path, kind, mimeType: declared }: { path: string; kind: MediaKind; mimeType?: string },
  signal?: AbortSignal,
): Promise<MediaValue> {
  const { revision, mimeType, ...asset } = await statCanvasAsset(files, path, signal, declared)
  if (asset.kind !== kind) throw failure('素材类型与节点不匹配')
  const url = retainedPath(nodeId, path)
  if (url !== path) await files.copy(path, url, signal, { revision })
  return { url, mimeType }
}
