import { nextTick } from 'vue'
import { expect, test, vi } from 'vitest'
import { useCanvasRecords } from '#renderer/canvas/core/graph/canvas-records'
import { useViewMoves } from '#renderer/canvas/core/graph/use-view-moves'
import { useCanvasHistory } from '#renderer/canvas/core/history/use-canvas-history'
import { openTestGraph, textNode } from '#renderer/canvas/core/testing/test-graph'
import { seededRandom } from '#tests/support/seeded-random'
import { textDocumentOf, useTextDocuments } from './text-documents.ts'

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

/** Two texts that can be written in, and a picture. */
async function openDesk(words = '') {
  const outputs = { text: { dataType: 'STRING', value: words } }
  const stored = new Map<string, string>()
  const files = {
    readTextSnapshot: async (path: string) => ({ text: stored.get(path) ?? '', revision: '1' }),
    writeText: async (path: string, text: string) => (stored.set(path, text), '1'),
  }
  const picture = { ...textNode('p', 800), type: 'remote-imageNode', data: {} }
  const canvas = openTestGraph(
    [textNode('a', 0, { outputs }), textNode('b', 400, { outputs }), picture],
    graph => {
      const history = useCanvasHistory(graph, useCanvasRecords(graph), () => 'canvas')
      useTextDocuments(
        graph,
        () => files,
        () => true,
        history.recordAside,
      )
      return { history }
    },
  )
  const { graph, history } = canvas
  const [a, b] = ['a', 'b'].map(id => textDocumentOf(graph, graph.findNode(id)!)) as [Text, Text]
  for (const text of [a, b]) await text.ready()
  let made = 0
  const show = (url: string) => {
    const value = { url, mimeType: 'image/png' }
    graph.findNode('p')!.data.outputs = { image: { dataType: 'IMAGE', value } } as never
  }
  show('0.png')
  history.commit()
  return {
    ...{ canvas, graph, history, a, b },
    arrive: () => history.arrive(() => show(`${++made}.png`)),
    move: () => history.batch(() => void (graph.findNode('p')!.position = { x: ++made, y: 0 })),
    look() {
      const { position, data } = graph.findNode('p')!
      const { url } = data.outputs!.image!.value as { url: string }
      return [a.text.value, b.text.value, position.x, url]
    },
  }
}
type Text = ReturnType<typeof textDocumentOf>

test('undo takes back what the user wrote, whatever has arrived meanwhile', async () => {
  const { canvas, history, a, b, arrive, look } = await openDesk()
  using _ = canvas
  b.edit('old')
  b.rest('user')
  a.edit('one')
  arrive()
  b.put('new', 'model')
  b.rest('model')
  a.edit('one two')
  a.rest('user')
  const seen = [look()]
  while (history.canUndo.value) seen.push((await history.undo(), look()))
  expect(seen).toEqual([
    ['one two', 'new', 800, '1.png'],
    ['one', 'new', 800, '1.png'],
    ['one', 'old', 800, '1.png'],
    ['', 'old', 800, '1.png'],
    ['', 'old', 800, '0.png'],
    ['', '', 800, '0.png'],
  ])
  while (history.canRedo.value) await history.redo()
  expect(look()).toEqual(seen[0])
})

test('while a model writes over a text, all but that text can be undone', async () => {
  const { canvas, history, a, b, move, look } = await openDesk()
  using _ = canvas
  b.edit('b')
  b.rest('user')
  await move()
  a.edit('mine')
  a.rest('user')
  a.put('The f', 'model')
  a.rest('user') // its full view is closed
  await history.undo()
  await history.undo()
  expect(look()).toEqual(['The f', '', 800, '0.png'])
  await expect(history.undo()).rejects.toThrow('文本生成中')
  a.put('The fox', 'model')
  a.rest('model')
  await history.undo()
  expect(look()[0]).toBe('mine')
  while (history.canRedo.value) await history.redo()
  expect(look()).toEqual(['The fox', 'b', 1, '0.png'])
})

test('whoever writes, and in whatever order, no text is lost between undo and redo', async () => {
  const random = seededRandom(11)
  for (let walk = 0; walk < 40; walk++) {
    const { canvas, history, a, b, arrive, move, look } = await openDesk('first')
    using _ = canvas
    const steps: string[] = []
    let made = 0
    const one = () => [a, b][random(2)]!
    const type = (text: Text) => text.arriving.value || text.edit(`${text.text.value}${++made} `)
    const moves = {
      type: () => type(one()),
      model: () => one().put(`model ${++made}`, 'model'),
      agent: () => history.byOthers(async () => write(one(), 'agent')),
      rest: () => one().rest('user'),
      end: () => one().rest('model'),
      arrive,
      move,
      undo: () => history.undo().catch(() => {}),
      redo: () => history.redo().catch(() => {}),
    }
    function write(text: Text, by: 'agent') {
      if (text.arriving.value) return
      text.put(`agent ${++made}`, by)
      text.rest(by)
    }
    for (let count = 0; count < 25; count++) {
      const name = Object.keys(moves)[random(9)] as keyof typeof moves
      steps.push(name)
      await moves[name]()
      await nextTick()
    }
    for (const text of [a, b]) text.rest()
    while (history.canRedo.value) await history.redo()
    const states = [look()]
    while (history.canUndo.value) states.push((await history.undo(), look()))
    expect(states.at(-1)!.slice(0, 2), steps.join()).toEqual(['first', 'first'])
    for (const state of states.reverse().slice(1)) {
      await history.redo()
      expect(look(), steps.join()).toEqual(state)
    }
  }
})
