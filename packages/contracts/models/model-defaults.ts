import type { ImageModel, VideoModel } from './media-models.ts'

/** What sizes are ordered by; those without a number come last. */
export const leadingNumber = (size: string) => Number(/^\d+(\.\d+)?/.exec(size)?.[0] ?? Infinity)

/** The model's smallest size, of that shape if it has one. */
export function startingSize({ imageSizes = [], sizes = [] }: ImageModel, ratio = '') {
  const ordered = imageSizes.toSorted((one, other) => leadingNumber(one) - leadingNumber(other))
  const shaped = (value: string) => sizes.some(entry => entry.value === value && entry.ratio === ratio)
  return ordered.find(shaped) ?? ordered[0] ?? ''
}

/** The shape that goes with a size: its own, else the wished one if the model has it, else the model's first. */
export function ratioForSize({ imageRatios = [], sizes = [] }: ImageModel, size: string, wished = '') {
  const own = sizes.find(({ value }) => value === size)?.ratio
  if (own && own !== 'auto') return own
  return !imageRatios.length || imageRatios.includes(wished) ? wished : imageRatios[0]!
}

/** What a new node orders of this model, given what the user has chosen so far. */
export function imageDefaults(model: ImageModel, wish: { size?: string; ratio?: string } = {}) {
  const size = wish.size || startingSize(model, wish.ratio)
  return { size, ratio: wish.ratio || ratioForSize(model, size), format: model.formats?.[0] ?? '', count: 1 }
}

/** What a video from a text alone can be like. Resolutions are those for the duration, where one is given. */
export function textVideoOptions(model: VideoModel, duration?: number) {
  const { durationResolutionMap: pairs = [], parameterRules: rules, unpricedSizes = [] } = model
  const { min = 0, max = model.maxDurationByMode?.text ?? Infinity } = rules?.durationByMode?.text ?? {}
  const durations = model.durations ?? [...new Set(pairs.flatMap(pair => pair.duration))]
  const paired = pairs.filter(pair => duration === undefined || pair.duration.includes(duration))
  const resolutions = pairs.length
    ? paired.flatMap(pair => pair.resolution)
    : (model.sizes ?? []).map(size => size.value)
  return {
    durations: durations.filter(seconds => seconds < 0 || (min <= seconds && seconds <= max)),
    resolutions: [...new Set(resolutions)].filter(
      name => !unpricedSizes.includes(name) && (rules?.resolutionsByMode?.text?.includes(name) ?? true),
    ),
    ratios: rules?.ratiosByMode?.text ?? model.ratios ?? [],
  }
}

/** What a video from a text is ordered with, unless the user says more; as `imageDefaults` for pictures. */
export function videoDefaults(model: VideoModel, wish: { duration?: number } = {}) {
  const { durations, ratios } = textVideoOptions(model)
  const duration =
    wish.duration ?? durations.find(seconds => seconds === model.defaultDuration) ?? durations[0]
  const [resolution = ''] = textVideoOptions(model, duration).resolutions
  return { duration, resolution, ratio: ratios[0] ?? '', generateAudio: Boolean(model.audio) }
}
