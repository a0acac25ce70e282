import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { CanvasPoint } from '#creative-core/canvas-document'
import type { OpenCanvas } from '#renderer/canvas/core/commands/canvas-command'
import { canAddNode } from '#renderer/canvas/core/kinds/node-kinds'
import type { NodeData } from '#renderer/canvas/core/node/node-data'
import { placeInRows } from '#renderer/canvas/editing/placing/free-place'
import { occupiedBoxes } from '#renderer/canvas/editing/placing/place-beside'
import { placeInView } from '#renderer/canvas/editing/placing/place-in-view'
import type { WorkspaceFileClient } from '#renderer/files'
import { asMarkdown, nodeTypeOf, plannedSize } from './import-files.ts'
import { storedMediaPixels } from '#renderer/canvas/node-kit/media/media-size'
import { retainedPath, statCanvasAsset, type CanvasAsset } from './library-files.ts'
import { videoSize } from '#renderer/canvas/node-kit/media/video-size'

/**
 * Makes a node of each of the project's own files: all of them, or none when one can't be taken. Without a place, they
 * come into the middle of the view.
 */
export async function importWorkspaceFilesAsNodes(
  { graph, signal: canvasSignal }: OpenCanvas,
  files: WorkspaceFileClient,
  paths: readonly string[],
  at?: CanvasPoint,
) {
  const signal = canvasSignal()
  const plans = await Promise.all(paths.map(path => planNode(files, path, signal)))
  signal.throwIfAborted()

  const copies = plans
    .filter(({ asset, target }) => target !== asset.path)
    .map(({ asset: { path, revision }, target }) => ({ path, revision, target }))
  await files.copyBatch(copies, signal)
  signal.throwIfAborted()

  const place = placeInRows(at ?? placeInView.bind(null, graph), plans.length, occupiedBoxes(graph))
  graph.addNodes(
    plans.map(({ id, asset: { kind }, data }) => ({
      id,
      type: nodeTypeOf(kind),
      position: place(plannedSize(kind, storedMediaPixels(data))),
      data,
    })),
  )
  return plans.map(({ id }) => id)
}

async function planNode(files: WorkspaceFileClient, path: string, signal: AbortSignal) {
  const asset = await statCanvasAsset(files, path, signal)
  const type = nodeTypeOf(asset.kind)
  if (!canAddNode(type)) throw failure(msg`节点类型未启用：${type}`)
  const id = crypto.randomUUID()
  if (asset.kind === 'text') return { id, asset, target: path, data: await textData(files, asset, signal) }
  const target = retainedPath(id, path)
  // it then has its proportion, and its room, from the first moment
  const sizes = {
    image: () => files.readImageSize(path, signal).catch(() => undefined),
    video: () => videoSize(files.url(path)),
    audio: () => undefined,
  }
  const mediaPixels = await sizes[asset.kind]()
  return { id, asset, target, data: { ...mediaData(asset, target), ...(mediaPixels && { mediaPixels }) } }
}

async function textData(
  files: WorkspaceFileClient,
  { path, name, revision, mimeType }: CanvasAsset,
  signal: AbortSignal,
) {
  const { text, revision: read } = await files.readTextSnapshot(path, signal)
  if (read !== revision) throw failure('素材读取期间已更新，请重新导入', 409)
  return { label: name, textSnapshot: asMarkdown(text, mimeType), textSnapshotPath: path } satisfies NodeData
}

function mediaData({ kind, name, mimeType }: CanvasAsset, url: string): NodeData {
  const dataType = kind.toUpperCase() as 'IMAGE' | 'VIDEO' | 'AUDIO'
  return { label: name, outputs: { [kind]: { dataType, value: { url, mimeType } } } }
}
