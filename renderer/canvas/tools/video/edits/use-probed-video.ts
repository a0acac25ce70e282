import { shallowReactive } from 'vue'
import { failure } from '#contracts/errors'
import { useCanvasWork } from '#renderer/canvas/core/services/canvas-work'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { useFfmpegRunner } from '#renderer/canvas/node-kit/ffmpeg/use-ffmpeg-runner'
import { readVideo, type ProbeStream } from '#renderer/canvas/tools/ffmpeg/probe'
import { ffprobeFile } from '#renderer/canvas/tools/ffmpeg/run-command'
import { describeError } from '#renderer/kit'

/**
 * Reads a video once, for an editor that lives no longer than the file is the node's. It has a `revision` when all is
 * well. `take` may refuse the picture by failing.
 */
export function useProbedVideo(path: string, take?: (picture: ProbeStream) => void) {
  const workspaceFiles = useCanvasService('workspaceFiles')
  const ffmpeg = useFfmpegRunner()
  const { step, signal } = useCanvasWork()()
  const probed = shallowReactive({ loading: true, error: '', revision: '' })

  async function read() {
    const readRevision = async () => (await step(workspaceFiles().stat(path, signal))).revision
    const revision = await readRevision()
    const { picture } = readVideo(await step(ffprobeFile(await ffmpeg(signal), path, signal)))
    if ((await readRevision()) !== revision) throw failure('原视频已变化，请重新处理', 409)
    take?.(picture)
    probed.revision = revision
  }
  read()
    .catch(error => (probed.error = describeError(error, '视频读取失败')?.message ?? ''))
    .finally(() => (probed.loading = false))
  return probed
}
