import { failure } from '#contracts/errors'
import { knownNodeIds } from '#renderer/canvas/app/agent/reading/node-summaries'
import type { OpenCanvas, ViewSettings } from '#renderer/canvas/core/commands/canvas-command'
import { assertNobodyWrites } from '#renderer/keys'
import { receipt, type Operations } from './operation.ts'

export type AgentView = ReturnType<typeof viewOf>

/** The switches of a view, under the names that agents know. */
export const viewOf = ({ snapToGrid, showEdges, showMap, sidePanel, tool }: ViewSettings) => ({
  snapToGrid,
  showEdges,
  showMap,
  showAssets: sidePanel === 'assets',
  handMode: tool === 'hand',
})

export const historyOf = ({ history }: OpenCanvas) => ({
  canUndo: history.canUndo.value,
  canRedo: history.canRedo.value,
})

export const viewOperations: Operations<'fitCanvas' | 'setCanvasView' | 'undoCanvas' | 'redoCanvas'> = {
  fitCanvas: {
    measures: true,
    async run({ graph }, { nodeIds }) {
      const { known, note } = knownNodeIds(graph, nodeIds)
      const fitted = await graph.fitView({ nodes: known, padding: 0.2, maxZoom: 1 })
      const shown = known.length
        ? receipt('nodeIds', 'nodeCount', known)
        : { nodeCount: graph.nodes.value.length }
      return { fitted, ...note, ...shown, viewport: { ...graph.viewport.value } }
    },
  },

  setCanvasView: {
    async run({ canvas: { settings }, graph }, { viewport, ...switches }) {
      setView(settings, switches)
      if (viewport) await graph.setViewport(viewport)
      return { viewport: { ...graph.viewport.value }, view: viewOf(settings) }
    },
  },

  undoCanvas: { run: ({ canvas }) => step(canvas, 'undo', 'canUndo', '没有可撤销的操作') },
  redoCanvas: { run: ({ canvas }) => step(canvas, 'redo', 'canRedo', '没有可重做的操作') },
}

function setView(settings: ViewSettings, { handMode, showAssets, ...switches }: Partial<AgentView>) {
  for (const [name, on] of Object.entries(switches) as [keyof typeof switches, boolean][]) settings[name] = on
  if (showAssets) settings.sidePanel = 'assets'
  else if (showAssets === false && settings.sidePanel === 'assets') settings.sidePanel = 'none'
  if (handMode !== undefined) settings.tool = handMode ? 'hand' : 'move'
}

async function step(
  canvas: OpenCanvas,
  way: 'undo' | 'redo',
  possible: 'canUndo' | 'canRedo',
  refusal: string,
) {
  const { history, graph } = canvas
  assertNobodyWrites(graph.vueFlowRef.value) // what goes may be where they write
  history.commit()
  if (!history[possible].value) throw failure(refusal, 409)
  await history[way]('agent')
  return { ...historyOf(canvas), nodeCount: graph.nodes.value.length, edgeCount: graph.edges.value.length }
}
