import type { TiptapEditorHTMLElement } from '@tiptap/core'
import { watch } from 'vue'
import type { CanvasEdge } from '#creative-core/canvas-document'
import { useCanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { encodeReferenceKey } from '#renderer/canvas/core/ports/reference-keys'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import type { GeneratingNode } from '#renderer/canvas/node-kit/generation/use-generating-node'
import { undoDirection } from '#renderer/keys'

/**
 * What came with a tag goes with it when that is undone in the prompt, and comes back with it, as long as the canvas's
 * own next step is just that.
 */
export function useUndoneTags({ node, references }: Pick<GeneratingNode, 'node' | 'references'>) {
  const { id, data } = node
  const graph = useCanvasGraph()
  const nextWires = useCanvasService('nextWires')
  const undoOnCanvas = useCanvasService('undoOnCanvas')
  let before: unknown
  let isUnderway = false

  /** How the prompt read when each reference was wired: who names one only later takes back no more than its name. */
  const earlier = new Map<string, unknown>()
  watch(
    () => references.references.value.map(encodeReferenceKey),
    (now, before) => {
      if (!isUnderway) for (const key of now) if (!before.includes(key)) earlier.set(key, data.prompt)
    },
  )

  const isThere = (wire: CanvasEdge) => graph.findEdge(wire.id) !== undefined
  const keyOf = ({ source, sourceHandle }: CanvasEdge) =>
    encodeReferenceKey({ source, sourceHandle: String(sourceHandle) })
  const isNamed = (wire: CanvasEdge, prompt: unknown) => JSON.stringify(prompt).includes(keyOf(wire))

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
        isNamed(wire, was) === isThere(wire) &&
        isNamed(wire, is) !== isThere(wire) &&
        (!isThere(wire) || direction === 'redo' || earlier.get(keyOf(wire)) === data.prompt)
      if (!wires.length || !wires.every(isDue)) return
      isUnderway = true
      await undoOnCanvas(direction)
      isUnderway = false
      if (!wires.every(isDue)) return
      // the canvas has refused, such as while a file is still coming in
      const { editor } = event.target as TiptapEditorHTMLElement
      editor?.commands[direction === 'undo' ? 'redo' : 'undo']()
    },
  }
}
