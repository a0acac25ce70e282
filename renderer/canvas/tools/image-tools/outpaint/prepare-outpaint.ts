import { failure } from '#contracts/errors'
import { isRecord } from '#contracts/json'
import {
  isInternalAssetPath,
  isProtectedWorkspacePath,
  isWorkspacePath,
} from '#contracts/workspace/workspace-path'
import type { CanvasWork } from '#renderer/canvas/core/services/canvas-work'
import { sizeMultiple } from '#renderer/canvas/node-kit/generation/models/image-sizes'
import { createSurface, encodeSurface } from '#renderer/canvas/tools/image-tools/drawing-surface'
import { modelByKey } from '#renderer/canvas/tools/image-tools/image-models'
import { firstListed } from '#renderer/canvas/tools/image-tools/output-choice'
import type { Picture, RegionConfig } from '#renderer/canvas/tools/image-tools/picture'
import { newPicture } from '#renderer/canvas/tools/image-tools/source-picture'
import type { PathRevision } from '#renderer/files'
import { translateUi } from '#renderer/i18n'
import {
  assertOutpaintPng,
  assertOutpaintUploadFits,
  computeOutpaintLayout,
  outpaintModels,
  outpaintSizeForModel,
  type OutpaintLayout,
  type OutpaintSettings,
} from './outpaint-layout.ts'

/** Kept by the node that shows the larger picture, as `preparedOutpaint`: all that ordering its new parts takes. */
export type PreparedOutpaint = {
  version: 1
  imagePath: string
  maskPath: string
  sourcePath: string
  imageRevision: string
  maskRevision: string
  geometry: OutpaintLayout
  imageBytes: number
  maskBytes: number
  config: RegionConfig
}

export const NO_OUTPAINT_MODEL = '暂无支持蒙版扩图的可用模型'
const PROMPT = '自然延展画面的环境、光线与纹理，衔接原图边缘，尽可能保留原图内容，不添加无关主体。'

export const isOutpaintPrompt = (prompt: string) => prompt.trim().length >= 2 && prompt.length <= 10_000

export function isPreparedOutpaint(value: unknown): value is PreparedOutpaint {
  if (!isRecord(value) || value.version !== 1 || !isRecord(value.config) || !isRecord(value.geometry))
    return false
  const own = [value.imagePath, value.maskPath].every(
    path => isWorkspacePath(path) && isInternalAssetPath(path),
  )
  return own && isWorkspacePath(value.sourcePath) && !isProtectedWorkspacePath(value.sourcePath)
}

/** Makes a node with the picture on a larger, clear one, and with the mask for it. No model is called. */
export async function prepareOutpaint(
  picture: Picture,
  work: CanvasWork,
  {
    model: key,
    prompt = translateUi(PROMPT),
    ...settings
  }: OutpaintSettings & { model: string; prompt?: string },
) {
  const model = modelByKey(outpaintModels(await work.step(picture.models())), key)
  if (!model) throw failure(NO_OUTPAINT_MODEL)
  if (!isOutpaintPrompt(prompt)) throw failure('扩图画布或蒙版无效，请重新准备')

  return picture.withSource(work, async source => {
    const geometry = computeOutpaintLayout(source, settings, sizeMultiple(model))
    const size = outpaintSizeForModel(model, geometry)
    const { image, mask } = await buildOutpaintFiles(source, geometry, work)
    assertOutpaintUploadFits(model, image.size, mask.size)

    const { providerId, modelId, imageRatios } = model
    const record = ([stored, storedMask]: PathRevision[]): PreparedOutpaint => ({
      version: 1,
      imagePath: stored!.path,
      maskPath: storedMask!.path,
      sourcePath: picture.image()!.url,
      imageRevision: stored!.revision,
      maskRevision: storedMask!.revision,
      geometry,
      imageBytes: image.size,
      maskBytes: mask.size,
      config: { providerId, modelId, prompt: prompt.trim(), size, ratio: firstListed(imageRatios, 'auto') },
    })
    const media = newPicture(picture.node, translateUi('扩图'), image, geometry)
    const data = (stored: PathRevision[]) => ({ ...media.data, preparedOutpaint: record(stored) })
    const { nodeIds } = await picture.addMedia(work, {
      media: [{ ...media, companions: [mask], data }],
      beside: picture.node,
    })
    return { nodeId: nodeIds[0]! }
  })
}

/** Both are clear where the model is to paint; where the source lies, the mask is black. */
async function buildOutpaintFiles(source: ImageBitmap, layout: OutpaintLayout, work: CanvasWork) {
  async function draw(name: string, isMask: boolean) {
    const surface = createSurface(layout)
    if (isMask) surface.fillRect(layout.left, layout.top, source.width, source.height)
    else surface.drawImage(source, layout.left, layout.top)
    const png = await work.step(encodeSurface(surface))
    assertOutpaintPng(new Uint8Array(await png.slice(0, 33).arrayBuffer()), layout, isMask)
    return new File([png], name, { type: 'image/png' })
  }
  return { image: await draw('outpaint.png', false), mask: await draw('outpaint-mask.png', true) }
}
