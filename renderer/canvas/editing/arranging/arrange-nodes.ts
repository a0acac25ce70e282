/*
 * Moves chosen nodes into a row, a column or a grid, keeping the order in which they already
 * stand. Boxes are measured in canvas coordinates, arrangeBoxes computes new corners from them,
 * and the results are turned back into positions relative to each node's group. Everything is
 * checked before the first node moves, so a refusal leaves the canvas as it was.
 */
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { CanvasPoint } from '#creative-core/canvas-document'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import type { Box } from '#renderer/canvas/core/graph/box'
import { absoluteNodePosition } from '#renderer/canvas/core/groups/absolute-position'
import { canvasBoxes, fitGroups, isGroup, isMeasured } from '#renderer/canvas/core/groups/group-frames'

export type ArrangeMode = 'horizontal' | 'vertical' | 'grid'

const GAP = 80

/** Lines nodes up where they are, also across groups, which then close around their members. */
export function arrangeNodes(graph: CanvasGraph, nodes: readonly GraphNode[], mode: ArrangeMode) {
  const { topLevel, groupsAround, positionOf, boxOf } = canvasBoxes(graph.nodes.value)
  const chosen = topLevel(nodes)
  if (chosen.length < 2) return
  for (const node of chosen) {
    // Compares the object, not just the id: a node that was removed or replaced since it was
    // chosen is refused.
    if (graph.findNode(node.id) !== node) throw failure('节点已变化，请重新选择后整理', 409)
    assertArrangeable(node)
    assertPlace(node, absoluteNodePosition(graph, node))
  }
  const places = arrangeBoxes(chosen.map(boxOf), mode)
  // A separate pass before the writes, or one bad place would leave some nodes moved and others
  // not.
  chosen.forEach((node, index) => assertNewPlace(node, places[index]!))
  // Places are absolute but a grouped node's position counts from its group: with the group at
  // 100, 50, a place of 180, 90 becomes 80, 40.
  chosen.forEach((node, index) => {
    const [group] = groupsAround(node)
    const origin = group ? positionOf(group) : { x: 0, y: 0 }
    node.position = { x: places[index]!.x - origin.x, y: places[index]!.y - origin.y }
  })
  fitGroups(graph.nodes.value, chosen.flatMap(groupsAround).filter(isGroup))
}

export const isArrangeable = (node: GraphNode) => node.draggable !== false && isMeasured(node)

export function assertArrangeable(node: GraphNode) {
  if (node.draggable === false) throw failure(msg`节点 ${node.id} 不允许移动`, 409)
  if (!isMeasured(node)) throw failure(msg`节点 ${node.id} 尚未完成尺寸测量，请等待节点显示后重试`, 409)
}

/**
 * By default this checks the stored position; arrangeNodes passes the absolute one, which also
 * depends on the groups around.
 */
export function assertPlace(node: GraphNode, place = node.position) {
  if (!isFinitePoint(place)) throw failure(msg`节点 ${node.id} 的位置无效`, 409)
}

export function assertNewPlace(node: GraphNode, place: CanvasPoint) {
  if (!isFinitePoint(place)) throw failure(msg`节点 ${node.id} 的排列位置无效`, 409)
}

const isFinitePoint = ({ x, y }: CanvasPoint) => Number.isFinite(x) && Number.isFinite(y)

/** New places for boxes, in their order, in rows and columns as wide and high as what stands in them. */
export function arrangeBoxes(boxes: readonly Box[], mode: ArrangeMode): CanvasPoint[] {
  const { length } = boxes
  const columns = { horizontal: length, vertical: 1, grid: Math.ceil(Math.sqrt(length)) }[mode]
  // Equal coordinates are settled by the other axis, and full ties keep the order given.
  const sorted = boxes.toSorted((one, other) =>
    mode === 'horizontal' ? one.x - other.x || one.y - other.y : one.y - other.y || one.x - other.x,
  )
  const widths = largest(sorted, 'width', index => index % columns)
  const heights = largest(sorted, 'height', index => Math.floor(index / columns))
  const lefts = edges(Math.min(...boxes.map(({ x }) => x)), widths)
  const tops = edges(Math.min(...boxes.map(({ y }) => y)), heights)
  // Answers in the order given, not the sorted one, since callers match places by index. The
  // lookup goes by identity, so each box must be an object of its own.
  return boxes.map(box => {
    const index = sorted.indexOf(box)
    const column = index % columns
    const row = Math.floor(index / columns)
    return {
      x: lefts[column]! + (mode === 'vertical' ? (widths[column]! - box.width) / 2 : 0),
      y: tops[row]! + (mode === 'horizontal' ? (heights[row]! - box.height) / 2 : 0),
    }
  })
}

function largest(boxes: readonly Box[], side: 'width' | 'height', lineOf: (index: number) => number) {
  const sizes: number[] = []
  boxes.forEach((box, index) => (sizes[lineOf(index)] = Math.max(sizes[lineOf(index)] ?? 0, box[side])))
  return sizes
}

/**
 * Where each line starts: sizes 100, 100 and 200 from 0 give 0, 180 and 360.
 */
const edges = (start: number, sizes: readonly number[]) =>
  sizes.map((_, line) => sizes.slice(0, line).reduce((edge, size) => edge + size + GAP, start))
