import type { CanvasWork } from '#renderer/canvas/core/services/canvas-work'
import { imagePresets } from '#renderer/canvas/node-kit/prompt/presets/image-presets'
import { firstListed } from '#renderer/canvas/node-kit/generation/models/image-sizes'
import { addDerivedGeneration } from '#renderer/canvas/tools/image-tools/derived-generation'
import type { Picture } from '#renderer/canvas/tools/image-tools/picture'
import { translateUi } from '#renderer/i18n'

export type PresetChoice = {
  /** Its key; empty for the new node's own choice. */
  model: string
  /** What that model offers. */
  imageRatios?: string[]
  /** The ratio to try where the preset's own isn't among them. */
  otherwise?: string
}

export async function applyPreset(
  picture: Picture,
  work: CanvasWork,
  presetId: string,
  { model, imageRatios, otherwise }: PresetChoice,
) {
  const { label, prompt, ratio: wished } = imagePresets.find(({ id }) => id === presetId)!
  const ratio = firstListed(imageRatios, wished, otherwise)
  const request = { label: translateUi(label), prompt: translateUi(prompt), model, size: '', ratio }
  return { ...(await addDerivedGeneration(picture, work, request)), ratio }
}
