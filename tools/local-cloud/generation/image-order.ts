/*
 * Turns an image request into a priced picture plan without rendering or charging anything.
 * References are resolved to files first, then the request and each reference are held against the
 * model's record, and only after that are size, mask and price worked out. The first source has a
 * special part: its shape can decide the size of the picture, and a mask is checked against it.
 * The refusals thrown in this code carry status 422.
 */
import { stat } from 'node:fs/promises'
import { z } from 'zod'
import { failure } from '#contracts/errors'
import type { ReferenceInput } from '#contracts/models/media-models'
import type { PicturePlan } from '#tools/local-cloud/media/picture'
import { measure } from '#tools/local-cloud/media/ffmpeg'
import { assertMaskFits } from '#tools/local-cloud/media/mask'
import { imageModels, type ImageModel } from '#tools/local-cloud/models/image-models'
import { captionOf, commonFields, even, findModel, type Order, parseRatio } from './order.ts'
import type { Reference, References } from './references.ts'

const fraction = z.number().min(0).max(1)

export const imageInput = z.object({
  ...commonFields,
  size: z.string().optional(),
  count: z.number().int().min(1),
  format: z.enum(['png', 'jpeg', 'webp']).optional(),
  background: z.string().optional(),
  quality: z.string().optional(),
  layerDecomposition: z.boolean().default(false),
  referenceFiles: z.array(z.object({ path: z.string() })).default([]),
  references: z.array(z.string()).default([]),
  edit: z
    .object({
      mask: z.string().optional(),
      annotations: z.array(z.object({ box: z.tuple([fraction, fraction, fraction, fraction]) })).default([]),
    })
    .optional(),
})

export type ImageInput = z.infer<typeof imageInput>

/** How many pictures a decomposition gives: the whole, then its layers. */
const layerCount = 3

/**
 * `Promise.all` keeps the order of its input, so uploaded files come before inline ones.
 * `sources[0]` is therefore the first uploaded file, or the first inline one when nothing was
 * uploaded.
 */
export async function orderImage(input: ImageInput, references: References): Promise<Order> {
  const model = findModel(imageModels, input.model)
  const sources = await Promise.all([
    ...input.referenceFiles.map(({ path }) => located(references.resolve(path))),
    ...input.references.map(address => references.keepInline(address)),
  ])
  // Runs before any picture is measured, so a request with too many references is refused without
  // that work.
  assertFits(model, input, sources.length)
  for (const source of sources) await assertTakes(model, source)

  const format = input.format ?? (model.formats[0] as PicturePlan['format'])
  // A decomposition outranks a transparent background and sets the number of pictures itself,
  // whatever `count` says.
  const plan: PicturePlan = {
    kind: 'image',
    ...(await pictureSize(input, sources[0])),
    format,
    pictures: input.layerDecomposition ? layerCount : input.count,
    cutOut: input.layerDecomposition ? 'layers' : input.background === 'transparent' ? 'subject' : null,
    opaque: input.background === 'opaque',
    sources: sources.map(source => source.file),
    mask: input.edit?.mask ? (await references.keepInline(input.edit.mask)).file : null,
    boxes: input.edit?.annotations.map(({ box }) => box) ?? [],
    caption: captionOf(input.prompt),
  }
  // A mask only gets here with exactly one source, because `assertFits` refuses an edit with any
  // other number; that is what the `!` relies on.
  if (plan.mask) await assertMaskFits(plan.mask, plan.sources[0]!)
  // A size without a price of its own falls back to the model's general price. The factor is the
  // requested count and not `plan.pictures`, so a decomposition ordered with count 1 is charged
  // once for its three pictures.
  const price = model.creditsPerImageBySize[input.size ?? ''] ?? model.creditsPerImage
  return {
    model: model.modelId,
    modelLabel: model.label,
    prompt: input.prompt,
    points: price * input.count,
    plan,
  }
}

function located(reference: Reference | null) {
  if (!reference) throw failure('参考素材已失效，请重新上传', 422)
  return Promise.resolve(reference)
}

/**
 * The conditions are all evaluated, but only the first that applies is reported, so the order of
 * the rows decides which message a person sees.
 */
