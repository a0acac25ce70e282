import { canvasTree } from '#creative-core/canvas-groups'
import { setGraphNodes, type CanvasGraph, type GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { boxesOverlap, type Box } from '#renderer/canvas/core/graph/box'
import { canvasBoxes, fitGroups, isGroup, isMeasured } from '#renderer/canvas/core/groups/group-frames'
import { moveInto } from './group-nodes.ts'

/**
 * After a drag: nodes belong to the group that they lie on now. One that still touches its own group stays in it, and
 * goes at most into a group further inside. The groups close around their members again.
 */
export function dropIntoGroups(graph: CanvasGraph, dragged: readonly GraphNode[]) {
  const nodes = graph.nodes.value
  const { topLevel, groupsAround, positionOf, boxOf } = canvasBoxes(nodes)
  const depth = (node: GraphNode) => groupsAround(node).length
  const area = ({ dimensions }: GraphNode) => dimensions.width * dimensions.height
  const groups = nodes
    .filter(node => isGroup(node) && !node.hidden)
    .sort((one, other) => depth(other) - depth(one) || area(one) - area(other))
  const touched = new Set<GraphNode>()
  let regrouped = false

  for (const node of topLevel(dragged)) {
    if (graph.findNode(node.id) !== node) continue
    const around = groupsAround(node)
    for (const group of around) touched.add(group)
    if (!isMeasured(node)) continue
    const own = around[0]
    const overlaps = (group: GraphNode) => boxesOverlap(boxOf(group), boxOf(node))
    const holder = own && isGroup(own) && overlaps(own) ? own : undefined
    // a collapsed one hides what it takes: a node that only touches it was hardly meant to go
    const takes = (group: GraphNode) =>
      group.data.collapsed === true ? hasMiddleOf(boxOf(group), boxOf(node)) : overlaps(group)
    const fits = (group: GraphNode) => {
      const outer = groupsAround(group)
      return group !== node && !outer.includes(node) && (!holder || outer.includes(holder)) && takes(group)
    }
    const group = groups.find(fits) ?? holder
    if (group === own || (!group && !isGroup(own!))) continue
    moveInto(node, positionOf(node), group && { id: group.id, at: positionOf(group) })
    for (const next of groupsAround(node)) touched.add(next)
    regrouped = true
  }
  fitGroups(nodes, touched)
  if (regrouped) setGraphNodes(graph, canvasTree(nodes).withMembers(nodes))
}

const hasMiddleOf = (box: Box, { x, y, width, height }: Box) =>
  boxesOverlap(box, { x: x + width / 2, y: y + height / 2, width: 1, height: 1 })
