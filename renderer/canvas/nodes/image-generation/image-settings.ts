import { objectPick } from '@vueuse/core'
import type { JsonRecord } from '#contracts/json'
import type { PromptModel } from '#creative-core/prompt-model'
import type { NodeData } from '#renderer/canvas/core/node/node-data'

/** How a picture is to be made. An empty text leaves the choice to the model. */
export type ImageSettings = {
  /** A tier such as "2K", a width "x" height, or "auto". */
  size: string
  ratio: string
  format: string
  background: 'opaque' | 'transparent'
  quality: string
  inputFidelity: string
  count: number
  layerDecomposition: boolean
  optimizePrompt: string
  /** Values of the model's own controls. */
  parameters: JsonRecord
}

export type ImageGenerationData = NodeData &
  ImageSettings & {
    /** The text of `promptModel`. */
    prompt: string
    promptModel: PromptModel
    /** The text of `inpaintPromptModel`, for the redraw of a region. */
    inpaintPrompt: string
    inpaintPromptModel: PromptModel
    /** Its key; empty until the models are known. */
    model: string
    /** A new connection adds itself to the prompt, unless this is false. */
    autoLink?: boolean
    taskRequestId?: string
  }

/** What orders and agents name one by one. */
export const namedSettings = (settings: ImageSettings) =>
  objectPick(settings, [
    ...(['size', 'ratio', 'format', 'background', 'quality'] as const),
    ...(['inputFidelity', 'count', 'layerDecomposition', 'optimizePrompt'] as const),
  ])

const defaults = (): Omit<ImageGenerationData, keyof NodeData> => ({
  prompt: '',
  promptModel: [],
  inpaintPrompt: '',
  inpaintPromptModel: [],
  model: '',
  size: '',
  ratio: '',
  format: '',
  background: 'opaque',
  quality: '',
  inputFidelity: '',
  count: 1,
  layerDecomposition: false,
  optimizePrompt: '',
  parameters: {},
})

/** The node's own data, with everything that it lacks. */
export function imageGenerationData(data: NodeData) {
  for (const [field, value] of Object.entries(defaults())) data[field] ??= value
  return data as ImageGenerationData
}
