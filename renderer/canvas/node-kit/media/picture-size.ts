import type { Size } from '#renderer/canvas/core/graph/box'
import { withImage } from '#renderer/media'

/** Holds a picture's size and which way up it is. The rest of a large file would take its time. */
const HEAD_BYTES = 1024 * 1024

/** As it is shown: turned upright. Nothing for a file that isn't a picture after all. */
export const pictureSize = (file: Blob): Promise<Size | undefined> =>
  withImage(file.slice(0, HEAD_BYTES, file.type), image => ({
    width: image.naturalWidth,
    height: image.naturalHeight,
  })).catch(() => undefined) // the node finds out as it shows the whole file
