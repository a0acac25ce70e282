/*
 * Decides whether a model can edit a source together with its references, and with which settings
 * such an edit starts. Validation compares the number of files and their facts with limits merged
 * from the model's general and edit rules, and gives the first refusal as text; the assertion
 * throws that same text. The starting settings are worked out from the source's size and length.
 * Validation relies on them too: a model that yields no duration or no resolution is refused.
 */
import { failure } from '#contracts/errors'
import { msg, type Message } from '#contracts/i18n/message'
import type { MediaKind, ReferenceInput, VideoModel } from '#contracts/models/media-models'
import { translateUi } from '#renderer/i18n'
import { durationLike, ratioLike, resolutionLike } from './like-source.ts'
import {
  durationsForMode,
  inheritedParametersForMode,
  ratiosForMode,
  resolutionsForDuration,
} from './mode-rules.ts'

/** What is known of a file that a model is to edit, or to look at while it does. */
export type EditMaterial = {
  kind: MediaKind
  sizeBytes: number
  /**
   * Left out or 0 means unknown, which refuses a video or an image; audio needs no size.
   */
  width?: number
  height?: number
  duration?: number
  fps?: number
  /** The container's names, with commas between them. */
  format: string
  codec: string
  mimeType: string
  revision?: string
}

/** What an edit takes over from its source. */
export type FilmFacts = Pick<EditMaterial, 'width' | 'height' | 'duration'>

export type EditMaterials = { source: EditMaterial; references?: readonly EditMaterial[] }

export const NO_EDIT_FORMAT = '当前模型没有可用的视频编辑规格'
const names = { video: '原视频', image: '参考图片', audio: '参考音频' }

/**
 * The edit rule wins field by field: with a general maxDuration of 15 and one of 30 for edits, 30
 * counts, while a maxBytes that is only set in general stays.
 */
export const editInputLimits = (model: VideoModel, kind: MediaKind): ReferenceInput => ({
  ...model.referenceInputs?.[kind],
  ...model.parameterRules?.referenceInputsByMode?.edit?.[kind],
})

/** The fewest and the most files of a kind that go into an edit. */
export function editReferenceRange(model: VideoModel, kind: MediaKind): [number, number] {
  const limit = model.referenceLimits?.[kind] ?? 0
  // The source itself counts as a video, so a model with a limit of 0 still gets a range of 1 to
  // 1.
  const usual: [number, number] = kind === 'video' ? [1, Math.max(1, limit)] : [0, limit]
  return model.parameterRules?.referencesByMode?.edit?.[kind] ?? usual
}

/** Why the model can't edit these, in the user's language; empty when it can. */
export function validateEditMaterials(model: VideoModel, { source, references = [] }: EditMaterials) {
  const of = (kind: MediaKind) => [source, ...references].filter(material => material.kind === kind)
  const isCountOff = (kind: MediaKind) => {
    const [least, most] = editReferenceRange(model, kind)
    return of(kind).length < least || of(kind).length > most
  }
  // Without a limit for the total, the one for a single sound holds for the sum: two of 8 seconds
  // make 16 and exceed 15.
  const { maxTotalDuration, maxDuration } = editInputLimits(model, 'audio')
  const heard = of('audio').reduce((sum, { duration = 0 }) => sum + duration, 0)
  // A duration of -1 is a valid answer here; only undefined, or an empty resolution, means that
  // the model has nothing to offer.
  const { duration, resolution } = editDefaults(model, source)
  // The order decides which reason the user sees. Each sound is checked before the total, because
  // a length of NaN would make the total NaN, and no comparison with that is true.
  const refusal = [
    !model.mode.includes('edit') && '当前模型不支持视频编辑',
    checkEditMaterial(model, source),
    (['video', 'image', 'audio'] as const).some(isCountOff) &&
      '所选模型不支持当前附加素材，请保留素材并选择其他模型',
    ...[...of('image'), ...of('audio')].map(material => checkEditMaterial(model, material)),
    heard > (maxTotalDuration || maxDuration || Infinity) && '参考音频总时长超过所选模型上限',
    (duration === undefined || !resolution) && NO_EDIT_FORMAT,
  ].find(Boolean)
  return refusal ? translateUi(refusal) : ''
}

export function assertEditMaterials(model: VideoModel, materials: EditMaterials) {
  const refusal = validateEditMaterials(model, materials)
  if (refusal) throw failure(refusal)
}

