import type { VideoModel } from '#contracts/models/media-models'
import { videoDefaults } from '#contracts/models/model-defaults'
import type { Size } from '#renderer/canvas/core/graph/box'
import { ratioValue } from '#renderer/canvas/node-kit/generation/models/image-sizes'
import { nearestRatio } from '#renderer/canvas/node-kit/generation/models/nearest-ratio'
import { ratioLike, resolutionLike } from '#renderer/canvas/tools/video/rules/like-source'
import { generationModeOf } from '#renderer/canvas/tools/video/rules/mode-rules'
import { takesKeyframes, takesPins } from './frame-references.ts'
import { followReferences } from './matching-modes.ts'
import type { VideoInputs, VideoSettings } from './video-settings.ts'
import { videoSetup } from './video-setup.ts'

/** What has happened: the model has only been loaded, something was changed, or model or mode are others now. */
export type FitOccasion = 'loaded' | 'changed' | 'switched'

/** The settings within the model's rules, as near as possible to what they were. Fitting them again changes nothing. */
export function fitSettings(
  model: VideoModel,
  given: VideoSettings,
  inputs: VideoInputs,
  occasion: FitOccasion,
): VideoSettings {
  let settings = { ...given, ...followReferences(model, given, inputs) }
  const isSwitched = occasion === 'switched' || (occasion === 'changed' && settings.mode !== given.mode)
  if (isSwitched) {
    settings = withoutMisplacedFrames(model, settings, inputs)
    // pictures that were keyframes count as pictures again
    const followed = { ...settings, ...followReferences(model, settings, inputs) }
    settings = withoutMisplacedFrames(model, followed, inputs)
  }
  settings = withFirstFrame(model, settings, inputs)
  const { durations, resolutions } = videoSetup(model, settings, inputs)
  const holds = durations.includes(settings.duration!) && resolutions.includes(settings.resolution)
  if (inputs.shot && settings.duration! > 0 && !durations.includes(settings.duration!))
    settings = { ...settings, duration: nearestDuration(durations, settings.duration!) }
  // opening a canvas doesn't edit it
  return occasion === 'loaded' && holds && settings.mode === given.mode
    ? settings
    : withAllowedValues(model, settings, inputs)
}

const withoutMisplacedFrames = (model: VideoModel, settings: VideoSettings, { shot }: VideoInputs) => ({
  ...settings,
  ...(settings.keyframes && !takesKeyframes(model, settings.mode) && { keyframes: [] }),
  // a shot's own picture is pinned again in the next mode that takes it
  ...(settings.pinnedFrames && !takesPins(model, settings.mode) && { pinnedFrames: shot ? undefined : {} }),
})

/** Only until somebody has pinned a frame or let go of one. */
function withFirstFrame(model: VideoModel, settings: VideoSettings, { image, shot }: VideoInputs) {
  const firstFrame = shot?.firstFrame
  const isThere = image.some(({ reference }) => reference === firstFrame)
  return isThere && !settings.pinnedFrames && takesPins(model, settings.mode)
    ? { ...settings, pinnedFrames: { firstFrame } }
    : settings
}

/** As near as the model comes to a shot's length: rather longer, since what is too long can be cut. */
const nearestDuration = (ascending: readonly number[], wanted: number) =>
  ascending.find(seconds => seconds >= wanted) ?? ascending.at(-1)

export function withAllowedValues(
  model: VideoModel,
  given: VideoSettings,
  inputs: VideoInputs,
): VideoSettings {
  const usual = videoDefaults(model)
  const [film] = inputs.video
  const { durations, ratios, parameters, generateAudio } = videoSetup(model, given, inputs)
  const duration = firstListed(durations, given.duration, model.defaultDuration, usual.duration)
  const { resolutions } = videoSetup(model, { ...given, duration }, inputs)
  return {
    ...given,
    parameters,
    generateAudio,
    duration: duration ?? given.duration ?? usual.duration,
    resolution:
      firstListed(
        resolutions,
        given.resolution,
        film?.size && resolutionLike(film.size, resolutions),
        usual.resolution,
      ) ?? '',
    ...fitRatio(ratios, given, (film ?? inputs.image[0])?.size, usual.ratio),
  }
}

function fitRatio(ratios: string[], given: VideoSettings, source: Size | undefined, usual: string) {
  // "adaptive" leaves it to the source as well
  const isOpen = given.ratioOpen || !ratioValue(given.ratio)
  // mere references shape only a node that has no ratio yet
  const continues = !['text', 'image'].includes(generationModeOf(given.mode))
  const wanted = isOpen && source && continues ? '' : given.ratio
  const shape = ratioValue(wanted)
  const near = shape ? nearestRatio(ratios, { width: shape, height: 1 }) : source && ratioLike(source, ratios)
  const ratio = firstListed(ratios, wanted, near, usual) ?? given.ratio
  return { ratio, ratioOpen: isOpen || !ratioValue(ratio) || undefined }
}

const firstListed = <Value>(list: readonly Value[], ...wishes: (Value | undefined)[]) =>
  wishes.find(wish => list.includes(wish!)) ?? list[0]
