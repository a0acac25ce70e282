import { failure } from '#contracts/errors'
import type { CanvasPoint } from '#creative-core/canvas-document'
import { STORYBOARD_TYPE } from '#creative-core/storyboard/storyboard-document'
import { boxesOverlap, type Box, type Size } from '#renderer/canvas/core/graph/box'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { canAddNode, findNodeKind } from '#renderer/canvas/core/kinds/node-kinds'
import type { NodeData } from '#renderer/canvas/core/node/node-data'
import { nodeBox, placeBeside } from '#renderer/canvas/editing/placing/place-beside'

export const STORYBOARD_SIZE = { width: 1040, height: 620 }

const boxOf = (node: GraphNode) =>
  nodeBox(node, node.type === STORYBOARD_TYPE ? STORYBOARD_SIZE : { width: 420, height: 540 })

/** Eight nodes that make pictures or videos: sixty shots in one column would be too small to see. */
const LONGEST_COLUMN = 4000

/**
 * Gives free places to the right of a node, one after another: the `wanted` one if it is free; `shift` moves the others
 * further out. With a `step`, a further column begins at that distance wherever one is full. What is `kept` is free only
 * for those who want it.
 */
export function findPlacementsBeside(graph: CanvasGraph, anchor: GraphNode, kept: readonly Box[] = []) {
  const taken: Box[] = graph.nodes.value.filter(({ parentNode }) => !parentNode).map(boxOf)
  const source = boxOf(anchor)
  type Wishes = { shift?: number; step?: number; wanted?: CanvasPoint | false }
  return (size: Size, { shift = 0, step = 0, wanted }: Wishes = {}) => {
    if (wanted && !taken.some(box => boxesOverlap(box, { ...wanted, ...size }))) {
      taken.push({ ...wanted, ...size })
      return wanted
    }
    // rows are even: below a node that is lower than this one, its title would lie on that
    const rows = [...taken, ...kept].map(box => ({
      ...box,
      height: Math.max(box.height, step && size.height),
    }))
    const inColumn = (index: number) =>
      placeBeside(source, size, rows, { gap: 90 + shift + index * step, clearance: 36, step: 60 })
    const isFull = ({ y }: CanvasPoint) => y + size.height > source.y + LONGEST_COLUMN
    let column = 0
    let position = inColumn(column)
    while (step && isFull(position)) position = inColumn(++column)
    taken.push({ ...position, ...size })
    return position
  }
}

export type Wire = { source: string; sourceHandle?: string | null; targetHandle: string }

export const addWires = (graph: CanvasGraph, target: string, wires: readonly Wire[]) =>
  graph.addEdges(wires.map(wire => ({ id: crypto.randomUUID(), ...wire, target })))

/** Adds a node beside another, with what leads into it. */
export function addBeside(
  graph: CanvasGraph,
  anchor: GraphNode,
  { type, size, data }: { type: string; size: Size; data: NodeData },
  wires: readonly Wire[],
) {
  const id = crypto.randomUUID() as string
  const position = findPlacementsBeside(graph, anchor)(size)
  graph.addNodes({ id, type, position, data: { handles: findNodeKind(type)!.ports, ...data } })
  addWires(graph, id, wires)
  return id
}

export function assertStoryboardsEnabled() {
  if (!canAddNode(STORYBOARD_TYPE)) throw failure('请先在设置中启用分镜节点')
}
