import { ElMessage } from 'element-plus'
import { watch } from 'vue'
import { failure } from '#contracts/errors'
import type { Size } from '#renderer/canvas/core/graph/box'
import { canAddNode } from '#renderer/canvas/core/kinds/node-kinds'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import { grabVideoFrame, type VideoFrameChoice } from '#renderer/canvas/tools/ffmpeg/grab-frame'
import { useMediaRun, type RunTools } from '#renderer/canvas/tools/timed-media/use-media-run'
import { drawVideo, withHiddenVideo } from '#renderer/canvas/tools/video/video-stills'
import { captureVideoFrameTool } from '#renderer/canvas/tools/video/video-tools'
import { workspaceRefFromUrl } from '#renderer/files'
import { translateUi } from '#renderer/i18n'
import { showErrorToast } from '#renderer/kit'

export type CapturedPlayer = {
  src: () => string
  label: () => string
  disabled: () => boolean
  element: () => HTMLVideoElement | null
  currentTime: () => number
}

const frameNames = { current: '当前帧', first: '首帧', last: '尾帧' }

/** Makes an image node of a frame: for people the picture that they see, for agents the one that ffmpeg finds. */
export function useFrameCapture(context: NodeContext, player: CapturedPlayer) {
  const run = useMediaRun(context, {
    kindMissing: '请先启用图片节点插件',
    sourceChanged: '原节点已变化',
    nodeChanged: '画布节点已变化，请重新截帧',
    notCleaned: '截帧中断，临时图片清理失败',
  })
  watch([player.src, player.disabled], run.cancel)

  function sourcePath() {
    const path = workspaceRefFromUrl(player.src())?.path
    if (!path) throw failure('请先将原片导入项目')
    return path
  }

  const capture = <Still extends Size>(
    frame: VideoFrameChoice,
    write: (path: string, tools: RunTools) => Promise<Still>,
    signal?: AbortSignal,
  ) =>
    run.start({
      source: sourcePath(),
      kinds: ['image'],
      place: { gap: 40, step: 32 },
      signal,
      async make(tools) {
        const { id, path } = tools.newFile('frame.png')
        const still = await write(path, tools)
        const { width, height } = still
        const node = {
          id,
          kind: 'image' as const,
          media: { url: path, mimeType: 'image/png' },
          label: `${context.node.data.label || player.label()} · ${translateUi(frameNames[frame])}`,
          size: { width: (360 * width) / height + 2, height: 410 },
          data: { mediaPixels: { width, height } },
        }
        return { nodes: [node], answer: { nodeId: id, path, ...still } }
      },
    })

  async function captureFrame(frame: VideoFrameChoice) {
    const video = player.element()
    if (!video || player.disabled() || run.running.value) return
    const time = { current: player.currentTime(), first: 0, last: Infinity }[frame]
    try {
      // at once: a video that plays is at another frame by the time the run begins
      const isOnScreen = frame === 'current' && time > 0 && video.readyState >= 2 && !video.seeking
      const shown = isOnScreen ? drawVideo(video) : undefined
      await capture(frame, async (path, { files, signal }) => {
        const still = shown ?? (await stillAt(player.src(), time, signal))
        const png = await new Promise<Blob | null>(resolve => still.toBlob(resolve))
        if (!png) throw failure('截图生成失败')
        await files.write(path, png, true, signal)
        return { width: still.width, height: still.height }
      })
      ElMessage.success(translateUi('已截取为图片节点'))
    } catch (error) {
      showErrorToast(error, '截帧失败')
    }
  }

  context.nodeTools.register({
    ...captureVideoFrameTool,
    async execute({ frame }, { signal }) {
      if (player.disabled()) throw failure('视频处理中，请稍后重试', 409)
      if (run.running.value || !canAddNode('remote-imageNode'))
        throw failure('正在截帧或图片节点尚未启用', 409)
      const [source, time] = [sourcePath(), player.currentTime()]
      const grab = async (path: string, { signal }: RunTools) =>
        grabVideoFrame(await context.ffmpeg(signal), source, path, frame, time, signal)
      return (await capture(frame, grab, signal)).answer
    },
  })

  return { captureFrame, capturing: run.running, cancelAndWait: run.cancelAndWait }
}

const stillAt = (src: string, time: number, signal: AbortSignal) =>
  withHiddenVideo(src, signal, async (video, seek) => {
    await seek(time)
    return drawVideo(video)
  })