function checkEditMaterial(model: VideoModel, material: EditMaterial): Message | string | undefined {
  // Unknown measures become 0, so that the check for readable facts turns them down.
  const { kind, sizeBytes, width = 0, height = 0, duration = 0, fps = 0 } = material
  const limits = editInputLimits(model, kind)
  const { maxBytes, exclusiveMaxBytes, minDuration: shortest, maxDuration: longest } = limits
  const name = translateUi(names[kind])
  const [isSeen, isTimed] = [kind !== 'audio', kind !== 'image']

  const facts = [sizeBytes, ...(isSeen ? [width, height] : []), ...(isTimed ? [duration] : [])]
  // NaN fails these comparisons just as 0 and Infinity do. The frame rate is left out, as it
  // matters only where the model limits it.
  if (!facts.every(fact => fact > 0 && fact < Infinity)) return msg`无法读取 ${name} 的有效素材信息`
  if (maxBytes && (exclusiveMaxBytes ? sizeBytes >= maxBytes : sizeBytes > maxBytes))
    return msg`${name} 超过所选模型的文件大小上限`
  if (isTimed && (duration < (shortest ?? 0) || duration > (longest ?? Infinity))) {
    // Only bounds that exist are named; where one is missing, the other must be the one that was
    // broken.
    if (longest === undefined) return msg`${name} 时长不能少于 ${shortest} 秒`
    if (shortest === undefined) return msg`${name} 时长不能超过 ${longest} 秒`
    return msg`${name} 时长需为 ${shortest}–${longest} 秒`
  }
  if (!hasFormat(limits, material)) return msg`${name} 的格式不符合所选模型要求`
  if (isSeen && !hasSize(limits, width, height)) return msg`${name} 的尺寸不符合所选模型要求`
  // An unknown rate becomes NaN, which fails any limit that is set; as 0 it would pass a mere
  // maximum.
  if (kind === 'video' && !within(fps || NaN, limits.minFps, limits.maxFps))
    return '原视频帧率不符合所选模型要求'
}

/** A limit of 0 is none. */
const within = (value: number, least = 0, most = 0) =>
  (least <= 0 || value >= least) && (most <= 0 || value <= most)

function hasFormat({ formats, codecs, mimes }: ReferenceInput, { format, codec, mimeType }: EditMaterial) {
  // One matching name is enough: "mov,mp4" fits a model that lists "MP4". Codecs and MIME types
  // must match exactly, and an empty list allows everything.
  const containers = format.toLowerCase().split(',')
  return (
    (!formats?.length || formats.some(name => containers.includes(name.toLowerCase()))) &&
    (!codecs?.length || codecs.includes(codec)) &&
    (!mimes?.length || mimes.includes(mimeType))
  )
}

const hasSize = (limits: ReferenceInput, width: number, height: number) =>
  [width, height].every(side => within(side, limits.minEdge, limits.maxEdge)) &&
  within(width * height, limits.minPixels, limits.maxPixels) &&
  within(width / height, limits.minRatio, limits.maxRatio)

/** How long an edit of so many seconds is ordered to be: -1 where the model keeps the source's length by itself. */
export function editDuration(model: VideoModel, seconds: number): number | undefined {
  const durations = durationsForMode(model, 'edit')
  // Both are needed: a model that inherits the duration without listing -1 gets the nearest listed
  // length instead.
  const keepsLength = inheritedParametersForMode(model, 'edit').includes('duration') && durations.includes(-1)
  return keepsLength ? -1 : durationLike(seconds, durations)
}

export const editResolutions = (model: VideoModel, duration: number | undefined) =>
  resolutionsForDuration(model, 'edit', duration).filter(name => !model.unpricedSizes?.includes(name))

/** The settings with which an edit of a video starts: as near to it as the model comes. */
export function editDefaults(model: VideoModel, source: FilmFacts) {
  // The duration comes first because the resolutions on offer depend on it. An unknown length
  // counts as 0, which gives the shortest positive duration unless the model keeps the source's.
  const duration = editDuration(model, source.duration ?? 0)
  return {
    duration,
    resolution: resolutionLike(source, editResolutions(model, duration)) ?? '',
    ratio: ratioLike(source, ratiosForMode(model, 'edit')) ?? '',
    parameters: Object.fromEntries(
      (model.controls ?? []).flatMap(({ key, default: usual }) =>
        usual === undefined ? [] : [[key, usual]],
      ),
    ),
    generateAudio: true,
  }
}
