import type { GenerationMediaItem, GenerationQuote } from '#contracts/generation/generation-records'
import type { GenerationPhase } from '#contracts/generation/generation-rules'
import type { ReferenceHistoryEntry } from '#contracts/generation/reference-history'

/** One saved result. */
export type GenerationOutput = {
  path: string
  mimeType: string
  mediaType: 'image' | 'video'
  downloadSource?: GenerationMediaItem['downloadSource']
}

/** What following a job needs to know. */
export type FollowedRequest = {
  /** The project folder for the results; `assets` when absent. */
  outputDirectory?: string
  /** Without one, they go into the folder `assets` of this one. */
  directory?: string
  /** Folders by the number of the result, for images. */
  outputDirectories?: string[]
  /**
   * Called before the order goes out, with its new id, and again with the id under which it runs. `adopted` tells
   * that this is another job than the one ordered. The caller stores the id before it returns.
   */
  onTask?: (requestId: string, adopted: boolean) => unknown
  /** `orderedAt` may lie before this page was opened. */
  onStatus?: (phase: GenerationPhase, percent: number | null, message: string, orderedAt?: number) => void
  /** Asked when the signal has aborted: false leaves the job running. */
  shouldCancel?: () => boolean
}

export type OrderedRequest = FollowedRequest & {
  providerId: string
  modelId: string
  prompt: string
  ratio?: string
  referenceHistory?: ReferenceHistoryEntry[]
  /** The quote that the user has agreed to. */
  expectedQuote?: GenerationQuote
}

export type ImageRequest = OrderedRequest & {
  images?: ImageReference[]
  /** Width "x" height, or one of the model's sizes. */
  size?: string
  count?: number
  format?: string
  background?: string
  quality?: string
  inputFidelity?: string
  layerDecomposition?: boolean
  optimizePrompt?: unknown
  /** Values of the model's own controls. */
  parameters?: Record<string, unknown>
  /** The region to redraw. */
  edit?: Record<string, unknown>
  referenceRoles?: unknown[]
}

export type VideoRequest = OrderedRequest & {
  mode?: string | string[]
  duration?: number
  resolution?: string
  generateAudio?: boolean
  creativeMode?: string
  seed?: number
  outputFormat?: string
  cameraFixed?: boolean
  returnLastFrame?: boolean
  webSearch?: boolean
  rawPrompt?: boolean
  images?: MediaReference[]
  videos?: MediaReference[]
  audios?: MediaReference[]
  firstFrame?: MediaReference
  lastFrame?: MediaReference
  keyframes?: { image: { url: string }; timestamp_s: number }[]
  referenceVoices?: string[]
  voice?: string
  /** Estimates only: not one that the cloud remembers. */
  freshQuote?: boolean
}

export type ImageReference = {
  path: string
  mimeType?: string
  /** A copy of this size is sent, on whose pixels the region of an edit was drawn. */
  size?: { width: number; height: number }
}

export type MediaReference = { path: string }
