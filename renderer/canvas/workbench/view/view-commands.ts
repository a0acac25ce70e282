/*
 * Lists the canvas view commands as data: each entry pairs an id and a label with a run function,
 * which gets the graph, settings and pointer from its caller and keeps no state here.
 */
import type { CanvasCommand } from '#renderer/canvas/core/commands/canvas-command'

export const viewCommands: CanvasCommand[] = [
  { id: 'moveTool', label: '移动', run: ({ settings }) => (settings.tool = 'move') },
  { id: 'handTool', label: '抓手', run: ({ settings }) => (settings.tool = 'hand') },
  { id: 'zoomIn', label: '放大', fromButtons: 'first', run: ({ graph }) => graph.zoomIn({ duration: 120 }) },
  {
    id: 'zoomOut',
    label: '缩小',
    fromButtons: 'first',
    run: ({ graph }) => graph.zoomOut({ duration: 120 }),
  },
  {
    id: 'fitView',
    label: '适合屏幕',
    fromButtons: 'first',
    run: ({ graph }) => graph.fitView({ padding: 0.25, maxZoom: 1, duration: 200 }),
  },
  {
    id: 'addNode',
    label: '新建节点',
    // The menu is placed in screen coordinates, so the pointer's place in the flow is converted
    // first.
    run: ({ graph, settings, pointer }) =>
      (settings.menu = { page: 'nodes', at: graph.flowToScreenCoordinate(pointer()) }),
  },
]
