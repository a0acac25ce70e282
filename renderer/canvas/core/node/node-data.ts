import type { JsonRecord } from '#contracts/json'
import type { NodePort, TypedValue } from '#renderer/canvas/core/ports/typed-values'

/** What the file keeps of a node beside its place. Each kind adds its own fields. */
export type NodeData = JsonRecord & {
  label?: string
  /** The node's ports, as its body declares them. */
  handles?: NodePort[]
  /** What the node has made, by the id of the output port. */
  outputs?: NodeOutputs
  /**
   * The same in all nodes that were copied at once, under their names, onto a canvas with a storyboard; begins with that
   * of their originals.
   */
  copiedWith?: string
}

export type NodeOutputs = Record<string, TypedValue | undefined>
