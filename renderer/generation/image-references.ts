import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { type WorkspaceFileClient, readDataUrl } from '#renderer/files'
import { loadImage } from '#renderer/media'
import type { ImageRequest } from './generation-requests.ts'

type ImageReferences =
  { referenceFiles: { path: string; revision?: string }[] } | { references: string[] } | undefined

/** What a region can be redrawn in. */
const MOST_EDGE = 8192
const MOST_PIXELS = 36_000_000

/** The images of an order as the server takes them: project files by name, anything else with its bytes. */
export async function prepareImageReferences(
  { images = [], edit }: ImageRequest,
  maxReferences: number | undefined,
  files: WorkspaceFileClient,
  signal?: AbortSignal,
): Promise<ImageReferences> {
  if (maxReferences !== undefined && images.length > maxReferences)
    throw failure(msg`当前模型最多支持 ${maxReferences} 张参考图`)
  if (!images.length) return undefined
  const [only] = images
  if (edit && images.length === 1 && only!.mimeType !== 'image/png') {
    const png = await convertToPng(await files.read(only!.path, signal), signal)
    return { references: [await dataAddress(png)] }
  }
  if (!images.some(({ path }) => /^(data:|blob:|https?:|\/)/i.test(path))) {
    const revisionOf = (path: string) =>
      URL.parse(files.url(path), location.origin)?.searchParams.get('v') ?? undefined
    return { referenceFiles: images.map(({ path }) => ({ path, revision: revisionOf(path) })) }
  }
  const references: string[] = []
  // one by one: their bytes are held in memory
  for (const { path, mimeType } of images)
    references.push(await dataAddress(await files.read(path, signal), mimeType))
  return { references }
}

/** A mask is drawn on the image's own pixels, which only a lossless copy keeps. */
async function convertToPng(file: Blob, signal?: AbortSignal) {
  const address = URL.createObjectURL(file)
  try {
    const { image, release } = await loadImage(address, signal)
    try {
      const { naturalWidth: width, naturalHeight: height } = image
      if (Math.max(width, height) > MOST_EDGE || width * height > MOST_PIXELS)
        throw failure('图片超过局部编辑上限（单边 8192 像素、合计 3600 万像素）')
      const canvas = new OffscreenCanvas(width, height)
      const drawing = canvas.getContext('2d')
      if (!drawing) throw failure('无法创建蒙版画布')
      drawing.drawImage(image, 0, 0)
      return await canvas.convertToBlob({ type: 'image/png' })
    } finally {
      release()
    }
  } finally {
    URL.revokeObjectURL(address)
  }
}

const dataAddress = (file: Blob, mimeType?: string) =>
  readDataUrl(new Blob([file], { type: file.type || mimeType || 'application/octet-stream' }))
