import { toRaw } from 'vue'
import { bindingOf } from '#creative-core/storyboard/storyboard-bindings'
import {
  normalizeStoryboard,
  STORYBOARD_TYPE,
  type StoryboardDocument,
} from '#creative-core/storyboard/storyboard-document'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'

/** Raw: a board is only ever replaced whole, so nobody needs to follow its thousands of fields. */
export const boardOf = ({ data }: GraphNode) => normalizeStoryboard(toRaw(data.storyboard))

/** Ends bonds on the nodes' side, and takes away the connections that boards have made for them. The nodes stay. */
export function unbindStoryboardOutputs(
  graph: CanvasGraph,
  ends: (owner: string, nodeId: string) => boolean,
) {
  const made = graph.edges.value.filter(
    ({ data, target }) => data?.storyboardOwner && ends(data.storyboardOwner, target),
  )
  if (made.length) graph.removeEdges(made)
  for (const node of graph.nodes.value) {
    const binding = bindingOf(node)
    if (binding && ends(binding.owner, node.id)) delete node.data.storyboardBinding
  }
}

/** Before nodes are deleted: those that stay are bound to none of them. */
export function untangleStoryboards(graph: CanvasGraph, leaving: ReadonlySet<string>) {
  unbindStoryboardOutputs(graph, owner => leaving.has(owner))
  const owners = new Set([...leaving].map(id => bindingOf(graph.findNode(id)!)?.owner))
  const staying = (entries: StoryboardDocument['images']) =>
    Object.fromEntries(Object.entries(entries).filter(([, { nodeId }]) => !leaving.has(nodeId)))
  for (const node of [...owners].map(graph.findNode)) {
    if (node?.type !== STORYBOARD_TYPE) continue
    const board = boardOf(node)
    node.data.storyboard = {
      ...board,
      revision: crypto.randomUUID(),
      images: staying(board.images),
      videos: staying(board.videos),
      asideVideos: board.asideVideos.filter(({ nodeId }) => !leaving.has(nodeId)),
    }
  }
}
