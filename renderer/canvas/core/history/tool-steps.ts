import { shallowRef, type Ref } from 'vue'
import { perCanvas } from '#renderer/canvas/core/graph/per-canvas'

/** What can be undone one by one, and redone. */
export type Steps = {
  canUndo: Readonly<Ref<boolean>>
  canRedo: Readonly<Ref<boolean>>
  undo: () => unknown
  redo: () => unknown
}

/** While the user works in a tool with steps of its own, undo and redo are for it, and never for the canvas. */
export const toolSteps = perCanvas('toolSteps', () => shallowRef<Steps>())
