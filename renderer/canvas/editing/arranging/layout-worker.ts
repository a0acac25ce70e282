/*
 * Answers each request message with layeredLayout's Map of places, keyed by node id.
 */
import { layeredLayout, type LayoutEdge, type LayoutNode } from './layered-layout.ts'

export type LayoutRequest = { nodes: LayoutNode[]; edges: LayoutEdge[]; shape: number }

addEventListener('message', ({ data }: MessageEvent<LayoutRequest>) =>
  postMessage(layeredLayout(data.nodes, data.edges, data.shape)),
)
