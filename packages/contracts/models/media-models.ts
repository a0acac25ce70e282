/** One entry of the generation service's model list. What a model doesn't say, it doesn't limit. */
export type MediaModel = ImageModel | VideoModel

type ModelBase = {
  providerId: string
  providerLabel: string
  modelId: string
  label: string
  note: string
  description?: string
  sizes?: SizeOption[]
  unpricedSizes?: string[]
  /** Inputs of the model's own, beside the usual ones. */
  controls?: ModelControl[]
  /** What a reference of each kind must be like. */
  referenceInputs?: { [Kind in MediaKind]?: ReferenceInput }
  typicalTiming?: TypicalTiming | null
  upstreamIncomplete?: boolean
}

export type ImageModel = ModelBase & {
  type: 'image'
  /** Width "x" height, tiers such as "2K", or "auto". */
  imageSizes?: string[]
  imageRatios?: string[]
  /** Sizes outside the list are fine within `sizeRule`. */
  customSize?: boolean
  fixedResolution?: boolean
  sizeRule?: SizeRule | null
  sizeTierRule?: 'long-edge' | 'pixel-area'
  formats?: string[]
  quality?: string[]
  inputFidelity?: string[]
  maxCount?: number
  maxReferences?: number
  maxCombinedImages?: number
  referenceRoles?: string[]
  supportsEdit?: boolean
  regionEdit?: 'mask' | 'annotation' | null
  supportsTransparent?: boolean
  transparentInput?: 'any-image' | 'alpha-png' | null
  supportsLayerDecomposition?: boolean
  layerSizes?: string[]
  optimizePromptModes?: string[]
  creditsPerImage?: number
  creditsPerImageBySize?: Record<string, number>
}

export type VideoModel = ModelBase & {
  type: 'video'
  /** A mode is a word, or the list of what the reference mode takes, such as "imageReference:9". */
  mode: (string | string[])[]
  audio?: boolean | 'optional'
  /** In seconds; -1 leaves the length to the model. */
  durations?: number[]
  defaultDuration?: number
  defaultResolution?: string
  durationResolutionMap?: { duration: number[]; resolution: string[] }[]
  maxDurationByMode?: Record<string, number>
  ratios?: string[]
  /** The most keyframes. */
  keyframes?: number
  referenceVoices?: string[]
  maxReferenceVoices?: number
  referenceLimits?: { image: number; video: number; audio: number; frames: number }
  /** Where a model gives no limit for each kind. */
  maxReferences?: number
  creditsPerSecond?: Record<string, number>
  /** "video": the prices are those of a whole clip. */
  billingUnit?: string
  billingMode?: string
  minimumCredits?: number
  pricingNotice?: string
  inputPricing?: {
    billReferenceVideoSeconds: boolean
    freeReferenceImages: number
    extraImageCredits: number
  } | null
  parameterRules?: VideoParameterRules
}

export type MediaKind = 'image' | 'video' | 'audio'
export type SizeOption = { value: string; ratio?: string; label?: string }

export type SizeRule = {
  multipleOf?: number
  maxEdge?: number
  minPixels: number
  maxPixels: number
  minRatio: number
  maxRatio: number
}

export type ModelControl = {
  key: string
  label: string
  type: 'boolean' | 'select' | 'number'
  options?: string[]
  default?: string | number | boolean
  min?: number
  max?: number
  step?: number
  integer?: boolean
  /** The modes it belongs to; all of them when absent. */
  modes?: string[]
}

export type ReferenceInput = {
  maxBytes?: number
  exclusiveMaxBytes?: boolean
  mimes?: string[]
  formats?: string[]
  codecs?: string[]
  minEdge?: number
  maxEdge?: number
  minPixels?: number
  maxPixels?: number
  minRatio?: number
  maxRatio?: number
  minDuration?: number
  maxDuration?: number
  maxTotalDuration?: number
  minFps?: number
  maxFps?: number
}

/** How long the model usually takes, in seconds. */
export type TypicalTiming = {
  /** Images. */
  seconds?: number
  /** Videos, by the length asked for. */
  byDuration?: Record<string, number>
  /** Otherwise the numbers are guesses. */
  measured?: boolean
}

export type VideoParameterRules = {
  requireVisualInMixed?: boolean
  framePlusReferences?: boolean
  pinFramesInMixed?: boolean
  promptOptionalWithReferences?: boolean
  promptOptionalWithImage?: boolean
  maxPromptCharacters?: number
  referenceResolutions?: string[]
  durationByMode?: Record<string, { min: number; max: number }>
  ratiosByMode?: Record<string, string[]>
  resolutionsByMode?: Record<string, string[]>
  /** By control, then by its value. */
  resolutionsByControl?: Record<string, Record<string, string[]>>
  inheritByMode?: Record<string, string[]>
  /** The fewest and the most references of each kind. */
  referencesByMode?: Record<string, { [Kind in MediaKind]?: [number, number] }>
  referenceInputsByMode?: Record<string, { [Kind in MediaKind]?: ReferenceInput }>
  audioByMode?: Record<string, string>
  hintsByMode?: Record<string, string>
}
