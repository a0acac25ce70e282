import type { ImageModel } from '#contracts/models/media-models'
import { isSizeAllowed } from '#renderer/generation'
import { aspectRatioOf, lowestTerms, modelResolutionLabel } from '#renderer/models'

/** One size that a model offers, with the shape and the tier by which users choose it. */
export type SizeRow = { value: string; ratio: string; tier: string }

export function sizeRows(model: ImageModel): SizeRow[] {
  return (model.imageSizes ?? []).map(value => ({
    value,
    ratio:
      model.sizes?.find(size => size.value === value)?.ratio ||
      (value === 'auto' ? value : aspectRatioOf(value)),
    tier: value === 'auto' ? '' : modelResolutionLabel(value, model),
  }))
}

/** Its sizes are tiers that go with every ratio. */
export const hasFreeRatio = ({ sizes = [] }: Pick<ImageModel, 'sizes'>) =>
  sizes.length > 0 && sizes.every(({ ratio }) => !ratio)

/** The sides of a size such as "1536x1024". */
export function parseSizeDimensions(size: string): [number, number] | undefined {
  const [, width, height] = /^(\d+)x(\d+)$/.exec(size) ?? []
  return width ? [Number(width), Number(height)] : undefined
}

/** The ratio as a number; nothing for "auto". */
export function ratioValue(ratio: string) {
  const [width = 0, height = 0] = ratio.split(':').map(Number)
  return width > 0 && height > 0 ? width / height : undefined
}

const ratioOrder = 'auto 1:1 1:2 2:1 9:16 16:9 3:4 4:3 3:2 2:3 5:4 4:5 21:9 9:21'.split(' ')

/** As users expect them: the common ones first. */
export const orderedRatios = (ratios: readonly string[]) => {
  const place = (ratio: string) =>
    (ratioOrder.indexOf(ratio) + ratioOrder.length + 1) % (ratioOrder.length + 1)
  return ratios.toSorted((one, other) => place(one) - place(other))
}

/** From the smallest tier: <1K, 720P, 1K, 1.5K … */
export const orderedTiers = (rows: readonly SizeRow[]) =>
  [...new Set(rows.map(({ tier }) => tier).filter(Boolean))].sort(
    (one, other) => tierValue(one) - tierValue(other),
  )

function tierValue(tier: string) {
  const number = Number(/\d+(\.\d+)?/.exec(tier)?.[0] ?? 0)
  if (tier.startsWith('<')) return number / 2
  return /p$/i.test(tier) ? number / 1000 : number
}

/** The ratio that the settings mean, whichever of their fields says it; "auto" where none does. */
export function effectiveRatio(model: ImageModel, { size, ratio }: { size: string; ratio: string }) {
  if (hasFreeRatio(model)) return ratio || 'auto'
  const row = sizeRows(model).find(({ value }) => value === size)
  return row?.ratio || (parseSizeDimensions(size) && aspectRatioOf(size)) || ratio || 'auto'
}

/** The settings after a choice of ratio: the size follows, in the same tier where the model has it. */
export function withRatio(model: ImageModel, { size }: { size: string }, ratio: string) {
  const rows = sizeRows(model)
  const tier = rows.find(({ value }) => value === size)?.tier
  const fitting = rows.filter(row => row.ratio === ratio)
  const next = fitting.find(row => row.tier === tier) ?? fitting[0]
  return { ratio, size: hasFreeRatio(model) || !next ? size : next.value }
}

/** The settings after a choice of size: the ratio follows, as far as the model knows it. */
export function withSize(model: ImageModel, { ratio }: { ratio: string }, size: string) {
  if (hasFreeRatio(model)) return { size, ratio }
  const listed = model.sizes?.find(({ value }) => value === size)?.ratio
  const sides = parseSizeDimensions(size)
  if (listed || !sides) return { size, ratio: listed || ratio }
  const own = lowestTerms(...sides).join(':')
  return { size, ratio: model.imageRatios?.includes(own) ? own : '' }
}

export type OutputChoice = { size: string; ratio: string }

/** The settings after a choice of either, or of both: then the size has the last word. */
export function withChoice(model: ImageModel, current: OutputChoice, { size, ratio }: Partial<OutputChoice>) {
  const shaped = ratio ? withRatio(model, current, ratio) : { size: current.size, ratio: current.ratio }
  return size ? withSize(model, shaped, size) : shaped
}

/** The first of the values that is in the list; empty where none is. */
export const firstListed = (list: readonly string[] | undefined, ...values: unknown[]) =>
  (values.find(value => list?.includes(value as string)) as string | undefined) ?? ''

export const isSizeOffered = ({ imageSizes = [], customSize, sizeRule }: ImageModel, size: string) =>
  size !== '' &&
  (!imageSizes.length || imageSizes.includes(size) || Boolean(customSize && isSizeAllowed(sizeRule, size)))

/** What the sides of a model's own sizes are multiples of. */
export function sizeMultiple({ sizeRule }: ImageModel) {
  const multiple = sizeRule?.multipleOf ?? 1
  return Number.isSafeInteger(multiple) && multiple > 0 ? multiple : 1
}

export const qualityLabels: Record<string, string> = {
  auto: '自动',
  low: '低画质',
  medium: '标准画质',
  high: '高画质',
  xhigh: '超高画质',
  max: '极致画质',
}
