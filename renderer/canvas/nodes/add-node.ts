import type { CanvasPoint } from '#creative-core/canvas-document'
import type { CanvasCommand } from '#renderer/canvas/commands/canvas-command'
import { selectOnly } from '#renderer/canvas/graph/canvas-graph'
import type { NodeKind } from './node-kinds.ts'

/** Puts a new node of a kind on the canvas and selects it. */
export const addNodeCommand = ({ type, label }: NodeKind, position: CanvasPoint): CanvasCommand => ({
  id: `add:${type}`,
  label,
  run: ({ graph, history }) =>
    history.batch(() => {
      const id = crypto.randomUUID()
      graph.addNodes({ id, type, position, data: {} })
      selectOnly(graph, [graph.findNode(id)!])
    }),
})
