import { shallowRef, watch } from 'vue'
import { useCanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { perCanvas } from '#renderer/canvas/core/graph/per-canvas'
import { encodeReferenceKey } from '#renderer/canvas/core/ports/reference-keys'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import type { NodeReferences } from './use-node-references.ts'

/** Where the lines were that have gone with their wires, by node: its body may go as well, and come back before them. */
const linesOf = perCanvas('goneMentions', () => new Map<string, Map<string, number>>())

/**
 * The prompt speaks of what is connected by hand once all is settled: it may do so by then. A line that says nothing
 * else goes with its wire, and comes back with it. The answer connects for the prompt's own menu, which puts the tag
 * where the caret is.
 */
export function useAutoMentions(
  { node, nodeEvent }: NodeContext,
  references: NodeReferences,
  isNew: boolean,
) {
  const keys = () => references.references.value.map(encodeReferenceKey)
  const connected = shallowRef(isNew ? keys() : [])
  const lines = linesOf(useCanvasGraph())
  const places = lines.get(node.id) ?? new Map<string, number>()
  lines.set(node.id, places)

  nodeEvent.on('connect', ({ source, sourceHandle }) => {
    connected.value = [...connected.value, encodeReferenceKey({ source, sourceHandle: sourceHandle! })]
  })
  function refer(fresh: string[]) {
    if (!fresh.length) return
    connected.value = []
    if (node.data.autoLink === false) return
    fresh.forEach(key => references.mention(key))
  }
  watch(connected, refer, { immediate: true, flush: 'post' })

  function follow(wired: string[], before: string[] = []) {
    for (const key of before.filter(key => !wired.includes(key))) {
      const place = references.unmention(key)
      if (place >= 0) places.set(key, place)
    }
    for (const key of wired.filter(key => places.has(key))) {
      references.mention(key, places.get(key))
      places.delete(key)
    }
  }
  watch(keys, follow, { immediate: true, flush: 'post' })

  return (key: string) => {
    const reference = references.connect(key)
    connected.value = connected.value.filter(other => other !== key)
    return reference
  }
}
