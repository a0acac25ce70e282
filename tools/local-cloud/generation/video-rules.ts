/*
 * Decides whether a video request fits the chosen model and names the first reason against it.
 * assertFits gathers the conditions, with helpers for durations, resolutions, reference counts and
 * measured clips. Rules for a mode generally refine or replace the model's general limits, and a
 * limit that the record leaves out doesn't restrict. durationsOf also serves the order, which
 * reserves the longest length it returns.
 */
import { failure } from '#contracts/errors'
import type { ReferenceInput, VideoParameterRules } from '#contracts/models/media-models'
import type { Measure } from '#tools/local-cloud/media/ffmpeg'
import type { VideoModel } from '#tools/local-cloud/models/video-models'
import type { VideoInput } from './video-order.ts'

/** The service reads a model's record by itself, not with the page's code: a wrong order of the page shows then. */
export function assertFits(model: VideoModel, input: VideoInput, clips: readonly Measure[]) {
  const { mode, duration, resolution, ratio } = input
  const rules = model.parameterRules
  // Pictures count once however often they are named; keyframes and videos count per entry.
  const visuals = picturesOf(input).size + input.keyframes.length + input.videos.length
  // A list for the mode replaces the model's ratios; the two are not merged.
  const ratios = rules.ratiosByMode?.[mode] ?? model.ratios
  // The conditions are all computed before one is picked, so each must cope with input that an
  // earlier one refuses, such as an unknown mode. An array among the model's modes stands for
  // image.
  const refusals: [boolean, string][] = [
    [
      !model.mode.some(entry => (Array.isArray(entry) ? 'image' : entry) === mode),
      '当前模型不支持这个生成模式',
    ],
    [!input.prompt.trim() && visuals === 0, '请输入提示词'],
    [duration !== undefined && !durationsOf(model, mode).includes(duration), '当前模型不支持这个时长'],
    [model.unpricedSizes.includes(resolution ?? ''), '所选规格暂无价格'],
    [resolution !== undefined && !hasResolution(model, input, resolution), '当前模型不支持这个分辨率'],
    [ratio !== undefined && !ratios.includes(ratio), '当前模型不支持这个比例'],
    [
      mode !== 'text' && visuals + input.audios.length + input.referenceVoices.length === 0,
      '请先连入参考素材',
    ],
    [['edit', 'extend'].includes(mode) && input.videos.length === 0, '请先连入要处理的视频'],
    [!takesReferences(model, input), '参考素材数量超过当前模型上限'],
    [input.keyframes.length > model.keyframes, '关键帧数量超过当前模型上限'],
    [
      input.referenceVoices.length > (mode === 'text' ? 0 : (model.maxReferenceVoices ?? 0)),
      '预设声音数量超过当前模型上限',
    ],
    [!clips.every(clip => takesClip(clipLimits(model, mode), clip)), '参考视频不符合当前模型要求'],
  ]
  // The order of the list decides the message: a request with a wrong mode and a wrong duration
  // hears about the mode.
  const refusal = refusals.find(([applies]) => applies)
  if (refusal) throw failure(refusal[1], 422)
}

/**
 * Negative entries, which leave the length to the model, pass whatever the bounds. With durations
 * -1, 4, 8 and 12 and a maximum of 8, the result is -1, 4 and 8. The maximum by mode applies where
 * the mode's rule sets none.
 */
export function durationsOf(model: VideoModel, mode: string) {
  const { min = 0, max = model.maxDurationByMode[mode] ?? Infinity } =
    model.parameterRules.durationByMode?.[mode] ?? {}
  return model.durations.filter(seconds => seconds < 0 || (min <= seconds && seconds <= max))
}

/**
 * The set merges a picture given both as first frame and in images. Keyframes are left out, as
 * they have a limit of their own.
 */
const picturesOf = ({ firstFrame, lastFrame, image, images }: VideoInput) =>
  new Set([firstFrame, lastFrame, image, ...images].filter(Boolean))

function hasResolution(model: VideoModel, input: VideoInput, resolution: string) {
  const rules: VideoParameterRules = model.parameterRules
  const isGuided =
    input.keyframes.length + input.referenceVoices.length > 0 || (input.lastFrame && input.mode !== 'image')
  // The resolution must be in each list that exists; an undefined list lets it pass.
  const lists = [
    model.sizes.map(({ value }) => value),
    rules.resolutionsByMode?.[input.mode],
    rules.resolutionsByControl?.creativeMode?.[input.creativeMode ?? ''],
    isGuided ? rules.referenceResolutions : undefined,
  ]
  // An omitted duration counts as 0 and so never exceeds the longest one.
  const longest = model.maxDurationByResolution?.[resolution] ?? Infinity
  return (input.duration ?? 0) <= longest && lists.every(list => list?.includes(resolution) ?? true)
}

function takesReferences({ parameterRules: rules, referenceLimits: limits }: VideoModel, input: VideoInput) {
  // Applies to modes that the table below doesn't name: frames alone, or the full image limit if
  // the model mixes frames with references.
  const framed = { image: rules.framePlusReferences ? limits.image : limits.frames, video: 0, audio: 0 }
  const byMode: Record<string, typeof framed> = {
    text: { ...framed, image: 0 },
    singleImage: { ...framed, image: 1 },
    image: limits,
    edit: limits,
    extend: limits,
  }
  const counts = { image: picturesOf(input).size, video: input.videos.length, audio: input.audios.length }
  // The upper end of the mode's own range goes first, then the table. A kind without a range falls
  // back by itself.
  return (['image', 'video', 'audio'] as const).every(
    kind =>
      counts[kind] <=
      (rules.referencesByMode?.[input.mode]?.[kind]?.[1] ?? (byMode[input.mode] ?? framed)[kind]),
  )
}

/**
 * Merged field by field: a mode that sets just maxDuration keeps the model's other limits.
 */
const clipLimits = (model: VideoModel, mode: string): ReferenceInput => ({
  ...model.referenceInputs.video,
  ...model.parameterRules.referenceInputsByMode?.[mode]?.video,
})

function takesClip(limits: ReferenceInput, { seconds, width, height, containers }: Measure) {
  // Without listed formats the file's own containers are the measure, so the format can't refuse
  // it.
  const { minDuration = 0, maxDuration = Infinity, minPixels = 0, formats = containers } = limits
  // a file is as long as its sound, whose last packet reaches past the picture
  const isInTime = seconds >= minDuration && seconds <= maxDuration + 0.1
  // One common name is enough: a file known as both mov and mp4 passes a list with mp4 alone.
  return isInTime && width * height >= minPixels && containers.some(name => formats.includes(name))
}
