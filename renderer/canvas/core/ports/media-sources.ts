import type { CanvasMediaSource } from '#creative-core/storyboard/storyboard-assets'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { nodeDataFlow } from './data-flow.ts'
import { nodePorts } from './node-ports.ts'
import { sortByReferenceOrder } from './reference-keys.ts'
import { isTypedValue, type MediaValue } from './typed-values.ts'

const MEDIA = ['IMAGE', 'VIDEO', 'AUDIO'] as const

/** Every output of these nodes that gives media, whether it holds any yet or not. */
export const canvasMediaSources = (nodes: readonly GraphNode[]) =>
  nodes.flatMap(node =>
    nodePorts(node, 'source').flatMap(({ id: handle, dataType }): CanvasMediaSource[] => {
      const type = MEDIA.find(media => [dataType].flat().includes(media))
      const { label, copiedWith } = node.data
      return type ? [{ nodeId: node.id, handle, type, label: label || handle, copiedWith }] : []
    }),
  )

/** The media that an output holds; without a name, the node's first. */
export function outputMedia(node: GraphNode | undefined, handle?: string): MediaValue | undefined {
  const outputs = node?.data.outputs ?? {}
  const values = (handle ? [outputs[handle]] : Object.values(outputs))
    .filter(isTypedValue)
    .map(({ value }) => value)
  return values.find(value => typeof value === 'object')
}

export type NumberedMedia = { label?: string; media?: MediaValue }

/** What the numbers in a node's prompt stand for, in their order; without media where there is none yet. */
export function numberedMedia(graph: CanvasGraph, { id, data }: GraphNode): NumberedMedia[] {
  const sources = nodeDataFlow(graph)
    .getTargetSources(id, 'in')
    .map(({ node, port }) => ({ node, source: node.id, sourceHandle: port.id }))
  const { in: order } = (data.referenceOrder ?? {}) as { in?: string[] }
  return sortByReferenceOrder(sources, order).map(({ node, sourceHandle }) => ({
    label: node.data.label,
    media: outputMedia(node as GraphNode, sourceHandle),
  }))
}
