import { isAimedAtCanvas } from '#renderer/canvas/core/commands/aimed-at-canvas'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { perCanvas } from '#renderer/canvas/core/graph/per-canvas'
import { isNodeMarker } from '#renderer/canvas/editing/copying/clipboard-record'
import { fitPlainText } from '#renderer/markdown'
import { commandKey } from '#renderer/shortcuts'

/**
 * What is typed or pasted where there's no field to take it yet: letters, a blank line for each Enter, and pasted texts.
 * The editor takes these over as if they came then. Until it does, they are saved as they are.
 */
export type TypedAhead = readonly string[]

const ENTER = '\n\n'

/** By the node that they are for. */
const heldKeys = perCanvas('heldKeys', () => new Map<string, { typed: TypedAhead; stop: () => void }>())

/**
 * The user has just added a node to write in it: from this moment on, keys and pastes that come for the canvas are for
 * the node's field, however long that takes to come, until the user turns to something else.
 */
export function holdKeys(graph: CanvasGraph, { id: nodeId }: GraphNode) {
  const all = heldKeys(graph)
  for (const earlier of all.values()) earlier.stop()
  const listening = new AbortController()
  const held = { typed: [] as TypedAhead, stop: () => listening.abort() }
  all.set(nodeId, held)

  const take =
    <Given extends Event>(change: (typed: TypedAhead, event: Given) => TypedAhead) =>
    (event: Given) => {
      const canvas = graph.vueFlowRef.value
      if (!graph.findNode(nodeId)?.selected || canvas?.closest('[inert]')) held.stop()
      else if (isAimedAtCanvas(event, canvas) || isPanning(event)) held.typed = change(held.typed, event)
    }
  const options = { capture: true, signal: listening.signal }
  addEventListener('keydown', take(typeAhead), options)
  addEventListener('paste', take(pasteAhead), options)
}

/** The space bar has been taken for a hand on the canvas already. */
const isPanning = (event: Event) =>
  event instanceof KeyboardEvent && event.key === ' ' && event.defaultPrevented

/** For the node's field: gives what came before it, once. From now on it takes the keys itself. */
export function takeHeldKeys(graph: CanvasGraph, { id }: GraphNode): TypedAhead {
  const held = heldKeys(graph).get(id)
  held?.stop()
  heldKeys(graph).delete(id)
  return held?.typed ?? []
}

/** In a field where Enter only begins a line. */
export const plainly = (typed: TypedAhead) => typed.map(text => (text === ENTER ? '\n' : text)).join('')

/** A key that writes, or takes that back, is used up. */
export function typeAhead(typed: TypedAhead, event: KeyboardEvent): TypedAhead {
  const { key, ctrlKey, metaKey, altKey, shiftKey } = event
  const isCommand = ctrlKey || metaKey
  const undoes = isCommand && !shiftKey && commandKey(event) === 'z' && typed.length > 0
  const writes = key.length === 1 || key === 'Enter' || key === 'Backspace'
  if (altKey || !(isCommand ? undoes : writes)) return typed
  event.preventDefault()
  event.stopPropagation()
  if (undoes) return []
  if (key !== 'Backspace') return [...typed, key === 'Enter' ? ENTER : key]
  const last = typed.at(-1) ?? ''
  const rest = last === ENTER ? '' : last.replace(/.$/su, '') // an emoji goes whole
  return [...typed.slice(0, -1), ...(rest ? [rest] : [])]
}

/** A paste that comes before the editor does. Copied nodes are for the canvas. */
export function pasteAhead(typed: TypedAhead, event: ClipboardEvent): TypedAhead {
  const text = event.clipboardData?.getData('text/plain') ?? ''
  if (isNodeMarker(text)) return typed
  event.preventDefault()
  event.stopPropagation()
  const fitting = fitPlainText(text)
  return fitting ? [...typed, fitting] : typed
}
