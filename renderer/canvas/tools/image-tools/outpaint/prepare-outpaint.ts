import { failure } from '#contracts/errors'
import { OUTPAINT_MASK } from '#contracts/workspace/project-layout'
import type { CanvasWork } from '#renderer/canvas/core/services/canvas-work'
import { firstListed, sizeMultiple } from '#renderer/canvas/node-kit/generation/models/image-sizes'
import { createSurface, encodeSurface } from '#renderer/canvas/tools/drawing-surface'
import { modelByKey } from '#renderer/canvas/tools/image-tools/image-models'
import type { Picture } from '#renderer/canvas/tools/image-tools/picture'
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
import type { PreparedOutpaint } from './prepared-outpaint.ts'

export const NO_OUTPAINT_MODEL = '暂无支持蒙版扩图的可用模型'
const PROMPT = '自然延展画面的环境、光线与纹理，衔接原图边缘，尽可能保留原图内容，不添加无关主体。'

export const isOutpaintPrompt = (prompt: string) => prompt.trim().length >= 2 && prompt.length <= 10_000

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
    if (size === `${geometry.width}x${geometry.height}`)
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

/** Picture and mask are clear where the model is to paint; where the source lies, the mask is black. */
async function buildOutpaintFiles(source: ImageBitmap, layout: OutpaintLayout, work: CanvasWork) {
  async function draw(name: string, isMask: boolean) {
    const surface = createSurface(layout)
    if (isMask) surface.fillRect(layout.left, layout.top, source.width, source.height)
    else surface.drawImage(source, layout.left, layout.top)
    const png = await work.step(encodeSurface(surface))
    assertOutpaintPng(new Uint8Array(await png.slice(0, 33).arrayBuffer()), layout, isMask)
    return new File([png], name, { type: 'image/png' })
  }
  return { image: await draw('outpaint.png', false), mask: await draw(OUTPAINT_MASK, true) }
}
