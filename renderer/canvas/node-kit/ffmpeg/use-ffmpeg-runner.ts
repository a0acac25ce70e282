import { onScopeDispose } from 'vue'
import { failure } from '#contracts/errors'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { createBrowserFfmpeg } from './browser-ffmpeg.ts'

/** Gives ffmpeg for the canvas's project. Its commands end with the calling component, and with the signal. */
export function useFfmpegRunner() {
  const directory = useCanvasService('workspaceDirectory')
  const component = new AbortController()
  onScopeDispose(() => component.abort())
  return async (signal?: AbortSignal) => {
    if (!directory) throw failure('当前画布未提供工作区目录')
    return createBrowserFfmpeg(directory(), AbortSignal.any([component.signal, ...(signal ? [signal] : [])]))
  }
}
