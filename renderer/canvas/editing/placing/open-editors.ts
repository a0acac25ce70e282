import type { Box } from '#renderer/canvas/core/graph/box'
import { isChosen, type CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { perCanvas } from '#renderer/canvas/core/graph/per-canvas'

/** A panel, dialog or editing mode that a node opens. */
export type SecondaryTool = {
  open: () => boolean
  /** One that is busy may stay, and so may one that would lose work though the user only did something beside it. */
  close: (reason?: ClosingReason) => void
  /** What it has laid around the node, in the canvas's units. */
  frame?: () => Box | undefined
}

/** The view moves, or the user turns to the canvas or away from it. Without a reason the tool itself is meant. */
export type ClosingReason = 'view' | 'canvas'

/** The tools that are open, each with its node. They show while that is selected, and most close after it. */
export const openEditors = perCanvas('openEditors', () => new Map<SecondaryTool, string>())

/** Whether the user is at work in one of another node than this. */
export const isEditingBeside = (graph: CanvasGraph, nodeId: string) =>
  [...openEditors(graph).values()]
    .flatMap(owner => (owner === nodeId ? [] : (graph.findNode(owner) ?? [])))
    .some(node => isChosen(graph, node))
