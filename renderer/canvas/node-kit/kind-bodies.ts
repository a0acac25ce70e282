import { shallowReactive, type Component } from 'vue'
import { GROUP_TYPE } from '#renderer/canvas/editing/group-frames'
import GroupNode from '#renderer/canvas/nodes/group/group-node.vue'
import { findNodeKind } from '#renderer/canvas/nodes/node-kinds'

const loaded = shallowReactive(new Map<string, Component>([[GROUP_TYPE, GroupNode]]))

/** What draws nodes of a type; nothing while its code isn't there. */
export const kindBody = (type: string) => loaded.get(type)

/** Fetches the code of a kind. A type that is none has nothing to fetch. */
export async function loadKindBody(type: string | undefined) {
  const kind = findNodeKind(type)
  if (kind && !loaded.has(kind.type)) loaded.set(kind.type, (await kind.body()).default)
}
