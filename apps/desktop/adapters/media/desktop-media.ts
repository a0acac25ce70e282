import { join } from 'node:path'
import { createAudioSilence } from '#media-core/audio-silence'
import { createAudioWaveforms } from '#media-core/audio-waveforms'
import type { MediaFiles } from '#media-core/media-files'
import { createMediaPreviews } from './media-previews.ts'
import { MediaTools } from './media-tools.ts'
import { createVideoPlayback } from './video-playback.ts'

export type DesktopMedia = MediaFiles & {
  /** Resolves when ffmpeg and ffprobe can be run. */
  ensureTools(): Promise<void>
  stop(): Promise<void>
}

/** The media engine of this desktop. `cache` is the cache folder of the data directory. */
export function openDesktopMedia(cache: string): DesktopMedia {
  let tools: MediaTools | undefined
  const ensureTools = async () => {
    if (process.platform === 'linux') return // the system brings them
    tools ??= new MediaTools({ directory: cache })
    await tools.ensure()
  }
  const previews = createMediaPreviews(join(cache, 'previews'), ensureTools)
  const videos = createVideoPlayback(ensureTools)
  const silence = createAudioSilence({ ensureTools })
  const waveforms = createAudioWaveforms({ ensureTools })
  return {
    ensureTools,
    preview: previews.read,
    playback: videos.playback,
    waveform: waveforms.read,
    silence: silence.read,
    async stop() {
      tools?.stop()
      await Promise.all([previews, videos, silence, waveforms].map(service => service.stop()))
    },
  }
}
