import type { CommandProps, Editor, TiptapEditorHTMLElement } from '@tiptap/core'
import type { CanvasEdge } from '#creative-core/canvas-document'
import { useCanvasGraph, type GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { encodeReferenceKey } from '#renderer/canvas/core/ports/reference-keys'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { undoDirection } from '#renderer/keys'

/**
 * What came with a tag goes with it when that is undone in the prompt, and comes back with it, as long as the canvas's
 * own next step is just that.
 */
export function useUndoneTags({ id, data }: GraphNode) {
  const graph = useCanvasGraph()
  const nextWires = useCanvasService('nextWires')
  const undoOnCanvas = useCanvasService('undoOnCanvas')
  const atFirst = new Set(graph.edges.value.map(edge => edge.id))
  let before: unknown
  let isUnderway = false

  const isThere = (wire: CanvasEdge) => graph.findEdge(wire.id) !== undefined
  const isNamed = ({ source, sourceHandle }: CanvasEdge, prompt: unknown) =>
    JSON.stringify(prompt).includes(encodeReferenceKey({ source, sourceHandle: String(sourceHandle) }))

  /** A tag that was put in later, or moved, goes without its wire. */
  function cameWithTag(wire: CanvasEdge, { state, extensionManager }: Editor) {
    if (data.autoLink === false || atFirst.has(wire.id)) return false
    const dispatch = (step: typeof state.tr) => void (state = state.apply(step))
    while (extensionManager.commands.undo!()({ state, dispatch } as CommandProps))
      if (isNamed(wire, state.doc)) return false
    return true
  }

  return {
    beforeKey(event: KeyboardEvent) {
      before = data.promptModel
      if (isUnderway && undoDirection(event)) event.preventDefault() // the canvas takes one step at a time
    },
    /** Once the editor has had the key. */
    async afterKey(event: KeyboardEvent) {
      const direction = undoDirection(event)
      if (!direction || isUnderway) return
      const [was, is] = [before, data.promptModel]
      const wires = nextWires(direction, id)
      const isDue = (wire: CanvasEdge) =>
        isNamed(wire, was) === isThere(wire) && isNamed(wire, is) !== isThere(wire)
      const { editor } = event.target as TiptapEditorHTMLElement
      if (!editor || !wires.length || !wires.every(isDue)) return
      const going = direction === 'undo' ? wires.filter(isThere) : []
      if (!going.every(wire => cameWithTag(wire, editor))) return
      isUnderway = true
      await undoOnCanvas(direction)
      isUnderway = false
      if (!wires.every(isDue)) return
      // the canvas has refused, such as while a file is still coming in
      editor.commands[direction === 'undo' ? 'redo' : 'undo']()
    },
  }
}
