/*
 * Gathers the canvas functions and components that plug-in scripts may use into one object, which
 * `loadNodeExtraHost` copies onto the page global.
 */
import * as zod from 'zod'
import { useCanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { graphView } from '#renderer/canvas/core/graph/graph-library'
import { useNodeEvent } from '#renderer/canvas/core/node/node-events'
import { nodeDataFlow } from '#renderer/canvas/core/ports/data-flow'
import nodeSkeleton from '#renderer/canvas/node-kit/frame/node-frame.vue'
import { showErrorToast } from '#renderer/kit'
import { usePluginContext } from './plugin-context.ts'

/** What scripts get of the canvas. Others build on these names: see docs/plugins.md. */
export const nodeExtraHost = {
  graphView,
  useNodeContext: usePluginContext,
  nodeSkeleton,
  useNodeEvent,
  // The default is evaluated at each call, so `useCanvasGraph` runs only when a script passes no
  // graph.
  useNodeDataFlow: (graph = useCanvasGraph()) => nodeDataFlow(graph),
  showErrorToast,
  zod,
}
