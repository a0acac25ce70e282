/*
 * Runs useDeclaredPorts on a small graph with a real history, to show that a port's removal and
 * the loss of its wires are undone together.
 */
import { nextTick, ref } from 'vue'
import { expect, test, vi } from 'vitest'
import { useCanvasRecords } from '#renderer/canvas/core/graph/canvas-records'
import { useCanvasHistory } from '#renderer/canvas/core/history/use-canvas-history'
import type { NodePort } from '#renderer/canvas/core/ports/typed-values'
import { openTestGraph, textNode, wire } from '#renderer/canvas/core/testing/test-graph'
import { useDeclaredPorts } from './use-declared-ports.ts'

test('ports that go take their wires with them, as one step to undo', async () => {
  // updatePortPlaces asks for an animation frame, which a timer stands in for here.
  vi.stubGlobal('requestAnimationFrame', (work: () => void) => setTimeout(work))
  const handles = textNode('b').data.handles as NodePort[]
  const declared = ref(handles)
  using canvas = openTestGraph([textNode('a'), textNode('b'), textNode('c')], graph => {
    // Two wires enter b and one leaves it, so dropping b's first port must take the first two and
    // spare the third.
    graph.addEdges([wire('a', 'b'), wire('c', 'b'), wire('b', 'c')])
    useDeclaredPorts(graph, graph.findNode('b')!, () => ({ handles: declared.value }))
    return { history: useCanvasHistory(graph, useCanvasRecords(graph), () => 'canvas') }
  })
  const { graph, history } = canvas
  const wires = () => graph.edges.value.map(({ id }) => id)

  declared.value = handles.slice(1)
  // The watcher runs after this tick. A commit before it would miss the removed wires.
  await nextTick()
  history.commit()
  expect(wires()).toEqual(['b-c'])
  expect(graph.findNode('b')!.data.handles).toEqual(handles.slice(1))

  await history.undo()
  expect(wires()).toEqual(['a-b', 'c-b', 'b-c'])
  // Nothing is left to undo, so both wires came back in a single step.
  expect(history.canUndo.value).toBe(false)
})
