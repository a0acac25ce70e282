import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { extractAudioForNode } from '#renderer/canvas/tools/ffmpeg/audio-operation'
import { isBrowserPlayableAudio } from '#renderer/canvas/tools/ffmpeg/audio-types'
import { useMediaNode } from '#renderer/canvas/node-kit/intake/use-media-node'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import { showErrorToast } from '#renderer/kit'

/** The sound that a node holds. A film, or a sound that the page can't play, becomes one that it can on its way in. */
export function useAudioFile(context: NodeContext, working: () => boolean) {
  const workspaceFiles = useCanvasService('workspaceFiles')
  const file = useMediaNode(context, 'audio', {
    working,
    uploaded(upload): void {
      if (isBrowserPlayableAudio(upload.mimeType)) file.show(upload)
      else void file.whileBusy(() => adoptUploadedAudio(upload))
    },
  })

  async function adoptUploadedAudio({ url, mimeType }: MediaValue) {
    const files = workspaceFiles()
    try {
      const made = (await extractAudioForNode(await context.ffmpeg(), url, mimeType))!
      file.show({ url: made.path, mimeType: made.mimeType })
    } catch (error) {
      showErrorToast(error, '无法从这个文件读取音频')
    }
    await files.discard(url).catch(() => undefined) // nothing uses it, so it only takes room
  }

  return file
}
