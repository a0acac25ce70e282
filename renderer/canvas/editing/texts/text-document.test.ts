import { expect, test, vi } from 'vitest'
import { useCanvasRecords } from '#renderer/canvas/core/graph/canvas-records'
import { useCanvasHistory } from '#renderer/canvas/core/history/use-canvas-history'
import { openTestGraph, textNode } from '#renderer/canvas/core/testing/test-graph'
import { seededRandom } from '#tests/support/seeded-random'
import { textDocumentOf, useTextDocuments } from './text-documents.ts'

test('on the canvas, undo goes back to what was written and deleted, and to nothing that was undone in the editor', async () => {
  const random = seededRandom(23)
  for (let walk = 0; walk < 200; walk++) {
    const readTextSnapshot = async () => ({ text: '', revision: '1' })
    using canvas = openTestGraph([textNode('a')], graph => {
      const history = useCanvasHistory(graph, useCanvasRecords(graph), () => 'canvas')
      const files = { readTextSnapshot, writeText: vi.fn(async () => '1') }
      useTextDocuments(
        graph,
        () => files,
        () => true,
        history.recordAside,
      )
      return { history }
    })
    const { graph, history } = canvas
    const text = textDocumentOf(graph, graph.findNode('a')!)
    await text.ready()

    /** What the editor can go back to, and on to. */
    const past = ['']
    let future: string[] = []
    const left: string[] = []
    const log: string[] = []
    function write(value: string) {
      text.edit(value)
      past.push(value)
      future = []
    }
    const moves = {
      type: () => write(`${past.at(-1)}word${log.length} `),
      typeMore: () => moves.type(),
      wipe: () => past.at(-1) && write(''),
      undo() {
        if (past.length < 2) return
        future.push(past.pop()!)
        text.edit(past.at(-1)!, undefined, true)
      },
      redo() {
        if (!future.length) return
        past.push(future.pop()!)
        text.edit(past.at(-1)!)
      },
      leave() {
        text.rest('user')
        left.push(past.at(-1)!)
      },
    }
    for (let count = 0; count < 15; count++) {
      const name = Object.keys(moves)[random(Object.keys(moves).length)] as keyof typeof moves
      log.push(name)
      moves[name]()
    }
    text.rest('user')

    const seen = [text.text.value]
    while (history.canUndo.value) seen.push((await history.undo(), text.text.value))
    const way = past.toReversed()
    let at = -1
    for (const value of seen) {
      at = way.indexOf(value, at + 1)
      expect(at, `${log.join()}: ${JSON.stringify({ seen, way })}`).toBeGreaterThanOrEqual(0)
    }
    expect(seen.at(-1)).toBe('')
    const kept = past.filter((value, at) => past[at + 1] === '' || left.includes(value))
    expect(seen, log.join()).toEqual(expect.arrayContaining(kept))
  }
})
