import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { ImageModel } from '#contracts/models/media-models'
import type { Size } from '#renderer/canvas/core/graph/box'
import type { CanvasWork } from '#renderer/canvas/core/services/canvas-work'
import type { OutputChoice } from '#renderer/canvas/node-kit/generation/models/image-sizes'
import { storedModelKey } from '#renderer/canvas/node-kit/generation/models/model-key'
import { orderedOutput } from '#renderer/canvas/node-kit/generation/models/ordered-output'
import type { PanoramaMode } from '#renderer/canvas/tools/image-stages/panorama-view'
import { buildCameraAnglePrompt } from '#renderer/canvas/tools/image-tools/angle/angle-prompt'
import { CAMERA_LIMITS, parseMultiAngleSettings } from '#renderer/canvas/tools/image-stages/angle-settings'
import { addDerivedGeneration } from '#renderer/canvas/tools/image-tools/derived-generation'
import { imageModels, preferredModel } from '#renderer/canvas/tools/image-tools/image-models'
import {
  parseLightingSettings,
  relightPresetById,
} from '#renderer/canvas/tools/image-stages/lighting-settings'
import { buildRelightPrompt } from '#renderer/canvas/tools/image-tools/lighting/relight-prompt'
import { buildPanoramaPrompt } from '#renderer/canvas/tools/image-tools/panorama/panorama-prompt'
import {
  panoramaSizeForModel,
  panoramaWidths,
} from '#renderer/canvas/tools/image-tools/panorama/panorama-size'
import type { Picture } from '#renderer/canvas/tools/image-tools/picture'
import { readSourceSize } from '#renderer/canvas/tools/image-tools/source-picture'
import { translateUi } from '#renderer/i18n'

export type VariationWish = Partial<OutputChoice> & {
  kind: 'lighting' | 'angle' | PanoramaMode
  model: ImageModel
  /** Of the lights or the camera. */
  settings?: { preset?: string; elevation?: number }
}

export const variationLabels = {
  lighting: '打光',
  angle: '多角度',
  sphere: '720°全景图',
  cylinder: '360°环绕图',
}

/**
 * A node that shows the picture in another light, from another angle or all around. What the user has set in the panel
 * for it counts, and stays as it is.
 */
export async function prepareVariation(picture: Picture, work: CanvasWork, wish: VariationWish) {
  const output = outputOf(wish, await readSourceSize(picture.files(), picture.image()!, work))
  if (!output) throw failure('当前模型不支持指定输出尺寸或比例')
  const request = {
    label: translateUi(variationLabels[wish.kind]),
    prompt: promptOf(picture, wish),
    model: storedModelKey(wish.model),
    ...output,
  }
  return { ...(await addDerivedGeneration(picture, work, request)), ...output }
}

function outputOf({ kind, model, size, ratio }: VariationWish, picture: Size) {
  if (kind === 'sphere' || kind === 'cylinder') return panoramaSizeForModel(model, kind, size)
  const isListed = (value = '', list: string[] = []) => list.length > 0 && (!value || list.includes(value))
  if (!isListed(size, model.imageSizes) || !isListed(ratio, model.imageRatios)) return
  return orderedOutput(model, { size, ratio, picture })
}

function promptOf({ node: { data } }: Picture, { kind, settings = {} }: VariationWish) {
  if (kind === 'lighting') {
    const preset = relightPresetById(settings.preset)?.settings
    const usual = parseLightingSettings(data.lighting)
    return buildRelightPrompt(parseLightingSettings({ ...usual, ...preset, ...settings }))
  }
  if (kind !== 'angle') return buildPanoramaPrompt(kind)
  if (Math.abs(settings.elevation ?? 0) > CAMERA_LIMITS.elevation)
    throw failure('多角度俯仰范围为 -80 到 80 度')
  const usual = parseMultiAngleSettings(data.multiAngle)
  return buildCameraAnglePrompt(parseMultiAngleSettings({ ...usual, ...settings }))
}

/** With the node's own model where that can make one. */
export async function preparePanorama(picture: Picture, work: CanvasWork, kind: PanoramaMode) {
  const capable = imageModels(await work.step(picture.models())).filter(model =>
    panoramaSizeForModel(model, kind),
  )
  const model = preferredModel(capable, picture.node.data.model)
  const ratio = `${panoramaWidths[kind]}:1`
  if (!model) throw failure(msg`当前可用模型暂不支持 ${ratio} 全景生成，可导入已有全景图进行预览和取景。`)
  return prepareVariation(picture, work, { kind, model })
}
