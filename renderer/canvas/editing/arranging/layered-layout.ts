import { Graph, layout } from '@dagrejs/dagre'
import type { CanvasPoint } from '#creative-core/canvas-document'
import type { Size } from '#renderer/canvas/core/graph/box'

export type LayoutNode = Size & { id: string }
export type LayoutEdge = { source: string; target: string }

/**
 * Places nodes from left to right along their edges. What isn't connected is laid out by itself, and these parts
 * fill rows of about the given shape, width by height. The answer's corner is at 0, 0.
 */
export function layeredLayout(nodes: readonly LayoutNode[], edges: readonly LayoutEdge[], shape: number) {
  const between = clamp(median(nodes.map(({ height }) => height)) / 4, 96, 160)
  const ranks = clamp(median(nodes.map(({ width }) => width)) / 2, 160, 320)
  const gap = 1.5 * Math.max(between, ranks)
  const parts = connectedParts(nodes, edges).map(part => layoutPart(part, edges, between, ranks))

  const area = parts.reduce((sum, { width, height }) => sum + (width + gap) * (height + gap), 0)
  const limit = Math.max(...parts.map(({ width }) => width), Math.sqrt(area * shape))
  const places = new Map<string, CanvasPoint>()
  let x = 0
  let y = 0
  let rowHeight = 0
  for (const part of parts) {
    if (x > 0 && x + part.width > limit) {
      x = 0
      y += rowHeight + gap
      rowHeight = 0
    }
    for (const { id, at } of part.nodes) places.set(id, { x: x + at.x, y: y + at.y })
    x += part.width + gap
    rowHeight = Math.max(rowHeight, part.height)
  }
  return places
}

/** Nodes that edges join, in whatever direction, in the order in which their first nodes come. */
function connectedParts(nodes: readonly LayoutNode[], edges: readonly LayoutEdge[]) {
  const neighbours = new Map(nodes.map(({ id }) => [id, [] as string[]]))
  for (const { source, target } of edges) {
    neighbours.get(source)?.push(target)
    neighbours.get(target)?.push(source)
  }
  const placed = new Set<string>()
  return nodes.flatMap(({ id }) => {
    if (placed.has(id)) return []
    const part = new Set([id])
    for (const member of part) for (const next of neighbours.get(member)!) part.add(next)
    for (const member of part) placed.add(member)
    return [nodes.filter(node => part.has(node.id))]
  })
}

function layoutPart(
  nodes: readonly LayoutNode[],
  edges: readonly LayoutEdge[],
  nodesep: number,
  ranksep: number,
) {
  const graph = new Graph()
  graph.setGraph({ rankdir: 'LR', rankalign: 'top', nodesep, ranksep, edgesep: 32 })
  graph.setDefaultEdgeLabel(() => ({}))
  for (const { id, width, height } of nodes) graph.setNode(id, { width, height })
  for (const { source, target } of edges) if (graph.hasNode(source)) graph.setEdge(source, target)
  layout(graph, { constraints: siblingOrder(nodes, edges) })
  const { width = 0, height = 0 } = graph.graph()
  return {
    width,
    height,
    nodes: nodes.map(node => {
      const { x, y } = graph.node(node.id)
      return { id: node.id, at: { x: x - node.width / 2, y: y - node.height / 2 } }
    }),
  }
}

/**
 * What comes from the same node stays in its order, as the shots of a film do, and so does what comes from none. Left
 * to itself the library turns them around.
 */
function siblingOrder(nodes: readonly LayoutNode[], edges: readonly LayoutEdge[]) {
  const families = new Map<string | undefined, Set<string>>()
  const sources = Map.groupBy(edges, ({ target }) => target)
  for (const { id } of nodes)
    for (const { source } of sources.get(id) ?? [{ source: undefined }])
      families.set(source, (families.get(source) ?? new Set()).add(id))
  return [...families.values()].flatMap(family =>
    [...family].flatMap((right, index, all) => (index ? [{ left: all[index - 1]!, right }] : [])),
  )
}

const clamp = (value: number, least: number, most: number) => Math.min(Math.max(value, least), most)
const median = (values: number[]) =>
  values.sort((one, other) => one - other)[Math.floor(values.length / 2)] ?? 0
