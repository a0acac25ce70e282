import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { ImageModel, ReferenceInput } from '#contracts/models/media-models'
import { type WorkspaceFileClient, readDataUrl } from '#renderer/files'
import { withImage } from '#renderer/media'
import type { ImageReference, ImageRequest } from './generation-requests.ts'

type ReferenceFile = { path: string; revision?: string; fit?: ReturnType<typeof fitOf> }
type ImageReferences = { referenceFiles: ReferenceFile[] } | { references: string[] } | undefined

/** What a region can be redrawn in. */
const MOST_EDGE = 8192
const MOST_PIXELS = 36_000_000

/** Pictures that only a browser can draw. */
const isDrawing = ({ mimeType = '' }: ImageReference) => /^image\/(svg|avif|hei[cf])/.test(mimeType)

/** The images of an order as the server takes them: project files by name, anything else with its bytes. */
export async function prepareImageReferences(
  { images = [], edit }: ImageRequest,
  model: Pick<ImageModel, 'maxReferences' | 'referenceInputs'> | undefined,
  files: WorkspaceFileClient,
  signal?: AbortSignal,
): Promise<ImageReferences> {
  const { maxReferences = Infinity, referenceInputs } = model ?? {}
  if (images.length > maxReferences) throw failure(msg`当前模型最多支持 ${maxReferences} 张参考图`)
  if (!images.length) return undefined
  if (!images.some(image => isDrawing(image) || /^(data:|blob:|https?:|\/)/i.test(image.path))) {
    const revisionOf = (path: string) =>
      URL.parse(files.url(path), location.origin)?.searchParams.get('v') ?? undefined
    return {
      referenceFiles: images.map(({ path, size }) => ({
        path,
        revision: revisionOf(path),
        fit: fitOf(referenceInputs?.image, { size, png: edit ? true : undefined }),
      })),
    }
  }
  const references: string[] = []
  // one by one: their bytes are held in memory
  for (const image of images) {
    const file = await files.read(image.path, signal)
    references.push(
      isDrawing(image)
        ? await dataAddress(await convertToPng(file, image.size, signal))
        : await dataAddress(file, image.mimeType),
    )
  }
  return { references }
}

/**
 * What the main process makes a copy by, where the file itself is too large for the model or of another type. A region is
 * drawn on exact pixels, which a PNG keeps.
 */
export function fitOf(
  input: ReferenceInput | undefined,
  exact?: Pick<ImageReference, 'size'> & { png?: true },
) {
  const { mimes, maxBytes, exclusiveMaxBytes, maxEdge, maxPixels } = input ?? {}
  const most = maxBytes && exclusiveMaxBytes ? maxBytes - 1 : maxBytes
  const fit = { ...exact, mimes, maxBytes: most, maxEdge, maxPixels }
  return Object.values(fit).some(limit => limit !== undefined) ? fit : undefined
}

function convertToPng(file: Blob, size?: ImageReference['size'], signal?: AbortSignal) {
  const draw = (image: HTMLImageElement) => {
    const { width, height } = size ?? { width: image.naturalWidth, height: image.naturalHeight }
    if (Math.max(width, height) > MOST_EDGE || width * height > MOST_PIXELS)
      throw failure('图片超过局部编辑上限（单边 8192 像素、合计 3600 万像素）')
    const canvas = new OffscreenCanvas(width, height)
    const drawing = canvas.getContext('2d')
    if (!drawing) throw failure('无法创建蒙版画布')
    drawing.drawImage(image, 0, 0, width, height)
    return canvas.convertToBlob({ type: 'image/png' })
  }
  return withImage(file, draw, signal)
}

const dataAddress = (file: Blob, mimeType?: string) =>
  readDataUrl(new Blob([file], { type: file.type || mimeType || 'application/octet-stream' }))
