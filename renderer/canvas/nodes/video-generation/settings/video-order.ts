/*
 * Builds the request that a set-up stands for, and a text by which two set-ups can be compared for
 * their price. Both read the same VideoSetup, so a setting that affects the cost has to reach
 * both.
 */
import type { VideoRequest } from '#renderer/generation'
import { buildKeyframeReferences } from './frame-references.ts'
import { isFrameMode } from './video-modes.ts'
import type { InputFile } from './video-settings.ts'
import type { VideoSetup } from './video-setup.ts'

export const sentFile = ({ path, mimeType }: InputFile) => ({ path, mimeType })

/** What a node orders, and asks the price of. Fails where a keyframe can't be sent. */
export function videoOrder(setup: VideoSetup, prompt: string): VideoRequest {
  const { model, settings, inputs, voices, firstFrame, lastFrame } = setup
  // Frame modes send further pictures only if the model allows references beside frames; otherwise
  // the field stays undefined.
  const sendsImages = !isFrameMode(setup.kind) || model.parameterRules?.framePlusReferences
  // Compared by identity, so the frames must be the very objects from the list of images. A copy
  // would be sent twice.
  const images = setup.images.filter(image => image !== firstFrame && image !== lastFrame)
  return {
    ...setup.parameters,
    providerId: model.providerId,
    modelId: model.modelId,
    prompt,
    mode: setup.mode,
    duration: settings.duration,
    resolution: settings.resolution || undefined,
    ratio: settings.ratio,
    generateAudio: setup.generateAudio,
    referenceVoices: voices.length ? voices : undefined,
    keyframes: buildKeyframeReferences(model, settings, inputs.image),
    images: sendsImages ? images.map(sentFile) : undefined,
    firstFrame: firstFrame && sentFile(firstFrame),
    lastFrame: lastFrame && sentFile(lastFrame),
    videos: inputs.video.map(sentFile),
    audios: inputs.audio.map(sentFile),
  }
}

/** All that the price depends on, as one text. The prompt costs nothing. */
export function quoteSignature({
  model,
  settings,
  inputs,
  mode,
  generateAudio,
  parameters,
  voices,
}: VideoSetup) {
  const { providerId, modelId, creditsPerSecond, minimumCredits, inputPricing } = model
  // The defaults make absent and empty keyframes or pins read the same, so that alone never
  // changes the signature.
  const { duration, resolution, ratio, keyframes = [], pinnedFrames = {} } = settings
  return JSON.stringify([
    [providerId, modelId, creditsPerSecond, minimumCredits, inputPricing],
    [mode, duration, resolution, ratio, generateAudio, parameters, voices, keyframes, pinnedFrames],
    inputs.counts,
    [inputs.image, inputs.video, inputs.audio].map(files => files.map(({ path }) => path)),
  ])
}
