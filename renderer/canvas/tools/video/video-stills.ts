import { ref, watch } from 'vue'
import { failure } from '#contracts/errors'
import type { Size } from '#renderer/canvas/core/graph/box'
import { mediaDuration, mediaEvent } from '#renderer/canvas/tools/timed-media/media-element'
import { untilNextRun } from '#renderer/kit'
import { attachVideoSource } from '#renderer/media'

export const FILMSTRIP_FRAMES = 12
const FILMSTRIP_CELL = { width: 160, height: 96 }

/** Small pictures from even steps through a video, as they come. It ends early where the video can't be read. */
async function buildFilmstrip(
  src: string,
  signal: AbortSignal,
  add: (picture: string) => void,
  count = FILMSTRIP_FRAMES,
) {
  await withHiddenVideo(src, signal, async (video, seek) => {
    for (let frame = 0; frame < count; frame++) {
      await seek((mediaDuration(video) * (frame + 0.5)) / count)
      add(drawVideo(video, FILMSTRIP_CELL).toDataURL('image/jpeg', 0.75))
    }
  }).catch(() => undefined) // a strip with gaps still serves
}

/** Such pictures of the video at an address, or none while it is empty. */
export function useFilmstrip(address: () => string | undefined, count?: number) {
  const pictures = ref<string[]>([])
  watch(
    address,
    src => {
      const signal = untilNextRun()
      pictures.value = []
      if (src) void buildFilmstrip(src, signal, picture => pictures.value.push(picture), count)
    },
    { immediate: true },
  )
  return pictures
}

/** Length and size as a player knows them; a length of 0 for a video that states none. */
export async function readVideoMeasures(src: string, signal: AbortSignal) {
  const video = Object.assign(document.createElement('video'), { preload: 'metadata' })
  const release = attachVideoSource(video, src)
  return mediaEvent(video, 'loadedmetadata', { signal, failed: '视频读取失败' })
    .then(() => ({ duration: mediaDuration(video), width: video.videoWidth, height: video.videoHeight }))
    .finally(release)
}

/** Lends a player that nobody sees, and empties it afterwards. A time beyond the end means the last frame. */
export async function withHiddenVideo<Result>(
  src: string,
  signal: AbortSignal,
  use: (video: HTMLVideoElement, seek: (time: number) => Promise<void>) => Promise<Result>,
) {
  const video = Object.assign(document.createElement('video'), { muted: true, preload: 'auto' })
  const wait = { signal, failed: '无法读取视频帧', timedOut: '视频帧读取超时' }
  const release = attachVideoSource(video, src)
  try {
    await mediaEvent(video, 'loadeddata', wait)
    return await use(video, async time => {
      const within = Math.max(0, Math.min(time, video.duration - 0.001))
      if (!Number.isFinite(within)) throw failure(wait.failed)
      // also to where it stands: only after a seek is a frame sure to be there to draw
      video.currentTime = within
      await mediaEvent(video, 'seeked', wait)
    })
  } finally {
    release()
  }
}

/** What a player shows now, at its own size or covering another. */
export function drawVideo(video: HTMLVideoElement, size?: Size) {
  const { videoWidth, videoHeight } = video
  const { width, height } = size ?? { width: videoWidth, height: videoHeight }
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  const drawing = canvas.getContext('2d')
  if (!drawing || !videoWidth || !videoHeight) throw failure('视频帧尚未就绪')
  const scale = Math.max(width / videoWidth, height / videoHeight)
  const [across, down] = [videoWidth * scale, videoHeight * scale]
  drawing.drawImage(video, (width - across) / 2, (height - down) / 2, across, down)
  return canvas
}
