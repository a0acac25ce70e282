import * as zod from 'zod'
import { useCanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { graphView } from '#renderer/canvas/core/graph/graph-library'
import { useNodeEvent } from '#renderer/canvas/core/node/node-events'
import { nodeDataFlow } from '#renderer/canvas/core/ports/data-flow'
import nodeSkeleton from '#renderer/canvas/node-kit/frame/node-frame.vue'
import { useNodeContext } from '#renderer/canvas/node-kit/node-context'
import { showErrorToast } from '#renderer/kit'

/** What scripts get of the canvas. Others build on these names: see docs/plugins.md. */
export const nodeExtraHost = {
  graphView,
  useNodeContext,
  nodeSkeleton,
  useNodeEvent,
  useNodeDataFlow: (graph = useCanvasGraph()) => nodeDataFlow(graph),
  showErrorToast,
  zod,
}
