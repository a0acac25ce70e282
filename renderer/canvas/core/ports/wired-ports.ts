import { computed } from 'vue'
import { perCanvas } from '#renderer/canvas/core/graph/per-canvas'
import type { NodePort } from './typed-values.ts'

export const portKey = (nodeId: string, type: NodePort['type'], id: string | null | undefined) =>
  `${nodeId}\0${type}\0${id}`

/** The ports that have a wire, by their keys; found once for each change of the edges, for all nodes. */
export const wiredPorts = perCanvas('wiredPorts', ({ edges }) =>
  computed(
    () =>
      new Set(
        edges.value.flatMap(({ source, sourceHandle, target, targetHandle }) => [
          portKey(source, 'source', sourceHandle),
          portKey(target, 'target', targetHandle),
        ]),
      ),
  ),
)