function assertFits(model: ImageModel, input: ImageInput, sources: number) {
  const { size, ratio, quality, count, format, edit } = input
  const refusals: [boolean, string][] = [
    [!input.prompt.trim() && sources === 0, '请输入提示词'],
    [sources > model.maxReferences, '参考图数量超过当前模型上限'],
    [count > model.maxCount, '生成数量超过当前模型上限'],
    [size !== undefined && !allowsSize(model, size), '当前模型不支持这个生成尺寸'],
    [Boolean(ratio) && !model.imageRatios.includes(ratio!), '当前模型不支持该比例'],
    [Boolean(quality) && !model.quality.includes(quality!), '当前模型不支持这个画质'],
    [model.unpricedSizes.includes(size ?? ''), '所选规格暂无价格'],
    [format !== undefined && !model.formats.includes(format), '当前模型不支持这个输出格式'],
    [edit !== undefined && sources !== 1, '局部重绘需要一张原图'],
    [edit?.mask !== undefined && model.regionEdit !== 'mask', '当前模型不支持这种局部重绘'],
    [Boolean(edit?.annotations.length) && model.regionEdit !== 'annotation', '当前模型不支持这种局部重绘'],
    [input.background === 'transparent' && !model.supportsTransparent, '当前模型不支持透明背景'],
    [input.background === 'transparent' && format === 'jpeg', '透明背景需要输出 png 或 webp 格式'],
    [input.layerDecomposition && !model.supportsLayerDecomposition, '当前模型不支持图层拆分'],
    [input.layerDecomposition && sources !== 1, '图层拆分只支持单张参考图'],
  ]
  const refusal = refusals.find(([applies]) => applies)
  if (refusal) throw failure(refusal[1], 422)
}

type PictureLimits = { referenceInputs: { image?: ReferenceInput } }

/** As its record tells the page. */
export async function assertTakes({ referenceInputs }: PictureLimits, { file, mime }: Reference) {
  // A record without image limits takes the picture unmeasured.
  if (!referenceInputs.image) return
  // Missing limits get defaults that pass: the picture's own type and an endless size. What
  // remains in `limits` are the numeric bounds.
  const { mimes = [mime], maxBytes = Infinity, ...limits } = referenceInputs.image
  const { width, height } = await measure(file)
  // Each key is the tail of two limit names, so `Edge` is tested against `minEdge` and `maxEdge`.
  // A 1920x1080 picture must have both 1920 and 1080 within the edge bounds, and 2073600 within
  // the pixel bounds.
  const measures = { Edge: [width, height], Pixels: [width * height], Ratio: [width / height] }
  const fits = Object.entries(measures).every(([name, values]) => {
    const [least = 0, most = Infinity] = [`min${name}`, `max${name}`].map(limit => limits[limit as 'minEdge'])
    return values.every(value => value >= least && value <= most)
  })
  if (!fits || !mimes.includes(mime) || (await stat(file)).size > maxBytes)
    throw failure('当前素材或参数不符合模型要求', 422)
}

/**
 * A listed size passes without arithmetic. Words and tiers such as "2k" pass only that way, since
 * `parseSize` gives null for them.
 */
function allowsSize({ imageSizes, customSize, sizeRule }: ImageModel, size: string) {
  if (imageSizes.includes(size)) return true
  const exact = parseSize(size)
  if (!customSize || !sizeRule || !exact) return false
  const { width, height } = exact
  const { multipleOf = 1, maxEdge = Infinity, minPixels, maxPixels, minRatio, maxRatio } = sizeRule
  const pixels = width * height
  return (
    width % multipleOf === 0 &&
    height % multipleOf === 0 &&
    Math.max(width, height) <= maxEdge &&
    pixels >= minPixels &&
    pixels <= maxPixels &&
    width / height >= minRatio &&
    width / height <= maxRatio
  )
}

function parseSize(size: string) {
  const [, width, height] = /^(\d{2,5})x(\d{2,5})$/.exec(size) ?? []
  return width && height ? { width: Number(width), height: Number(height) } : null
}

/** Exact sizes are taken as they are; a tier gives the long side; the rest follows the first reference. */
async function pictureSize({ size = 'auto', ratio }: ImageInput, first: Reference | undefined) {
  const exact = parseSize(size)
  if (exact) return exact
  const tier = /^([\d.]+)k$/i.exec(size)?.[1]
  const wanted = parseRatio(ratio)
  // The reference is measured only if the tier or the ratio is missing; with both given it has no
  // influence on the size.
  const model = first && (!tier || !wanted) ? await measure(first.file) : null
  const shape = wanted ?? (model ? model.width / model.height : 1)
  const longSide = tier
    ? Number(tier) * 1024
    : Math.min(4096, Math.max(model?.width ?? 0, model?.height ?? 0) || 1024)
  // The long side stays and the other shrinks: "2k" with 16:9 gives 2048 and 2048 / 1.778 = 1152,
  // while 9:16 gives 1152 by 2048.
  return { width: even(longSide * Math.min(1, shape)), height: even(longSide / Math.max(1, shape)) }
}
