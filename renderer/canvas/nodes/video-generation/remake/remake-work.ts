import { failure, unlessMissing } from '#contracts/errors'
import type { VideoModel } from '#contracts/models/media-models'
import { canvasMediaPath } from '#creative-core/canvas-media'
import type { CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import type { CanvasWork } from '#renderer/canvas/core/services/canvas-work'
import type { FfmpegCommandFactory } from '#renderer/canvas/node-kit/ffmpeg/browser-ffmpeg'
import { storedModelKey } from '#renderer/canvas/node-kit/generation/models/model-key'
import type { VideoGenerationNodeData } from '#renderer/canvas/nodes/video-generation/settings/video-settings'
import { editDuration } from '#renderer/canvas/tools/video/rules/edit-material'
import type { WorkspaceFileClient } from '#renderer/files'
import type { GenerationClient, VideoRequest } from '#renderer/generation'
import { runFolder, type RemakePart, type SegmentRemakeRun } from './remake-run.ts'

/** What each step of a remake works with. */
export type RemakeWork = CanvasWork & {
  graph: CanvasGraph
  nodeId: string
  data: VideoGenerationNodeData
  /** The one that is chosen in the node. */
  model: VideoModel
  client: GenerationClient
  files: WorkspaceFileClient
  ffmpeg: () => Promise<FfmpegCommandFactory>
  /** Saves the canvas. */
  persist: () => Promise<void>
}

export const RECONFIRM = '片段或参数已变化，请重新确认报价'
export const MATERIAL_CHANGED = '素材已变化，请重新选择后操作'

/** Nothing for a file that is gone. */
export async function revisionOf({ files, step, signal }: RemakeWork, path: string) {
  return (await step(files.stat(path, signal).catch(unlessMissing)))?.revision
}

/** Fails unless the very video from which the node was made still arrives at it. */
export async function assertSource(work: RemakeWork) {
  const { graph, nodeId, data } = work
  const { nodeId: from, handle, file, revision } = data.segmentRemakeDraft!.source
  const arrives =
    canvasMediaPath(graph.findNode(from)?.data.outputs, handle) === file.url &&
    graph.edges.value.some(
      edge => edge.source === from && edge.sourceHandle === handle && edge.target === nodeId,
    )
  if (!arrives || (await revisionOf(work, file.url)) !== revision)
    throw failure('原视频已变化，请重新准备片段重拍节点', 409)
}

/** Fails unless these files of the run are as it has recorded them. */
export async function assertAssets(
  work: RemakeWork,
  { assetRevisions }: SegmentRemakeRun,
  paths: readonly string[],
) {
  for (const path of new Set(paths))
    if (!assetRevisions[path] || (await revisionOf(work, path)) !== assetRevisions[path])
      throw failure(MATERIAL_CHANGED, 409)
}

export const partFolder = ({ nodeId }: RemakeWork, run: SegmentRemakeRun, partId: string) =>
  `${runFolder(nodeId, run)}/${partId}`

/** What is ordered for one stretch, and asked the price of. Fails for a part that has been ordered before. */
export function partOrder(work: RemakeWork, run: SegmentRemakeRun, part: RemakePart): VideoRequest {
  const { model } = work
  if ((part.state === 'pending' && !part.taskRequestId) || part.completedRequestId)
    throw failure('原任务尚未确认，请继续取回，不会重新生成。', 409, {
      generationPending: true,
      requestId: part.completedRequestId,
    })
  if (storedModelKey(model) !== run.model) throw failure('当前模型不支持视频编辑')
  const { ratio, resolution, generateAudio, referenceHistory, references } = run
  const sent = ({ url, mimeType }: RemakePart['input']) => ({ path: url, mimeType })
  return {
    ...run.parameters,
    providerId: model.providerId,
    modelId: model.modelId,
    prompt: part.prompt,
    mode: 'edit',
    duration: editDuration(model, part.end - part.start),
    ratio,
    resolution,
    generateAudio,
    referenceHistory,
    videos: [sent(part.input)],
    images: references.images.map(sent),
    audios: references.audios.map(sent),
    outputDirectory: partFolder(work, run, part.id),
  }
}
