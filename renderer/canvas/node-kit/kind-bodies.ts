import { defineAsyncComponent, h } from 'vue'
import { nodeKinds } from '#renderer/canvas/nodes/node-kinds'
import NodeFrame from './node-frame.vue'

/** What draws each kind. Its code loads with the first such node, which is an empty frame until then. */
export const kindBodies = new Map(
  nodeKinds.map(({ type, body }) => [
    type,
    defineAsyncComponent({
      loader: body,
      loadingComponent: () => h(NodeFrame, { loading: true }),
      delay: 0,
      suspensible: false,
    }),
  ]),
)
