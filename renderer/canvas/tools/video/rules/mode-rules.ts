import { parseJson, type JsonRecord } from '#contracts/json'
import type { VideoModel } from '#contracts/models/media-models'

/** A word, or the list of what the reference mode takes. Nodes store its JSON text. */
export type VideoMode = VideoModel['mode'][number]

/** What goes along with an order, as far as it decides whether the ratio follows the input. */
export type FrameCounts = {
  voices: number
  keyframes: number
  images: number
  firstFrame: boolean
  lastFrame: boolean
}

export const storedMode = (mode: VideoMode) => JSON.stringify(mode)

/** The name under which a model's rules know a mode, stored or not. The reference mode's is "image". */
export function generationModeOf(mode: unknown): string {
  if (Array.isArray(mode)) return 'image'
  if (typeof mode !== 'string' || !mode) return 'text'
  const decoded = parseJson(mode)
  return typeof decoded === 'string' ? decoded : Array.isArray(decoded) ? 'image' : mode
}

export const ratiosForMode = ({ parameterRules: rules, ratios }: VideoModel, mode: unknown) =>
  rules?.ratiosByMode?.[generationModeOf(mode)] ?? ratios ?? []

/** In ascending order; -1 leaves the length to the model. */
export function durationsForMode(model: VideoModel, mode: unknown) {
  const kind = generationModeOf(mode)
  const { min = 0, max = model.maxDurationByMode?.[kind] ?? Infinity } =
    model.parameterRules?.durationByMode?.[kind] ?? {}
  return [...new Set(model.durationResolutionMap?.flatMap(pair => pair.duration))]
    .filter(seconds => seconds < 0 || (min <= seconds && seconds <= max))
    .sort((one, other) => one - other)
}

export function resolutionsForDuration(
  model: VideoModel,
  mode: unknown,
  duration: number | undefined,
  parameters: JsonRecord = {},
) {
  const pairs = model.durationResolutionMap?.filter(pair => pair.duration.includes(duration!))
  const listed = [...new Set(pairs?.flatMap(pair => pair.resolution))]
  return filterResolutionsByRules(model, parameters, listed, mode)
}

function filterResolutionsByRules(
  { parameterRules: rules, controls }: VideoModel,
  parameters: JsonRecord,
  resolutions: string[],
  mode: unknown,
) {
  const byControl = Object.entries(rules?.resolutionsByControl ?? {}).map(([key, lists]) => {
    const value = parameters[key] ?? controls?.find(control => control.key === key)?.default ?? ''
    return lists[String(value)]
  })
  const lists = [rules?.resolutionsByMode?.[generationModeOf(mode)], ...byControl]
  return resolutions.filter(name => lists.every(list => !Array.isArray(list) || list.includes(name)))
}

/** A resolution that no duration has narrows nothing: it is the one that has to give way. */
export function durationsForResolution(
  model: VideoModel,
  mode: unknown,
  resolution: string,
  parameters: JsonRecord = {},
) {
  const all = durationsForMode(model, mode)
  const fitting = all.filter(
    seconds => seconds < 0 || resolutionsForDuration(model, mode, seconds, parameters).includes(resolution),
  )
  return fitting.some(seconds => seconds > 0) ? fitting : all
}

/** Which of "ratio", "duration" and "resolution" follow the input. */
export function inheritedParametersForMode(model: VideoModel, mode: unknown, counts?: FrameCounts) {
  const kind = generationModeOf(mode)
  const { inheritByMode, framePlusReferences } = model.parameterRules ?? {}
  const listed = inheritByMode?.[kind] ?? []
  if (!framePlusReferences || !counts || ['edit', 'extend', 'text'].includes(kind)) return listed

  const { voices, keyframes, images, firstFrame, lastFrame } = counts
  const startsFromOne =
    kind === 'image'
      ? firstFrame && images === 0
      : ['singleImage', 'endFrameOptional', 'startEndRequired'].includes(kind) && images === 1
  const others = listed.filter(key => key !== 'ratio')
  return startsFromOne && !voices && !keyframes && !lastFrame ? [...others, 'ratio'] : others
}
