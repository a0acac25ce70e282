import type { ImageModel } from '#contracts/models/media-models'
import type { Size } from '#renderer/canvas/core/graph/box'
import type { CanvasWork } from '#renderer/canvas/core/services/canvas-work'
import { firstListed, type OutputChoice } from '#renderer/canvas/node-kit/generation/models/image-sizes'
import { orderedOutput } from '#renderer/canvas/node-kit/generation/models/ordered-output'
import { imagePresets } from '#renderer/canvas/node-kit/prompt/presets/image-presets'
import { addDerivedGeneration } from '#renderer/canvas/tools/image-tools/derived-generation'
import type { Picture } from '#renderer/canvas/tools/image-tools/picture'
import { readSourceSize } from '#renderer/canvas/tools/image-tools/source-picture'
import { translateUi } from '#renderer/i18n'

export type PresetChoice = {
  /** Its key; empty for the new node's own choice. */
  model: string
  /** What is known of it. */
  offers?: ImageModel
  /** The ratio to try where the preset's own isn't among the model's. */
  otherwise?: string
}

export async function applyPreset(
  picture: Picture,
  work: CanvasWork,
  presetId: string,
  { model, ...choice }: PresetChoice,
) {
  const { label, prompt, ratio } = imagePresets.find(({ id }) => id === presetId)!
  const source = await readSourceSize(picture.files(), picture.image()!, work)
  const output = presetOutput(ratio, source, choice)
  const request = { label: translateUi(label), prompt: translateUi(prompt), model, ...output }
  return { ...(await addDerivedGeneration(picture, work, request)), ratio: output.ratio }
}

/** A preset without a ratio of its own gives the same picture again, or another one of the same film. */
export function presetOutput(
  wished: string | undefined,
  source: Size,
  { offers, otherwise }: Omit<PresetChoice, 'model'>,
): OutputChoice {
  if (!offers) return { size: '', ratio: wished ?? `${source.width}:${source.height}` } // the node fits it to its model
  if (wished) return { size: '', ratio: firstListed(offers.imageRatios, wished, otherwise) }
  return orderedOutput(offers, { picture: source, result: 'replaces' })
}
