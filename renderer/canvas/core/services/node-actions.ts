import type { Ref } from 'vue'
import type { MediaModel } from '#contracts/models/media-models'
import type { GraphNode } from '#renderer/canvas/core/graph/canvas-graph'

/** `assertCurrent` fails once the node or the canvas is another, or the user has turned elsewhere. */
export type ActionContext = { assertCurrent: () => void }

/** What a node can do when it is asked from outside. */
export type NodeActionHandler<Action extends string = string> = {
  available: (action: Action) => boolean
  run: (action: Action, context: ActionContext) => unknown
}

/** Which nodes of a canvas can do what. */
export type NodeActionRegistry<Action extends string = string> = {
  available: (node: GraphNode, action: Action) => boolean
  candidates: (action: Action) => GraphNode[]
  /** Takes the place of the node's earlier handler; the answer takes it back. */
  register: (node: GraphNode, handler: NodeActionHandler<Action>) => () => void
  /** False when it can't be done now, or the node is another at the end. */
  run: (node: GraphNode, action: Action) => Promise<boolean>
  dispose: () => void
}

/** What nodes can do by the tools of the palette. */
export type CanvasToolActionRegistry = NodeActionRegistry & {
  /** Empty until `refresh`. */
  models: Readonly<Ref<readonly MediaModel[]>>
  /** Ids, the last used first. */
  recent: Readonly<Ref<readonly string[]>>
  refresh: () => Promise<void>
  remember: (id: string) => void
  /** There is such a tool, and a model for it if it needs one. */
  offers: (id: string) => boolean
}

export type VideoAction = 'capture' | 'extractAudio' | 'separate' | 'trim'

/** What videos can do by their menu: all four or nothing. */
export type VideoActionRegistry = Omit<NodeActionRegistry<VideoAction>, 'available'> & {
  available: (node: GraphNode) => boolean
}
