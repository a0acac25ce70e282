import { untilAborted } from '#contracts/until-aborted'

/** A decoded image. Release it when it has been drawn: large ones hold much memory. */
export async function loadImage(address: string, signal?: AbortSignal, crossOrigin?: string) {
  signal?.throwIfAborted()
  const image = new Image()
  const release = () => unloadImage(image)
  image.decoding = 'async'
  if (crossOrigin !== undefined && !address.startsWith('data:')) image.crossOrigin = crossOrigin
  const { promise: loaded, resolve, reject } = Promise.withResolvers<unknown>()
  image.onload = resolve
  image.onerror = () => reject(new Error('Unable to load image'))
  image.src = address
  try {
    await untilAborted(loaded, signal)
    if (!image.naturalWidth || !image.naturalHeight) throw new Error('Invalid image dimensions')
    return { image, release }
  } catch (error) {
    release()
    throw error
  }
}

/** Lends the picture that a file holds, decoded, for as long as the work with it takes. */
export async function withImage<Result>(
  file: Blob,
  work: (image: HTMLImageElement) => Result | Promise<Result>,
  signal?: AbortSignal,
) {
  const address = URL.createObjectURL(file)
  try {
    const { image, release } = await loadImage(address, signal)
    try {
      return await work(image)
    } finally {
      release()
    }
  } finally {
    URL.revokeObjectURL(address)
  }
}

/** Waits until an image can be drawn at once. Of one that was let go meanwhile, Chromium itself would never tell. */
export async function decodeImage(image: HTMLImageElement, signal: AbortSignal) {
  try {
    await untilAborted(image.decode(), signal)
  } finally {
    if (signal.aborted) unloadImage(image)
  }
}

/**
 * Ends its request and frees its pixels. Without the attribute, Chromium would watch the window's size for the image,
 * and keep it for as long as the page.
 */
export function unloadImage(image: HTMLImageElement) {
  image.src = ''
}
