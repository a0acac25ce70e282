import { shallowRef } from 'vue'
import type { GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { perCanvas } from '#renderer/canvas/core/graph/per-canvas'
import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import type { CanvasWork } from '#renderer/canvas/core/services/canvas-work'
import type { NewMedia } from '#renderer/canvas/editing/use-new-media-block'

/** Cuts out of a source's picture what the user has drawn a box around. */
export type ElementCut = (source: GraphNode, picture: MediaValue, work: CanvasWork) => Promise<NewMedia>

/** Takes the part of a source's picture that was chosen. */
export type ElementPickHandler = (sourceId: string, cut: ElementCut) => Promise<void>

/** The user draws a box on a picture, and what lies in it becomes a reference of another node. One at a time. */
export const elementPick = perCanvas('elementPick', () => {
  const state = shallowRef<{ targetId: string; sourceIds: Set<string>; handler: ElementPickHandler }>()
  /** The source whose region is being cut out. */
  const busySource = shallowRef('')
  return {
    state,
    busySource,
    start(targetId: string, sourceIds: readonly string[], handler: ElementPickHandler) {
      state.value = { targetId, sourceIds: new Set(sourceIds), handler }
    },
    /** With a target, only if the pick is that node's. */
    end(targetId = state.value?.targetId) {
      if (state.value?.targetId === targetId) state.value = undefined
    },
    async run(sourceId: string, cut: ElementCut) {
      if (!state.value || busySource.value) return
      busySource.value = sourceId
      try {
        await state.value.handler(sourceId, cut)
      } finally {
        busySource.value = ''
      }
    },
  }
})
