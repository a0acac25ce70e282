import type { Size } from '#renderer/canvas/core/graph/box'
import { loadImage } from '#renderer/media'

/** Holds a picture's size and which way up it is. The rest of a large file would take its time. */
const HEAD_BYTES = 1024 * 1024

/** As it is shown: turned upright. Nothing for a file that isn't a picture after all. */
export async function pictureSize(file: Blob): Promise<Size | undefined> {
  const address = URL.createObjectURL(file.slice(0, HEAD_BYTES, file.type))
  try {
    const { image, release } = await loadImage(address)
    const size = { width: image.naturalWidth, height: image.naturalHeight }
    release()
    return size
  } catch {
    return undefined // the node finds out as it shows the whole file
  } finally {
    URL.revokeObjectURL(address)
  }
}
