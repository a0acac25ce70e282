/*
 * Works out which modes of a model fit what is connected, and moves the settings to another mode
 * when theirs no longer does. The inputs are first reduced to counts, with keyframes taken out of
 * the pictures, and each mode is tested against these. `followReferences` returns only a patch to
 * spread over the settings; an empty one means that the mode stays.
 */
import type { MediaKind, VideoModel } from '#contracts/models/media-models'
import { storedMode, type VideoMode } from '#renderer/canvas/tools/video/rules/mode-rules'
import { listedQuota, mediaKinds, referenceModeOf, referenceQuota } from './video-modes.ts'
import type { VideoInputs, VideoSettings } from './video-settings.ts'

/** Pictures that are keyframes don't count as pictures. */
type Counts = Record<MediaKind | 'keyframes' | 'voices', number>

/** The modes that can take what is connected. */
export function matchingVideoModes(model: VideoModel, settings: VideoSettings, inputs: VideoInputs) {
  const isKeyframe = (wanted: string) => settings.keyframes?.some(({ reference }) => reference === wanted)
  // Counts connected pictures, not entries: one used at two times counts once, and an entry whose
  // picture is gone doesn't count. Of three pictures with one as keyframe, `image` is 2 and
  // `keyframes` 1.
  const keyframes = model.keyframes ? inputs.image.filter(({ reference }) => isKeyframe(reference)).length : 0
  const voices = model.maxReferenceVoices ? (settings.referenceVoices?.length ?? 0) : 0
  const counts = { ...inputs.counts, image: inputs.counts.image - keyframes, keyframes, voices }
  return model.mode.filter(mode => fits(model, mode, counts))
}

function fits(model: VideoModel, mode: VideoMode, counts: Counts) {
  const { image, video, audio, keyframes, voices } = counts
  const rules = model.parameterRules ?? {}
  const atMost = (limit: (kind: MediaKind) => number) => mediaKinds.every(kind => counts[kind] <= limit(kind))
  if (Array.isArray(mode)) {
    // Where a visual is required, audio, keyframes or voices alone don't open a mixed mode.
    const given = rules.requireVisualInMixed ? image + video : image + video + audio + keyframes + voices
    return given > 0 && atMost(kind => referenceQuota(model, mode, kind))
  }
  const ranges = rules.referencesByMode?.[mode]
  // A model's own ranges, least and most, replace the general rules below. A kind without a range
  // must be absent.
  if (ranges)
    return (
      atMost(kind => ranges[kind]?.[1] ?? 0) &&
      mediaKinds.every(kind => counts[kind] >= (ranges[kind]?.[0] ?? 0))
    )
  if (mode === 'text') return image + video + audio + keyframes === 0
  // Without a listed quota the limit is one video and nothing else.
  if (mode === 'edit' || mode === 'extend')
    return video > 0 && atMost(kind => listedQuota(referenceModeOf(model), kind) ?? Number(kind === 'video'))
  if (video || audio) return false
  if (mode === 'singleImage') return image === 1 && !keyframes
  if (mode === 'startEndRequired') return image === 2
  // Two pictures are the limit unless more may follow the frames as references; then a model that
  // lists no image limit gets 0, and no count fits.
  const most = rules.framePlusReferences ? (model.referenceLimits?.image ?? 0) : 2
  return (mode === 'endFrameOptional' || mode === 'startFrameOptional') && image >= 1 && image <= most
}

export const findMode = (modes: readonly VideoMode[], stored: string) =>
  modes.find(mode => storedMode(mode) === stored)

/** The mode follows the references, unless somebody has chosen it. */
export function followReferences(model: VideoModel, settings: VideoSettings, inputs: VideoInputs) {
  const matching = matchingVideoModes(model, settings, inputs)
  const own = findMode(model.mode, settings.mode)
  const framed = (['singleImage', 'endFrameOptional'] as const).filter(mode => matching.includes(mode))
  // beside other pictures, a mode for frames would take one of them for the last
  const isForFrame = inputs.shot?.firstFrame !== undefined && inputs.counts.image === 1 && framed.length > 0
  // A shot's lone first frame moves a node out of a mixed mode into one for frames.
  const suits = own && matching.includes(own) && !(isForFrame && Array.isArray(own))
  // A chosen mode stays even when the inputs don't fit it, as long as the model has it.
  if (own && (settings.modeChosen || suits)) return {}
  const any = referenceModeOf({ ...model, mode: matching })
  const preferred = isForFrame ? framed : [any, ...framed]
  // If nothing matches, the present mode is kept before any other is tried. Clearing `modeChosen`
  // lets the mode follow again at the next change.
  const mode = preferred.find(Boolean) ?? matching[0] ?? own ?? referenceModeOf(model) ?? model.mode[0]
  return { mode: mode ? storedMode(mode) : '', modeChosen: false }
}
