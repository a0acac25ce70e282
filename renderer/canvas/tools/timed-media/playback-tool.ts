import { failure } from '#contracts/errors'
import { useNodeTools } from '#renderer/canvas/node-kit/functions/node-tools'
import { controlPlaybackTool } from './playback-tool-text.ts'

/** In a player: agents can read and control it. `load` comes before all that needs the media. */
export function registerPlaybackControlTool(
  element: () => HTMLMediaElement | null,
  load?: (signal: AbortSignal) => Promise<unknown>,
  fullscreenTarget: () => Element | null = element,
  length = () => element()?.duration,
) {
  function player() {
    const media = element()
    if (!media) throw failure('播放器尚未就绪', 409)
    return media
  }

  function status() {
    const { paused, currentTime, volume, muted, playbackRate, readyState } = player()
    const fullscreen = document.fullscreenElement === fullscreenTarget()
    const duration = Number.isFinite(length()) ? length() : null
    return { paused, currentTime, duration, volume, muted, playbackRate, readyState, fullscreen }
  }

  useNodeTools().register({
    ...controlPlaybackTool,
    async execute({ action, time, volume, muted }, { signal }) {
      if (action === 'pause') element()?.pause()
      if (action === 'pause' || action === 'status') return status()
      await load?.(signal)
      signal.throwIfAborted()
      const media = player()
      if (action === 'seek') {
        if (time === undefined || !Number.isFinite(media.duration) || time > media.duration)
          throw failure('请等待媒体加载并提供时长范围内的 time')
        media.currentTime = time
      }
      if (volume !== undefined) media.volume = volume
      if (muted !== undefined) media.muted = muted
      if (action === 'play') await media.play()
      if (action === 'fullscreen') await fullscreenTarget()?.requestFullscreen()
      if (action === 'exitFullscreen' && document.fullscreenElement) await document.exitFullscreen()
      return status()
    },
  })
}
