import { shallowReactive } from 'vue'
import { msg } from '#contracts/i18n/message'
import { bindingOf, type FittedDuration } from '#creative-core/storyboard/storyboard-bindings'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { perCanvas } from '#renderer/canvas/core/graph/per-canvas'
import { translateUi } from '#renderer/i18n'

/** What storyboards say of the nodes that they have had made, by the storyboard's id; empty where all is well. */
export const storyboardNotes = perCanvas('storyboardNotes', () =>
  shallowReactive(new Map<string, (made: GraphNode) => string>()),
)

/** What somebody should know before a node's order goes out, though nothing keeps it from going. */
export function orderNotes(graph: CanvasGraph, node: GraphNode) {
  const owner = bindingOf(node)?.owner
  const notes = owner ? [storyboardNotes(graph).get(owner)?.(node) ?? '', shorterThanShot(node)] : []
  return notes.filter(note => note !== '')
}

/** Not where somebody has chosen a length: only where the model had none that is long enough. */
export function shorterThanShot({ data }: GraphNode) {
  const { wanted = 0, given = 0 } = (data.fittedDuration ?? {}) as Partial<FittedDuration>
  return data.duration === given && given < wanted
    ? translateUi(msg`视频长 ${given} 秒，镜头长 ${wanted} 秒`)
    : ''
}
