import { failure } from '#contracts/errors'
import { probedContainerFormat } from '#contracts/media/media-formats'
import type { MediaKind, VideoModel } from '#contracts/models/media-models'
import { canvasMediaPath } from '#creative-core/canvas-media'
import { useCanvasGraph, type GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { canAddNode, findNodeKind } from '#renderer/canvas/core/kinds/node-kinds'
import { connectPorts } from '#renderer/canvas/core/ports/connection-rules'
import { promptReferenceItems, tiedPrompt } from '#renderer/canvas/core/ports/prompt-references'
import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import type { CanvasWork } from '#renderer/canvas/core/services/canvas-work'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { nodeBox, occupiedBoxes, placeBeside } from '#renderer/canvas/editing/placing/place-beside'
import { showMade } from '#renderer/canvas/editing/placing/show-nodes'
import { useFfmpegRunner } from '#renderer/canvas/node-kit/ffmpeg/use-ffmpeg-runner'
import { audioStreams, frameRate, positive, primaryVideoStream } from '#renderer/canvas/tools/ffmpeg/probe'
import { ffprobeFile } from '#renderer/canvas/tools/ffmpeg/run-command'
import { displaySize } from '#renderer/canvas/tools/ffmpeg/video-geometry'
import { videoIntentById, type VideoIntent } from '#renderer/canvas/tools/video-intents'
import {
  assertEditMaterials,
  editInputLimits,
  type EditMaterial,
} from '#renderer/canvas/tools/video/rules/edit-material'
import { remakeLimits, type SegmentRemakeDraft } from '#renderer/canvas/tools/video/rules/remake-draft'
import { translateUi } from '#renderer/i18n'
import { buildVideoEditNodeData, type EditChoice } from './edit-node-data.ts'
import type { EditReference } from './edit-references.ts'

/** An output on the canvas, with what is known of its file. */
export type ProbedOutput = Pick<EditReference, 'node' | 'handle' | 'file'> &
  EditMaterial & { revision: string }

export type VideoEdit = EditChoice & {
  intent: VideoIntent
  /** Empty for a node in which the user is yet to write it. */
  prompt: string
  source: ProbedOutput
  references?: readonly ProbedOutput[]
}

export const VIDEO_MAKER = 'remote-videoGenerationNode'
export const REMAKE_INTENT = 'video:retake-segment'
export const SOURCE_CHANGED = '原视频已变化或正在处理，请重新操作'
export const NO_MODEL = '当前没有支持此操作的视频模型'
export const STALE_REFERENCE = '参考素材已更新，请重新选择后操作'
const NEW_NODE = { width: 520, height: 400 }
const LEAST_NODE = { width: 480, height: 400 }
/** What a remake's timeline and prompt take below it. */
const REMAKE_PANEL_HEIGHT = 380

/** Makes the nodes that edit or remake a video, wired to all that they need. Nothing is ordered. */
export function useEditNodes(host: GraphNode) {
  const graph = useCanvasGraph()
  const batch = useCanvasService('batchCanvasHistory')
  const files = useCanvasService('workspaceFiles')
  const ffmpeg = useFfmpegRunner()

  async function probe(
    { step, signal }: CanvasWork,
    { node, handle, file, kind }: Pick<EditReference, 'node' | 'handle' | 'file'> & { kind: MediaKind },
  ): Promise<ProbedOutput> {
    const { size, mime, revision } = await step(files().stat(file.url, signal))
    const found = await step(ffprobeFile(await ffmpeg(signal), file.url, signal))
    const stream = kind === 'audio' ? audioStreams(found)[0] : primaryVideoStream(found)
    if (!stream) throw failure('无法读取素材信息')
    return {
      ...{
        node,
        handle,
        file: { ...file },
        kind,
        revision,
        sizeBytes: size,
        mimeType: mime || file.mimeType,
      },
      ...(kind !== 'audio' && displaySize(stream)),
      duration:
        kind === 'image' ? undefined : (positive(stream.duration) ?? positive(found.format?.duration)),
      fps: frameRate(stream).fps,
      format: probedContainerFormat(found.format ?? {}),
      codec: stream.codec_name ?? '',
    }
  }

  /** One step to undo; nothing is left of it where a wire can't be drawn. */
  async function addNode(
    work: CanvasWork & { byAgent?: boolean },
    intent: VideoIntent,
    inputs: readonly ProbedOutput[],
    data: ReturnType<typeof buildVideoEditNodeData>,
  ) {
    if (!canAddNode(VIDEO_MAKER)) throw failure('请先启用视频生成节点插件')
    const now = await work.step(Promise.all(inputs.map(({ file }) => files().stat(file.url, work.signal))))
    if (inputs.some(({ revision }, index) => revision !== now[index]!.revision))
      throw failure('素材已变化，请重新选择后操作', 409)

    const id = crypto.randomUUID()
    const label = `${host.data.label || translateUi('视频')} · ${translateUi(intent.label)}`
    await batch(() => {
      work.check()
      const isStill = ({ node, handle, file }: ProbedOutput) =>
        graph.findNode(node.id) === node && canvasMediaPath(node.data.outputs, handle) === file.url
      if (!inputs.every(isStill)) throw failure(STALE_REFERENCE, 409)
      const handles = findNodeKind(VIDEO_MAKER)!.ports
      const arriving = inputs.map(({ node, handle, kind }) => ({
        source: node.id,
        sourceHandle: handle,
        dataType: kind.toUpperCase(),
      }))
      const prompt = tiedPrompt(data.prompt, promptReferenceItems(arriving))
      graph.addNodes({
        id,
        type: VIDEO_MAKER,
        position: freePlace(),
        data: { ...data, ...prompt, label, handles },
      })
      const join = ({ node, handle }: ProbedOutput) =>
        connectPorts(graph, { source: node.id, sourceHandle: handle, target: id, targetHandle: 'in' })
      if (inputs.every(join)) return
      graph.removeNodes([id])
      throw failure('素材无法完整连接到编辑节点，请重新操作', 409)
    })
    void showMade(graph, host.id, [id], {
      byAgent: work.byAgent,
      duration: 200,
      panelHeight: intent.id === REMAKE_INTENT ? REMAKE_PANEL_HEIGHT : 0,
    })
    return id
  }

  function freePlace() {
    const roomy = (box: ReturnType<typeof nodeBox>) => ({
      ...box,
      width: Math.max(LEAST_NODE.width, box.width),
      height: Math.max(LEAST_NODE.height, box.height),
    })
    const others = occupiedBoxes(graph).map(roomy)
    return placeBeside(roomy(nodeBox(host)), NEW_NODE, others)
  }

  return {
    probe,
    probeSource: (work: CanvasWork, file: MediaValue) =>
      probe(work, { node: host, handle: 'video', file, kind: 'video' }),

    createLinkedEditNode(work: CanvasWork, edit: VideoEdit) {
      const { model, intent, prompt, source, references = [] } = edit
      assertEditMaterials(model, { source, references })
      const data = { ...buildVideoEditNodeData(edit, source, prompt), videoEditIntent: intent.id }
      return addNode(work, intent, [source, ...references], data)
    },

    createSegmentRemakeNode(work: CanvasWork, model: VideoModel, source: ProbedOutput) {
      const { handle, file, revision, duration = 0, width, height, fps } = source
      if (duration < remakeLimits.shortest) throw failure('原视频至少需要 4 秒')
      if (!width || !height || !fps) throw failure('无法读取素材信息')
      const longest = Math.min(remakeLimits.longest, duration)
      assertEditMaterials(forCutClips(model), { source: { ...source, duration: longest } })
      const segmentRemakeDraft: SegmentRemakeDraft = {
        version: 1,
        source: { nodeId: host.id, handle, file, revision, duration, width, height, fps },
        ranges: [],
      }
      const data = {
        ...buildVideoEditNodeData({ model }, { ...source, duration: longest }, ''),
        segmentRemakeDraft,
      }
      return addNode(work, videoIntentById(REMAKE_INTENT)!, [source], data)
    },
  }
}

/** The model sees only clips that are encoded for it, so the source's own format and rate don't matter. */
function forCutClips(model: VideoModel): VideoModel {
  const free = { maxBytes: 0, formats: [], mimes: [], codecs: [], minFps: 0, maxFps: 0 }
  const referenceInputsByMode = { edit: { video: { ...editInputLimits(model, 'video'), ...free } } }
  return { ...model, parameterRules: { ...model.parameterRules, referenceInputsByMode } }
}
