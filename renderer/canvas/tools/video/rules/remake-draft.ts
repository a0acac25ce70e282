import type { MediaModel } from '#contracts/models/media-models'
import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import { videoEditModels } from '#renderer/canvas/tools/video-intents'

/** In seconds from the beginning of the video. */
export type RemakeRange = { id: string; start: number; end: number }

/** Makes a generating node one that remakes stretches of another node's video. */
export type SegmentRemakeDraft = {
  version: 1
  source: {
    nodeId: string
    handle: string
    file: MediaValue
    revision: string
    duration: number
    width: number
    height: number
    fps: number
  }
  ranges: RemakeRange[]
}

const REMAKE_MODEL_ID = 'seedance-2.5'

/** In seconds. What people and agents choose is a little longer than the model's least, so that no cut falls short. */
export const remakeLimits = { ranges: 5, shortest: 4, shortestChosen: 4.1, longest: 30 }

export const remakeModels = (models: readonly MediaModel[]) =>
  videoEditModels(models).filter(({ modelId }) => modelId === REMAKE_MODEL_ID)
