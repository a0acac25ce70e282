/*
 * Runs the edits that ffmpeg makes to a node's video and turns the files into new nodes. There are
 * two ways in: the interface calls `open` and then `confirm`, while an agent calls the registered
 * tool, and both end in `runVideoAction`. That hands the work to the one `useMediaRun` of this
 * node, whose `running` flag keeps a second run from starting. `editor` says which action is open
 * and outlives a failed run. When the video's address or the `disabled` state changes, or the node
 * is deleted, the editor closes and the run is cancelled.
 */
import { ElMessage } from 'element-plus'
import { computed, shallowRef, watch } from 'vue'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { useCanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import { showMade } from '#renderer/canvas/editing/placing/show-nodes'
import { nodeTypeOf } from '#renderer/canvas/node-kit/intake/import-files'
import { videoFrameSize } from '#renderer/canvas/node-kit/media/media-size'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import {
  runVideoOperation,
  videoActionOutputs,
  type VideoAction,
  type VideoOperation,
  type VideoOperationResult,
} from '#renderer/canvas/tools/ffmpeg/video-operation'
import { useMediaRun, type MadeNode } from '#renderer/canvas/tools/timed-media/use-media-run'
import { processVideoTool } from '#renderer/canvas/tools/video/video-tools'
import { translateUi } from '#renderer/i18n'
import { isCancellation, showNodeErrorNotice } from '#renderer/kit'

export type VideoEdits = ReturnType<typeof useVideoEdits>

export type VideoEditsOptions = {
  video: () => MediaValue | undefined
  /** The node is busy with something else. */
  disabled: () => boolean
  /** Gets the new node after a trim that was opened by `openExtend`. */
  extendReady: (nodeId: string) => void
}

/** Translation keys. */
export const videoActionLabels: Record<VideoAction, string> = {
  extractAudio: '提取音轨',
  separate: '分离音视频',
  trim: '片段截取',
  crop: '画面裁剪',
  speed: '视频变速',
}

/**
 * One text for two checks: the run's own and the one against the revision that the editor saw.
 */
const SOURCE_CHANGED = '原视频已变化，请重新处理'
/**
 * Looked up by output kind, so each kind that an action makes needs an entry.
 */
const plannedFiles = { video: 'video.mp4', audio: 'audio.m4a' }

/** The five things that this device does to a node's video, for people and for agents, and which editor is open. */
export function useVideoEdits(context: NodeContext, { video, disabled, extendReady }: VideoEditsOptions) {
  const graph = useCanvasGraph()
  const run = useMediaRun(context, {
    kindMissing: '请先启用所需的视频或音频节点插件',
    sourceChanged: SOURCE_CHANGED,
    nodeChanged: '画布节点已变化，请重新处理',
    notCleaned: '部分临时媒体文件清理失败',
  })
  // Undefined while no editor is open. `extend` marks a trim whose result goes to `extendReady`.
  const editor = shallowRef<{ action: VideoAction; extend: boolean }>()
  // Asked again at each way in, since the video may vanish or a run may start while an editor is
  // open. `runVideoAction` relies on it when it takes `video()` as given.
  const canBegin = () => !run.running.value && !disabled() && video() !== undefined

  // Extracting and separating need no settings, so they run at once. The editor is set even for
  // them, because `confirm` takes the action from it and would otherwise return without doing
  // anything.
  function open(action: VideoAction, extend = false) {
    if (!canBegin()) return
    editor.value = { action, extend }
    if (extend) ElMessage.info(translateUi('请截取续写前置视频'))
    if (action === 'extractAudio' || action === 'separate') void confirm()
  }

  /** Runs the open editor's action. After a failure the editor stays, with its values. */
  async function confirm(settings: Partial<VideoOperation> = {}, revision?: string) {
    if (!editor.value || !canBegin()) return
    const { action, extend } = editor.value
    const label = translateUi(videoActionLabels[action])
    try {
      // The action comes last, so that one within `settings` can't replace the action of the open
      // editor.
      const { nodeIds } = await runVideoAction({ ...settings, action }, { revision })
      editor.value = undefined
      ElMessage.success(translateUi(msg`${label}完成，已生成 ${nodeIds.length} 个节点`))
      // An extension goes on with the first node made, so the step that shows new nodes is left to
      // the other actions.
      if (extend) extendReady(nodeIds[0]!)
      else await showMade(graph, context.node.id, nodeIds, { gently: true })
    } catch (error) {
      // A cancelled run closes the editor as a success does; after other errors it stays open for
      // another try.
      if (isCancellation(error)) editor.value = undefined
      showNodeErrorNotice(error, translateUi(msg`${label}失败`))
    }
  }

  // Expects that the caller has asked `canBegin`. Without a `revision`, as when an agent calls,
  // `seen` is left out and there is no earlier reading to compare with.
  async function runVideoAction(
    operation: VideoOperation,
    { signal, revision }: { signal?: AbortSignal; revision?: string },
  ) {
    // Read once, so that the run and ffmpeg get the same address even if the node's video changes
    // meanwhile.
    const source = video()!.url
    const kinds = videoActionOutputs[operation.action]
    const { nodes, result } = await run.start({
      source,
      kinds,
      signal,
      seen: revision ? { revision, changed: SOURCE_CHANGED } : undefined,
      // Its `signal` is the one the run hands in, not the caller's. The files are planned before
      // ffmpeg starts, as the command needs their paths.
      async make({ newFile, signal }) {
        const planned = kinds.map(kind => ({ kind, ...newFile(plannedFiles[kind]) }))
        // The kinds `video` and `audio` become `videoPath` and `audioPath`, the names under which
        // the operation takes its targets.
        const paths = Object.fromEntries(planned.map(({ kind, path }) => [`${kind}Path`, path]))
        const result = await runVideoOperation(
          await context.ffmpeg(signal),
          source,
          { ...operation, ...paths },
          signal,
        )
        const name = context.node.data.label || translateUi('视频')
        return { result, nodes: planned.map(file => resultNode(file, name, operation, result)) }
      },
    })
    const { start, end, width, height } = result
    const outputs = nodes.map(({ kind, media }) => ({ path: media.url, type: nodeTypeOf(kind) }))
    return { nodeIds: nodes.map(({ id }) => id), outputs, start, end, width, height }
  }

  context.nodeTools.register({
    ...processVideoTool,
    // Fails with a reason where `confirm` would silently return, since an agent has to learn why
    // nothing happened.
    execute(operation, { signal }) {
      const { action, start = NaN, end = NaN, crop, speed } = operation
      if (!canBegin()) throw failure('视频尚未就绪或正在处理', 409)
      // A missing time is NaN, and comparisons with NaN are false. Negating `end > start`
      // therefore refuses missing times too, which `end <= start` would let through.
      if (action === 'trim' && !(end > start)) throw failure('结束时间必须晚于开始时间')
      if (action === 'crop' && !crop) throw failure('画面裁剪需要裁剪坐标')
      if (action === 'speed' && !speed) throw failure('视频变速需要速度倍数')
      return runVideoAction(operation, { signal })
    },
  })

  // The editor closes before the wait, so it is gone while files are still being cleaned up.
  async function cancelAndWait() {
    editor.value = undefined
    await run.cancelAndWait()
  }
  // Reacts to a change of `disabled` in either direction, not only when the node becomes busy.
  watch([() => video()?.url, disabled], cancelAndWait)
  context.nodeEvent.on('delete', cancelAndWait)
  context.nodeEvent.on('save', reason => {
    if (reason === 'reload' && run.running.value) throw failure('视频处理中，请完成或取消后再刷新节点', 409)
  })

  // Does nothing during a run, as `confirm` still needs the editor to stay in case of failure.
  const close = () => void (run.running.value || (editor.value = undefined))
  return {
    editor,
    processing: run.running,
    cancelling: run.cancelling,
    /** The editor lies over the picture, with a bar below. */
    inlineEditing: computed(() => editor.value?.action === 'trim' || editor.value?.action === 'crop'),
    progressText: computed(() => translateUi(run.cancelling.value ? '正在取消并清理文件…' : '正在处理视频…')),
    cancelText: computed(() => translateUi(run.running.value ? '取消处理' : '取消')),
    // Passes on the action alone, so a caller can't turn on `extend` by a stray second argument.
    open: (action: VideoAction) => open(action),
    openExtend: () => open('trim', true),
    confirm,
    close,
    /** Stops the run, or else closes the editor. */
    cancel: () => (run.running.value ? run.cancel() : close()),
  }
}

/**
 * Makes one node from one planned file. All the labels are worked out before one is picked, so
 * `start`, `end` and `speed` must be numbers whatever the action; hence the default speed of 1.
 */
function resultNode(
  { id, kind }: { id: string; kind: 'video' | 'audio' },
  name: string,
  { action, speed = 1 }: VideoOperation,
  { start, end, shown, ...targets }: VideoOperationResult,
): MadeNode {
  const target = targets[kind]
  if (!target) throw failure('媒体输出缺失')
  const media = { url: target.path, mimeType: target.mimeType }
  // Sound leaves here, which is why the labels below can do without `extractAudio`.
  if (kind === 'audio')
    return { id, kind, media, label: `${name} · ${translateUi('音轨')}`, size: { width: 320, height: 200 } }
  // whole, since the same words alone are the names of tools: "Crop video"
  const label = {
    trim: msg`${name} · ${`${start.toFixed(2)}–${end.toFixed(2)}`} 秒`,
    crop: msg`${name} · 画面裁剪`,
    speed: `${name} · ${speed.toFixed(2)}×`,
    separate: msg`${name} · 静音视频`,
  }[action as Exclude<VideoAction, 'extractAudio'>]
  const { width, height } = videoFrameSize(shown)
  return {
    id,
    kind,
    media,
    label: translateUi(label),
    size: { width, height: height + 64 },
    data: { mediaPixels: shown },
  }
}
