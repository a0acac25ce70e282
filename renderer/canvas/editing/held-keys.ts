import { isAimedAtCanvas } from '#renderer/canvas/core/commands/aimed-at-canvas'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { perCanvas } from '#renderer/canvas/core/graph/per-canvas'
import { holdKeys, type HeldKeys, type TypedAhead } from '#renderer/markdown'

/** By the node that they are for. */
const heldKeys = perCanvas('heldKeys', () => new Map<string, HeldKeys>())

/**
 * The user has just added a node to write in it: from this moment on, keys and pastes that come for the canvas are for
 * the node's field, however long that takes to come, until the user turns to something else.
 */
export function holdKeysFor(graph: CanvasGraph, { id }: GraphNode) {
  const all = heldKeys(graph)
  for (const earlier of all.values()) earlier.stop()
  const held = holdKeys(event => {
    const canvas = graph.vueFlowRef.value
    const isElsewhere = !graph.findNode(id)?.selected || canvas?.closest('[inert]')
    if (isElsewhere) held.stop()
    return !isElsewhere && (isAimedAtCanvas(event, canvas) || isPanning(event))
  })
  all.set(id, held)
}

/** The space bar has been taken for a hand on the canvas already. */
const isPanning = (event: Event) =>
  event instanceof KeyboardEvent && event.key === ' ' && event.defaultPrevented

/** For the node's field: gives what came before it, once. From now on it takes the keys itself. */
export function takeHeldKeys(graph: CanvasGraph, { id }: GraphNode): TypedAhead {
  const held = heldKeys(graph).get(id)
  heldKeys(graph).delete(id)
  return held?.take() ?? []
}
