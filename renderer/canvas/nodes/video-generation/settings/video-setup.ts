import type { VideoModel } from '#contracts/models/media-models'
import { pickModelParameters } from '#renderer/canvas/node-kit/generation/settings/model-controls'
import {
  durationsForResolution,
  generationModeOf,
  inheritedParametersForMode,
  ratiosForMode,
  resolutionsForDuration,
} from '#renderer/canvas/tools/video/rules/mode-rules'
import { findMode, matchingVideoModes } from './matching-modes.ts'
import { isFrameMode } from './video-modes.ts'
import type { InputFile, VideoInputs, VideoSettings } from './video-settings.ts'

export type VideoSetup = ReturnType<typeof videoSetup>

/** What follows from a model, the settings and what is connected: for the node, its panel, its order and agents alike. */
export function videoSetup(model: VideoModel, settings: VideoSettings, inputs: VideoInputs) {
  const { duration, resolution, keyframes = [] } = settings
  const rules = model.parameterRules ?? {}
  const mode = findMode(model.mode, settings.mode)
  const kind = generationModeOf(settings.mode)
  const parameters = pickModelParameters(model, kind, settings.parameters)
  const takesVoices = mode !== undefined && kind !== 'text'
  const voices = (takesVoices && settings.referenceVoices?.slice(0, model.maxReferenceVoices ?? 0)) || []

  const pins = (kind === 'image' && settings.pinnedFrames) || {}
  const placed = [pins.firstFrame, pins.lastFrame, ...keyframes.map(({ reference }) => reference)]
  /** The pictures that have no place of their own in the video. */
  const images = inputs.image.filter(({ reference }) => !placed.includes(reference))
  const pinned = (wanted?: string) => inputs.image.find(({ reference }) => reference === wanted)
  const frames = isFrameMode(kind)
    ? assignFrameReferences(kind, images)
    : { firstFrame: pinned(pins.firstFrame), lastFrame: pinned(pins.lastFrame) }

  const isGuided = voices.length > 0 || keyframes.length > 0 || (isFrameMode(kind) && frames.lastFrame)
  const only = isGuided ? rules.referenceResolutions : undefined
  const matching = matchingVideoModes(model, settings, inputs)
  return {
    model,
    settings,
    inputs,
    mode,
    kind,
    matching,
    fits: mode !== undefined && matching.includes(mode),
    parameters,
    voices,
    images,
    ...frames,
    generateAudio: model.audio === 'optional' ? settings.generateAudio : model.audio === true,
    ratios: ratiosForMode(model, kind),
    durations: durationsForResolution(model, kind, resolution, parameters),
    resolutions: resolutionsForDuration(model, kind, duration, parameters).filter(
      name => !model.unpricedSizes?.includes(name) && (only?.includes(name) ?? true),
    ),
    inherited: inheritedParametersForMode(model, kind, {
      voices: voices.length,
      keyframes: keyframes.length,
      images: images.length,
      firstFrame: Boolean(pins.firstFrame),
      lastFrame: Boolean(pins.lastFrame),
    }),
  }
}

function assignFrameReferences(kind: string, [first, second]: readonly InputFile[]) {
  return kind === 'startFrameOptional' && !second
    ? { firstFrame: undefined, lastFrame: first }
    : { firstFrame: first, lastFrame: second }
}
