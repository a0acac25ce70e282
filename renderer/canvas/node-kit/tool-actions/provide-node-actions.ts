/*
 * Sets up the action registries of a canvas view, offers them to its nodes as services and lets
 * open tools close when the user turns elsewhere. Both registries share one canvas description, so
 * they judge a node by the same scope and activity.
 */
import { onScopeDispose } from 'vue'
import type { CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { waitForAllBodies } from '#renderer/canvas/core/node/node-bodies'
import { provideCanvasServices } from '#renderer/canvas/core/services/use-canvas-service'
import { createCanvasToolActions, createVideoActionRegistry } from './action-registries.ts'
import { useSecondaryToolClosing } from './secondary-tools.ts'
import type { CanvasToolAction } from './tool-action.ts'

/** In a canvas view: what its nodes need to offer their tools. */
export function provideNodeActions(
  graph: CanvasGraph,
  actions: readonly CanvasToolAction[],
  scope: () => string,
  active: () => boolean,
) {
  const canvas = { scope, active, findNode: graph.findNode, allThere: () => waitForAllBodies(graph) }
  const registries = {
    canvasToolActions: createCanvasToolActions(canvas, actions),
    canvasVideoActions: createVideoActionRegistry(canvas),
  }
  provideCanvasServices(registries)
  // Disposal empties the registries, so an action still running fails at its next assertCurrent.
  onScopeDispose(() => Object.values(registries).forEach(registry => registry.dispose()))
  useSecondaryToolClosing(graph, active)
}
