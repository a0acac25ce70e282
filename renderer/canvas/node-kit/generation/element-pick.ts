import { shallowRef } from 'vue'
import type { Box } from '#renderer/canvas/core/graph/box'
import { perCanvas } from '#renderer/canvas/core/graph/per-canvas'

/** Takes a region of a source's picture, in fractions of it. */
export type ElementPickHandler = (sourceId: string, region: Box) => Promise<void>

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
    async run(sourceId: string, region: Box) {
      if (!state.value || busySource.value) return
      busySource.value = sourceId
      try {
        await state.value.handler(sourceId, region)
      } finally {
        busySource.value = ''
      }
    },
  }
})
