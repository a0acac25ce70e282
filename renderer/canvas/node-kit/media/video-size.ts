import type { Size } from '#renderer/canvas/core/graph/box'
import { unloadMedia } from '#renderer/media'

/** A video that takes longer to tell finds its room once it shows. */
const PATIENCE_MS = 1500

/** As a player shows it; nothing for a video that the window can't decode. */
export async function videoSize(address: string): Promise<Size | undefined> {
  const video = Object.assign(document.createElement('video'), { preload: 'metadata', src: address })
  await new Promise(resolve => {
    for (const name of ['loadedmetadata', 'error']) video.addEventListener(name, resolve, { once: true })
    setTimeout(resolve, PATIENCE_MS)
  })
  const { videoWidth: width, videoHeight: height } = video
  unloadMedia(video)
  return width && height ? { width, height } : undefined
}
