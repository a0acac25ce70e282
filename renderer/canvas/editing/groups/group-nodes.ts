import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { CanvasPoint } from '#creative-core/canvas-document'
import { canvasTree } from '#creative-core/canvas-groups'
import type { Box } from '#renderer/canvas/core/graph/box'
import { setGraphNodes, type CanvasGraph, type GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import {
  boundingBox,
  canvasBoxes,
  frameAround,
  frameStyle,
  GROUP_TYPE,
  isGroup,
  isMeasured,
} from '#renderer/canvas/core/groups/group-frames'
import { translateUi } from '#renderer/i18n'

// Each of these is one synchronous change that checks first, and gives the ids of what should be selected then.

/** Fails unless these nodes, and all that lies in them, can be moved and regrouped now. */
export function assertAdjustable(graph: CanvasGraph, nodes: readonly GraphNode[]) {
  for (const node of canvasTree(graph.nodes.value).withMembers(nodes)) {
    if (graph.findNode(node.id) !== node) throw failure(msg`节点已变化：${node.id}`, 409)
    if (node.draggable === false) throw failure(msg`节点不允许调整：${node.id}`, 409)
    if (node.dragging || node.resizing) throw failure('节点正在拖动或缩放，请结束后重试', 409)
  }
}

/** Puts a node into a group, or on the canvas itself. It stays where it was, given its place and the group's. */
export function moveInto(node: GraphNode, at: CanvasPoint, group?: { id: string; at: CanvasPoint }) {
  node.parentNode = group?.id
  node.position = { x: at.x - (group?.at.x ?? 0), y: at.y - (group?.at.y ?? 0) }
  node.extent = undefined
  node.expandParent = false // the graph must neither hold it in its group nor stretch the group
}

/** The group that all of them lie in. */
function commonGroup(graph: CanvasGraph, nodes: readonly GraphNode[]) {
  const parents = new Set(nodes.map(({ parentNode }) => parentNode))
  return parents.size === 1 ? graph.findNode([...parents][0]) : undefined
}

/** Groups follow in the list behind those that they lie in. */
const sortByGroups = (graph: CanvasGraph) =>
  setGraphNodes(graph, canvasTree(graph.nodes.value).withMembers(graph.nodes.value))

/** Frames nodes in a new group. */
export function groupNodes(graph: CanvasGraph, nodes: readonly GraphNode[], label = translateUi('分组')) {
  assertAdjustable(graph, nodes)
  const { topLevel, boxOf, positionOf } = canvasBoxes(graph.nodes.value)
  const members = topLevel(nodes)
  if (!members.length) return []
  if (!members.every(isMeasured)) throw failure('节点尺寸尚未就绪，请稍后重试', 409)

  const frame = frameAround(boundingBox(members.map(boxOf)))
  const around = commonGroup(graph, members)
  const origin = around ? positionOf(around) : { x: 0, y: 0 }
  const group = newGroup({ ...frame, x: frame.x - origin.x, y: frame.y - origin.y }, label, around?.id)
  const { id } = group
  for (const node of members) moveInto(node, positionOf(node), { id, at: frame })
  const first = graph.nodes.value.findIndex(({ parentNode }) => parentNode === id)
  setGraphNodes(graph, graph.nodes.value.toSpliced(first, 0, group as unknown as GraphNode))
  return [id]
}

export const EMPTY_GROUP = { width: 400, height: 300 }

/** A group that waits for its members. */
export function addEmptyGroup(graph: CanvasGraph, at: CanvasPoint, label = translateUi('分组')) {
  const group = newGroup({ ...at, ...EMPTY_GROUP }, label)
  graph.addNodes(group)
  return graph.findNode(group.id)!
}

export const newGroup = (frame: Box, label: string, parentNode?: string) => ({
  id: crypto.randomUUID() as string,
  type: GROUP_TYPE,
  parentNode,
  position: { x: frame.x, y: frame.y },
  style: frameStyle(frame),
  connectable: false,
  expandParent: false,
  data: { label },
})

/** Takes groups away and leaves their members where they are. */
export function ungroupNodes(graph: CanvasGraph, nodes: readonly GraphNode[]) {
  assertAdjustable(graph, nodes)
  const groups = new Set(nodes.filter(isGroup))
  assertDeletable(groups)
  const { groupsAround, positionOf } = canvasTree(graph.nodes.value)
  const freed = graph.nodes.value.filter(node => !groups.has(node) && groups.has(groupsAround(node)[0]!))
  const moves = freed.map(node => {
    const group = groupsAround(node).find(candidate => !groups.has(candidate))
    return { node, at: positionOf(node), group: group && { id: group.id, at: positionOf(group) } }
  })
  for (const { node, at, group } of moves) moveInto(node, at, group)
  graph.removeNodes([...groups], true, false)
  return [...nodes.filter(node => !groups.has(node)), ...freed].map(({ id }) => id)
}

/** Makes one group of several: the first stays, and takes in what lies in the others. */
export function mergeGroups(graph: CanvasGraph, nodes: readonly GraphNode[]) {
  assertAdjustable(graph, nodes)
  const { topLevel, membersOf, boxOf, positionOf } = canvasBoxes(graph.nodes.value)
  const groups = topLevel(nodes.filter(isGroup))
  const [kept, ...others] = groups
  if (!kept || !others.length) throw failure('请至少选择两个分组', 409)
  assertDeletable(groups)

  const frame = boundingBox(groups.map(boxOf))
  const around = commonGroup(graph, groups)
  const members = groups.flatMap(membersOf).map(node => ({ node, at: positionOf(node) }))
  moveInto(kept, frame, around && { id: around.id, at: positionOf(around) })
  kept.style = { ...kept.style, ...frameStyle(frame) }
  kept.dimensions = { width: frame.width, height: frame.height }
  for (const { node, at } of members) moveInto(node, at, { id: kept.id, at: frame })
  graph.removeNodes(others, true, false)
  sortByGroups(graph)
  return [kept.id]
}

function assertDeletable(groups: Iterable<GraphNode>) {
  if ([...groups].some(({ deletable }) => deletable === false)) throw failure('分组不允许删除', 409)
}

/** Moves nodes into a group, or out of all groups, without moving them on the screen. */
export function regroupNodes(graph: CanvasGraph, nodes: readonly GraphNode[], groupId?: string) {
  assertAdjustable(graph, nodes)
  const { topLevel, groupsAround, positionOf } = canvasTree(graph.nodes.value)
  const group = graph.findNode(groupId)
  if (groupId !== undefined && (!group || !isGroup(group))) throw failure('目标必须是现有分组', 409)
  const moved = topLevel(nodes)
  if (group && [group, ...groupsAround(group)].some(around => moved.includes(around)))
    throw failure('不能将分组移入自身或其子组', 409)
  for (const node of moved) moveInto(node, positionOf(node), group && { id: group.id, at: positionOf(group) })
  sortByGroups(graph)
  return moved.map(({ id }) => id)
}
