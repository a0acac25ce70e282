import type { Size } from '#renderer/canvas/placing/place-beside'
import { loadImage } from '#renderer/shell'

/** As it is shown: turned upright. Nothing for a file that isn't a picture after all. */
export async function pictureSize(file: Blob): Promise<Size | undefined> {
  const address = URL.createObjectURL(file)
  try {
    const { image, release } = await loadImage(address)
    const size = { width: image.naturalWidth, height: image.naturalHeight }
    release()
    return size
  } catch {
    return undefined // the node says so, and offers to take another
  } finally {
    URL.revokeObjectURL(address)
  }
}
