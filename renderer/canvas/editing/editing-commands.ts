/*
 * Defines the commands that work on the canvas selection: grouping, duplicating, copying, pasting
 * and arranging. Those that alter nodes mostly go through `change`, which holds on to the
 * selection, lets texts settle, runs the work as one history batch and selects the ids it returns.
 * Ungrouping batches by itself without waiting for texts, while copying and pasting hand over
 * directly to `copyNodes` and to the canvas.
 */
import { canvasTree } from '#creative-core/canvas-groups'
import type { CanvasCommand, OpenCanvas } from '#renderer/canvas/core/commands/canvas-command'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { selectNodes } from '#renderer/canvas/core/graph/select-nodes'
import { boxInGroup, isGroup } from '#renderer/canvas/core/groups/group-frames'
import { arrangeCommands } from './arranging/arrange-commands.ts'
import { arrangeNodes, isArrangeable, type ArrangeMode } from './arranging/arrange-nodes.ts'
import { copyNodes } from './copying/copy-nodes.ts'
import { duplicateNodes } from './copying/duplicate-nodes.ts'
import { groupNodes, mergeGroups, ungroupNodes } from './groups/group-nodes.ts'
import { placeBeside } from './placing/place-beside.ts'
import { settleTexts } from './texts/settle-texts.ts'

/**
 * Read anew at each call, so two calls around an `await` can give different nodes.
 */
const selection = ({ graph }: OpenCanvas) => graph.getSelectedNodes.value
const outermost = (canvas: OpenCanvas) => canvasTree(canvas.graph.nodes.value).topLevel(selection(canvas))
const selectedGroups = (canvas: OpenCanvas) => outermost(canvas).filter(isGroup)

/** Changes the selected nodes in one step, and selects what comes of it. */
const change =
  (work: (canvas: OpenCanvas, nodes: GraphNode[]) => string[] | Promise<string[]>) =>
  async (canvas: OpenCanvas) => {
    const nodes = selection(canvas) // the user may turn to others meanwhile
    // Waits before the batch opens, so that the work inside it measures and moves nodes whose
    // texts have settled.
    await settleTexts(canvas.graph, canvas.signal(), nodes)
    return canvas.history.batch(async () => selectNodes(canvas.graph, await work(canvas, nodes)))
  }

const arrange = (id: string, label: string, mode: ArrangeMode): CanvasCommand => ({
  id,
  label,
  alone: true,
  // Counts outermost nodes rather than selected ones, and a single one that can't be arranged
  // rules the command out.
  applies: canvas => outermost(canvas).length > 1 && outermost(canvas).every(isArrangeable),
  run: change(({ graph }, nodes) => {
    arrangeNodes(graph, nodes, mode)
    return nodes.map(node => node.id)
  }),
  failed: '整理画布失败',
})

/** A single node's copy goes under it, and under all that stands there already. */
function placeBelow({ nodes }: CanvasGraph, node: GraphNode) {
  // Boxes are compared only among nodes with the same parent, as positions in a group count from
  // that group. The node itself is among them, so its own place is taken too.
  const siblings = nodes.value.filter(({ parentNode }) => parentNode === node.parentNode).map(boxInGroup)
  const below = { side: 'below', gap: 32, clearance: { x: 0, y: 32 }, step: 32 } as const
  return new Map([[node.id, placeBeside(boxInGroup(node), node.dimensions, siblings, below)]])
}

export const editingCommands: readonly CanvasCommand[] = [
  {
    id: 'group',
    label: '打组',
    alone: true,
    applies: canvas => selection(canvas).length > 0,
    run: change(({ graph }, nodes) => groupNodes(graph, nodes)),
    failed: '选区操作失败',
  },
  {
    id: 'mergeGroup',
    label: '合并分组',
    alone: true,
    applies: canvas => selectedGroups(canvas).length > 1,
    run: change(({ graph }, nodes) => mergeGroups(graph, nodes)),
    failed: '选区操作失败',
  },
  {
    id: 'ungroup',
    label: '解组',
    alone: true,
    // Looks at the whole selection, unlike merging, which needs two groups among the outermost
    // nodes.
    applies: canvas => selection(canvas).some(isGroup),
    // texts may still be on their way: members stay where they are, however high
    run: canvas =>
      canvas.history.batch(() => selectNodes(canvas.graph, ungroupNodes(canvas.graph, selection(canvas)))),
    failed: '选区操作失败',
  },
  {
    id: 'duplicate',
    label: '创建副本',
    alone: true,
    applies: canvas => selection(canvas).length > 0,
    run: change(async ({ graph, signal }, nodes) => {
      // Only a lone node gets a place from here. With several, `positions` stays undefined and the
      // placing is left to `duplicateNodes`.
      const positions = nodes.length === 1 ? placeBelow(graph, nodes[0]!) : undefined
      const { rootIds } = await duplicateNodes(graph, nodes, { signal: signal(), positions })
      return rootIds
    }),
    failed: '选区操作失败',
  },
  {
    id: 'copy',
    label: '复制到剪贴板',
    alone: true,
    // Does not apply while text on the page is highlighted, so that copying can mean that text.
    // When there is no selection object at all, the nodes can be copied.
    applies: canvas => selection(canvas).length > 0 && getSelection()?.isCollapsed !== false,
    run: canvas =>
      copyNodes(canvas.graph, selection(canvas), { directory: canvas.directory(), signal: canvas.signal() }),
    failed: '节点复制失败',
  },
  {
    id: 'paste',
    label: '从剪贴板粘贴',
    alone: true,
    busyLabel: '粘贴中…',
    run: canvas => canvas.paste(canvas.pointer()),
    failed: '节点粘贴失败',
  },
  ...arrangeCommands,
  arrange('arrangeHorizontal', '水平排列', 'horizontal'),
  arrange('arrangeVertical', '垂直排列', 'vertical'),
  arrange('arrangeGrid', '宫格排列', 'grid'),
]
