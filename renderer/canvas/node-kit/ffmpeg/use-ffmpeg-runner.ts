import { onScopeDispose } from 'vue'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { createBrowserFfmpeg } from './browser-ffmpeg.ts'

/** Gives ffmpeg for the canvas's project. Its commands end with the calling component, and with the signal. */
export function useFfmpegRunner() {
  const directory = useCanvasService('workspaceDirectory')
  const component = new AbortController()
  onScopeDispose(() => component.abort())
  return async (signal?: AbortSignal) =>
    createBrowserFfmpeg(directory(), AbortSignal.any([component.signal, ...(signal ? [signal] : [])]))
}
