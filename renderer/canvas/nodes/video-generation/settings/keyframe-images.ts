import type { CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { referenceName } from '#renderer/canvas/core/ports/prompt-references'
import { chooseMediaLabel } from '#renderer/canvas/node-kit/prompt/media-labels'
import type { VideoInputs } from './video-settings.ts'

/** The pictures that can be keyframes or pinned frames, each with a name that tells it from the others. */
export const keyframeImages = (graph: CanvasGraph, { image }: VideoInputs) =>
  image.map(({ place, ...file }) => {
    const own = graph.findNode(JSON.parse(file.reference)[0])?.data.label ?? ''
    return { ...file, label: chooseMediaLabel(own, file.path, referenceName('IMAGE', place)) }
  })
