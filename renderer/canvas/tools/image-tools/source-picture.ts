import { failure } from '#contracts/errors'
import type { Size } from '#renderer/canvas/core/graph/box'
import type { GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import type { CanvasWork } from '#renderer/canvas/core/services/canvas-work'
import type { NewMedia } from '#renderer/canvas/editing/use-new-media-block'
import { assertLocalImageSize } from '#renderer/canvas/node-kit/media/image-limits'
import { createSurface, releaseSurface } from '#renderer/canvas/tools/drawing-surface'
import { isPlainWorkspacePath, type WorkspaceFileClient } from '#renderer/files'
import { translateUi } from '#renderer/i18n'
import { isCancellation } from '#renderer/kit'
import { withImage } from '#renderer/media'

export const SOURCE_CHANGED = '原图片已变化或正在处理，请重新操作'
const UNREADABLE = '无法读取有效原图片'
const MOST_BYTES = 200 * 1024 * 1024

/** Whatever went wrong, the user can do the same about it. */
export const orFail = <T>(result: Promise<T>, message: string) =>
  result.catch(cause => Promise.reject(isCancellation(cause) ? cause : failure(message, 422, { cause })))

/** As it is shown: turned upright. */
export const readSourceSize = (files: WorkspaceFileClient, { url }: MediaValue, work: CanvasWork) =>
  work.step(orFail(files.readImageSize(url, work.signal), '无法读取原图片尺寸'))

/** None for a picture that is no file of the project. */
export async function readSourceRevision(files: WorkspaceFileClient, { url }: MediaValue, work: CanvasWork) {
  if (!isPlainWorkspacePath(url)) return
  const { size, revision } = await work.step(orFail(files.stat(url, work.signal), UNREADABLE))
  if (size <= 0 || size > MOST_BYTES) throw failure(UNREADABLE)
  return revision
}

/** A node's picture, upright and ready to be drawn; one that is too large is never drawn. Close it afterwards. */
export async function readSource(files: WorkspaceFileClient, media: MediaValue, work: CanvasWork) {
  const revision = await readSourceRevision(files, media, work)
  const { width, height } = await readSourceSize(files, media, work)
  assertLocalImageSize(width, height)
  const bytes = await work.step(files.read(media.url, work.signal))
  if ((await readSourceRevision(files, media, work)) !== revision) throw failure(SOURCE_CHANGED, 409)

  const image = await orFail(
    decode(new Blob([bytes], { type: media.mimeType }), { width, height }),
    UNREADABLE,
  )
  try {
    work.check()
    assertLocalImageSize(image.width, image.height)
    return image
  } catch (error) {
    image.close()
    throw error
  }
}

/** Drawings of lines and curves have pixels only once they are shown, and some have no size but that. */
async function decode(file: Blob, shown: Size) {
  if (file.type !== 'image/svg+xml') return createImageBitmap(file)
  const surface = createSurface(shown)
  try {
    await withImage(file, image => surface.drawImage(image, 0, 0, shown.width, shown.height))
    return await createImageBitmap(surface.canvas)
  } finally {
    releaseSurface(surface)
  }
}

/** What is made from a node is called after it. */
export const derivedLabel = ({ data }: GraphNode, what: string) =>
  `${data.label || translateUi('图片')} · ${what}`

/** The room that a node with a picture of that shape takes on the canvas, its title included. */
export const pictureNodeSize = ({ width, height }: Size): Size => ({
  width: (width / height) * 360 + 2,
  height: 410,
})

/** A node for a PNG that was made from another node's picture. */
export const newPicture = (
  source: GraphNode,
  what: string,
  png: Blob,
  { width, height }: Size,
): NewMedia => ({
  file: new File([png], `${derivedLabel(source, what).replaceAll('/', ' ')}.png`, { type: 'image/png' }),
  label: derivedLabel(source, what),
  size: pictureNodeSize({ width, height }),
  data: { mediaPixels: { width, height } },
})
