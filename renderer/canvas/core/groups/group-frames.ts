import { canvasTree } from '#creative-core/canvas-groups'
import type { GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { inReadingOrder, type Box } from '#renderer/canvas/core/graph/box'

export const GROUP_TYPE = 'canvasGroup'
export const isGroup = ({ type }: GraphNode) => type === GROUP_TYPE

/** A node that hasn't been drawn yet has no size. */
export const isMeasured = ({ dimensions: { width, height } }: GraphNode) => width > 0 && height > 0

/** Where a node lies in its group, or on the canvas itself if it is in none. */
export const boxInGroup = ({ position, dimensions }: GraphNode): Box => ({ ...position, ...dimensions })

/** Where nodes lie on the canvas itself, in whatever groups they are. */
export function canvasBoxes(nodes: readonly GraphNode[]) {
  const tree = canvasTree(nodes)
  const boxOf = (node: GraphNode): Box => {
    const { width, height } = node.dimensions
    return { ...tree.positionOf(node), width, height }
  }
  return { ...tree, boxOf }
}

/** Nodes with all that lies in them, as a reader comes to them on the canvas. */
export function membersAsRead(all: readonly GraphNode[], nodes: readonly GraphNode[]) {
  const { withMembers, positionOf } = canvasTree(all)
  const places = new Map(withMembers(nodes).map(node => [node, positionOf(node)]))
  return [...places.keys()].sort((one, other) => inReadingOrder(places.get(one)!, places.get(other)!))
}

export function boundingBox(boxes: readonly Box[]): Box {
  const x = Math.min(...boxes.map(box => box.x))
  const y = Math.min(...boxes.map(box => box.y))
  const right = Math.max(...boxes.map(box => box.x + box.width))
  const bottom = Math.max(...boxes.map(box => box.y + box.height))
  return { x, y, width: right - x, height: bottom - y }
}

/** The frame of a group around its content, with room for its title. */
export const frameAround = ({ x, y, width, height }: Box): Box => ({
  x: x - 24,
  y: y - 40,
  width: width + 48,
  height: height + 64,
})

export const frameStyle = ({ width, height }: Box) => ({ width: `${width}px`, height: `${height}px` })

/** Gives a group another frame, in the coordinates of its own position. Its members stay where they are on the canvas. */
export function resizeGroup(nodes: readonly GraphNode[], group: GraphNode, frame: Box) {
  const moved = { x: group.position.x - frame.x, y: group.position.y - frame.y }
  for (const node of nodes) {
    if (node.parentNode !== group.id) continue
    node.position = { x: node.position.x + moved.x, y: node.position.y + moved.y }
  }
  group.position = { x: frame.x, y: frame.y }
  group.style = { ...group.style, ...frameStyle(frame) }
  group.dimensions = { width: frame.width, height: frame.height }
}

/** Draws groups close around their members; the inner ones first, as the outer ones follow from them. */
export function fitGroups(nodes: readonly GraphNode[], groups: Iterable<GraphNode>) {
  const chosen = new Set(groups)
  const { withMembers, membersOf } = canvasTree(nodes)
  for (const group of withMembers([...chosen]).reverse()) {
    const members = membersOf(group)
    if (!chosen.has(group) || !members.length || !members.every(isMeasured)) continue
    const { x, y, width, height } = frameAround(boundingBox(members.map(boxInGroup)))
    resizeGroup(nodes, group, { x: group.position.x + x, y: group.position.y + y, width, height })
  }
}
