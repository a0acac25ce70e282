import { expect, test, vi } from 'vitest'
import { useViewMoves } from '#renderer/canvas/core/graph/use-view-moves'
import { openTestGraph, textNode } from '#renderer/canvas/core/testing/test-graph'
import { useTextDocuments } from './text-documents.ts'

test('texts are read while the view rests', async () => {
  const ids = ['a', 'b', 'c', 'd', 'e']
  const moved: boolean[] = []
  using canvas = openTestGraph(
    ids.map(id => textNode(id, 0, { textPath: `assets/${id}/content.md` })),
    graph => {
      const moves = useViewMoves(graph)
      const readTextSnapshot = async (text: string) => {
        moved.push(moves.value)
        return { text, revision: '1' }
      }
      graph.viewport.value = { x: 1, y: 0, zoom: 1 }
      const files = { readTextSnapshot, writeText: vi.fn() }
      useTextDocuments(
        graph,
        () => files,
        () => true,
        () => undefined,
      )
    },
  )
  await expect.poll(() => canvas.graph.nodes.value.every(({ data }) => data.outputs?.text)).toBe(true)
  expect(moved).toEqual(ids.map(() => false))
})
