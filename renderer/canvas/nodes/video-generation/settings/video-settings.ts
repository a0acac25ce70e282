import type { JsonRecord } from '#contracts/json'
import type { MediaKind } from '#contracts/models/media-models'
import type { PromptModel } from '#creative-core/prompt-model'
import type { FittedDuration } from '#creative-core/storyboard/storyboard-bindings'
import type { Size } from '#renderer/canvas/core/graph/box'
import type { NodeData } from '#renderer/canvas/core/node/node-data'
import type { TargetInputValue } from '#renderer/canvas/core/ports/data-flow'
import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import type { SegmentRemakeDraft } from '#renderer/canvas/tools/video/rules/remake-draft'
import type { RemakeAudio, SegmentRemakeRun } from '#renderer/canvas/nodes/video-generation/remake/remake-run'

export type VideoKeyframe = { reference: string; timestamp_s: number }
export type PinnedFrames = { firstFrame?: string; lastFrame?: string }

/** How a video is to be made. */
export type VideoSettings = {
  /** The JSON text of one of the model's modes. */
  mode: string
  /** By somebody: it doesn't follow the references then. */
  modeChosen: boolean
  /** In seconds; -1 leaves it to the model. */
  duration?: number
  resolution: string
  ratio: string
  /** Nobody has chosen the ratio: it follows the film or the frame that the video continues. */
  ratioOpen?: boolean
  generateAudio: boolean
  /** Values of the model's own controls. */
  parameters: JsonRecord
  referenceVoices?: string[]
  keyframes?: VideoKeyframe[]
  pinnedFrames?: PinnedFrames
  videoCount?: number
}

/** Their names, but for the number of videos. */
export const settingFields = [
  ...(['mode', 'modeChosen', 'duration', 'resolution', 'ratio', 'generateAudio', 'parameters'] as const),
  ...(['ratioOpen', 'referenceVoices', 'keyframes', 'pinnedFrames'] as const),
]

export type VideoGenerationNodeData = NodeData &
  VideoSettings & {
    /** The text of `promptModel`. */
    prompt: string
    promptModel: PromptModel
    /** Its key; empty until the models are known. */
    model: string
    videoEditIntent?: string
    replaceTab?: 'replace' | 'motion'
    /** A copy that is to generate as soon as it is there, at this price. */
    batchStart?: { at: number; points?: number }
    /** One press has ordered all nodes with it, and one cancels them. */
    batchId?: string
    /** In place of the length that a storyboard has asked for. */
    fittedDuration?: FittedDuration
    segmentRemakeDraft?: SegmentRemakeDraft
    segmentRemakeAudio?: RemakeAudio
    segmentRemakeRun?: SegmentRemakeRun
    segmentRemakeHistory?: SegmentRemakeRun[]
  }

export type InputFile = {
  /** The JSON text of the node and the port that it comes from. */
  reference: string
  /** Among all that arrives at the node, counted from 1. */
  place: number
  path: string
  mimeType: string
  size?: Size
}

/** What is connected, in the user's order. The counts include what has no content yet. */
export type VideoInputs = Record<MediaKind, InputFile[]> & {
  counts: Record<MediaKind, number>
  /** Where a storyboard has the video made: the reference that it is to begin with, if any. */
  shot?: { firstFrame?: string }
}

/** The node's own data, with everything that it lacks. */
export function videoGenerationData(data: NodeData) {
  const defaults = {
    prompt: '',
    promptModel: [],
    model: '',
    mode: '',
    modeChosen: false,
    resolution: '',
    ratio: '',
    generateAudio: true,
    parameters: {},
    ...(data.segmentRemakeDraft ? { segmentRemakeAudio: 'original' } : {}),
  }
  for (const [field, value] of Object.entries(defaults)) data[field] ??= value
  return data as VideoGenerationNodeData
}

export const videoCountOf = ({ videoCount }: VideoSettings) =>
  Math.min(4, Math.max(1, Math.floor(Number(videoCount)) || 1))

export const referenceOf = ({ source, sourceHandle }: Pick<TargetInputValue, 'source' | 'sourceHandle'>) =>
  JSON.stringify([source, sourceHandle])

export function videoInputs(
  references: readonly TargetInputValue[],
  sizeOf: (nodeId: string) => Size | undefined,
): VideoInputs {
  const of = (type: string) => references.filter(({ dataType }) => dataType === type)
  const files = (type: string) =>
    of(type).flatMap(input => {
      const media = input.value as MediaValue | undefined
      if (!media) return []
      const { url: path, mimeType } = media
      const place = references.indexOf(input) + 1
      return { reference: referenceOf(input), place, path, mimeType, size: sizeOf(input.source) }
    })
  return {
    image: files('IMAGE'),
    video: files('VIDEO'),
    audio: files('AUDIO'),
    counts: { image: of('IMAGE').length, video: of('VIDEO').length, audio: of('AUDIO').length },
  }
}
