/*
 * Collects the images and sounds that the canvas nodes put out, as material for a video edit. It
 * reads the graph afresh at each call and keeps nothing.
 */
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { nodePorts } from '#renderer/canvas/core/ports/node-ports'
import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import { translateUi } from '#renderer/i18n'

/** A picture or a sound on the canvas that can go along with an edit. */
export type EditReference = {
  key: string
  node: GraphNode
  handle: string
  kind: 'image' | 'audio'
  file: MediaValue
  label: string
}

const kinds = { IMAGE: { kind: 'image', name: '图片' }, AUDIO: { kind: 'audio', name: '音频' } } as const

/** Each file once, at the first node that shows it. */
export function editReferences(graph: CanvasGraph): EditReference[] {
  const all = graph.nodes.value.flatMap(node =>
    nodePorts(node, 'source').flatMap(({ id: handle }) => {
      const output = node.data.outputs?.[handle]
      // Other data types and outputs without an address yield an empty list, which `flatMap`
      // drops.
      if ((output?.dataType !== 'IMAGE' && output?.dataType !== 'AUDIO') || !output.value?.url) return []
      const { kind, name } = kinds[output.dataType]
      // Names the node, the output and the file together, so the key changes when the output gets
      // another file.
      const key = JSON.stringify([node.id, handle, output.value.url])
      return {
        key,
        node,
        handle,
        kind,
        file: { ...output.value },
        label: node.data.label || translateUi(name),
      }
    }),
  )
  // Groups keep the order in which they first appear and are never empty, so `first` exists.
  return [...Map.groupBy(all, ({ kind, file }) => kind + file.url).values()].map(([first]) => first!)
}
