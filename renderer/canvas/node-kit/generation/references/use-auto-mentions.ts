import { shallowRef, watch } from 'vue'
import { encodeReferenceKey } from '#renderer/canvas/core/ports/reference-keys'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import type { NodeReferences } from './use-node-references.ts'

/**
 * The prompt speaks of what is connected by hand once all is settled: it may do so by then. What was written so goes
 * with its wire, unless the user has written on, and comes back with it. The answer connects for the prompt's own menu,
 * which puts the tag where the caret is.
 */
export function useAutoMentions(
  { node, nodeEvent }: NodeContext,
  references: NodeReferences,
  isNew: boolean,
) {
  const keys = () => references.references.value.map(encodeReferenceKey)
  const connected = shallowRef(isNew ? keys() : [])
  /** What the prompt speaks of by itself, and the line that this had while its wire is gone. */
  const written = new Map<string, number | undefined>()

  nodeEvent.on('connect', ({ source, sourceHandle }) => {
    connected.value = [...connected.value, encodeReferenceKey({ source, sourceHandle: sourceHandle! })]
  })
  function refer(fresh: string[]) {
    if (!fresh.length) return
    connected.value = []
    if (node.data.autoLink === false) return
    for (const key of fresh) if (references.mention(key)) written.set(key, undefined)
  }
  watch(connected, refer, { immediate: true, flush: 'post' })

  function follow(wired: string[]) {
    for (const [key, line] of written) {
      const isWired = wired.includes(key)
      if (isWired === (line === undefined)) continue
      if (isWired) references.mention(key, line)
      const place = isWired ? undefined : references.unmention(key)
      if (place === -1) written.delete(key)
      else written.set(key, place)
    }
  }
  watch(keys, follow, { flush: 'post' })

  return (key: string) => {
    const reference = references.connect(key)
    connected.value = connected.value.filter(other => other !== key)
    return reference
  }
}
