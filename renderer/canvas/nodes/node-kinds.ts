import { defineAsyncComponent, type Component } from 'vue'

/** A kind of node that people can put on a canvas. */
export type NodeKind = {
  /** As canvas files have it. */
  type: string
  /** A translation key. */
  label: string
  /** What is inside the frame; loads when the first such node is drawn. */
  body: Component
}

/** The built-in kinds, in the order in which menus offer them. No plug-in takes their place. */
export const nodeKinds: readonly NodeKind[] = [
  { type: 'remote-textNode', label: '文本', body: onDemand(() => import('./text/text-node.vue')) },
]

export const findNodeKind = (type: string | undefined) => nodeKinds.find(kind => kind.type === type)

function onDemand(load: () => Promise<{ default: Component }>) {
  return defineAsyncComponent({ loader: load, suspensible: false })
}
