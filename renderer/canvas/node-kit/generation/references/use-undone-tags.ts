import type { CommandProps, Editor, TiptapEditorHTMLElement } from '@tiptap/core'
import type { CanvasEdge } from '#creative-core/canvas-document'
import { useCanvasGraph, type GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { connectPorts } from '#renderer/canvas/core/ports/connection-rules'
import { encodeReferenceKey } from '#renderer/canvas/core/ports/reference-keys'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { undoDirection } from '#renderer/keys'

/**
 * Undo and redo in a node's prompt, in place of the editor's own. What came onto the canvas with a tag, such as a wire
 * and an uploaded picture, goes and comes with it, if that is the canvas's next step as well.
 */
export function useUndoneTags({ id, data }: GraphNode) {
  const graph = useCanvasGraph()
  const nextWires = useCanvasService('nextWires')
  const undoOnCanvas = useCanvasService('undoOnCanvas')
  const atFirst = new Set(graph.edges.value.map(edge => edge.id))
  let gone: CanvasEdge[] = []
  let isUnderway = false

  const isThere = (wire: CanvasEdge) => graph.findEdge(wire.id) !== undefined
  const isNamed = ({ source, sourceHandle }: CanvasEdge, prompt: unknown) =>
    JSON.stringify(prompt).includes(encodeReferenceKey({ source, sourceHandle: String(sourceHandle) }))

  /** Not if further undos, on a copy, come to an earlier tag: this one was put in later than the wire, or moved. */
  function cameWithTag(wire: CanvasEdge, { state, extensionManager }: Editor) {
    if (data.autoLink === false || atFirst.has(wire.id)) return false
    const dispatch = (step: typeof state.tr) => void (state = state.apply(step))
    while (extensionManager.commands.undo!()({ state, dispatch } as CommandProps))
      if (isNamed(wire, state.doc)) return false
    return true
  }

  return async (event: KeyboardEvent) => {
    const direction = undoDirection(event)
    const { editor } = event.target as TiptapEditorHTMLElement
    if (!direction || !editor || event.altKey || event.isComposing) return
    event.preventDefault()
    if (isUnderway) return // the canvas takes one step at a time
    const before = data.promptModel
    editor.commands[direction]()

    /** Its tag has gone or come, and it hasn't yet. */
    const isDue = (wire: CanvasEdge) =>
      isThere(wire) === isNamed(wire, before) && isThere(wire) !== isNamed(wire, data.promptModel)
    const follows = (wire: CanvasEdge) =>
      isDue(wire) && (direction === 'redo' || !isThere(wire) || cameWithTag(wire, editor))
    isUnderway = true
    let wires = nextWires(direction, id)
    while (wires?.length && wires.every(follows)) {
      await undoOnCanvas(direction)
      gone = [...gone, ...wires].filter(wire => !isThere(wire))
      wires = wires.some(isDue) ? [] : nextWires(direction, id) // a file that is still coming in can't go
    }
    isUnderway = false
    // after other work on the canvas, it has nothing to redo
    if (!wires) gone.filter(isDue).forEach(wire => connectPorts(graph, wire))
  }
}
