import { nextTick } from 'vue'
import { expect, test, vi } from 'vitest'
import { useCanvasRecords } from '#renderer/canvas/core/graph/canvas-records'
import { useViewMoves } from '#renderer/canvas/core/graph/use-view-moves'
import { rememberPrompts } from '#renderer/canvas/core/history/prompt-steps'
import { useCanvasHistory } from '#renderer/canvas/core/history/use-canvas-history'
import { openTestGraph, textNode } from '#renderer/canvas/core/testing/test-graph'
import { seededRandom } from '#tests/support/seeded-random'
import { textDocumentOf, useTextDocuments, withWholeText } from './text-documents.ts'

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

test('undo takes back what the user wrote, and then, one by one, what has come from elsewhere meanwhile', async () => {
  const { canvas, history, a, b, arrive, move, look } = await openDesk()
  using _ = canvas
  b.edit('old')
  b.rest('user')
  a.edit('one')
  arrive()
  b.put('new', 'model')
  b.rest('model')
  a.edit('one two')
  await history.byOthers(move)
  await history.byOthers(move)
  await history.byOthers(() => history.undo('agent'))
  a.edit('one two three')
  a.rest('user')
  const seen = [look()]
  while (history.canUndo.value) seen.push((await history.undo(), look()))
  expect(seen).toEqual([
    ['one two three', 'new', 2, '1.png'],
    ['', 'new', 2, '1.png'],
    ['', 'new', 800, '1.png'],
    ['', 'old', 800, '1.png'],
    ['', 'old', 800, '0.png'],
    ['', '', 800, '0.png'],
  ])
  for (const state of seen.reverse().slice(1)) {
    await history.redo()
    expect(look()).toEqual(state)
  }
})

test('what comes long after the last letter is undone first, though the caret is still in the text', async () => {
  const { canvas, history, a, move, look } = await openDesk()
  using _ = canvas
  a.edit('last night')
  using _clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 8 * 3_600_000)
  await history.byOthers(move)
  await history.undo()
  expect(look()).toEqual(['last night', '', 800, '0.png'])
})

test('while a model writes over a text, all but that text can be undone', async () => {
  const { canvas, graph, history, a, b, move, look } = await openDesk()
  using _ = canvas
  b.edit('b')
  b.rest('user')
  const { data } = graph.findNode('p')!
  const prompt = () => rememberPrompts(history.recordAside, graph, ['p'], () => void (data.prompt = 'fox'))
  await history.batch(() => move().then(prompt))
  a.edit('mine')
  a.rest('user')
  a.put('The f', 'model')
  a.rest('user') // its full view is closed
  await history.undo()
  expect([data.prompt, ...look()]).toEqual([undefined, 'The f', 'b', 800, '0.png'])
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

test('whoever reads a text over which a model writes gets the one before until the new one is whole', async () => {
  const { canvas, graph, a, b } = await openDesk()
  using _ = canvas
  a.edit('A red fox')
  a.rest('user')
  const written = Promise.withResolvers<void>()
  const orders = [a, b].map(text => text.order(() => (text.put('An owl', 'model'), written.promise)))
  const read = () => ['a', 'b'].map(id => withWholeText(graph, graph.findNode(id)!).data.outputs!.text!.value)
  expect(read()).toEqual(['A red fox', 'An owl'])
  written.resolve()
  await Promise.all(orders)
  expect(read()).toEqual(['An owl', 'An owl'])
})

test('whoever writes, and in whatever order, undo begins with what is being typed, and loses no text', async () => {
  const random = seededRandom(11)
  for (let walk = 0; walk < 40; walk++) {
    const { canvas, history, a, b, arrive, move, look } = await openDesk('first')
    using _ = canvas
    const steps: string[] = []
    let made = 0
    const one = () => [a, b][random(2)]!
    /** In which the user writes now. */
    let typed: Text | undefined
    function type(text: Text) {
      if (text.arriving.value) return
      text.edit(`${text.text.value}${++made} `)
      typed = text
    }
    async function undo() {
      const before = look()
      await history.undo().catch(() => {})
      const changed = look().flatMap((now, place) => (now === before[place] ? [] : [place]))
      if (typed) expect(changed, steps.join()).toEqual([[a, b].indexOf(typed)])
    }
    const moves = {
      type: () => type(one()),
      model: () => one().put(`model ${++made}`, 'model'),
      agent: () => history.byOthers(async () => write(one(), 'agent')),
      rest: () => one().rest('user'),
      end: () => one().rest('model'),
      arrive,
      move,
      agentMoves: () => history.byOthers(move),
      save: () => Promise.all([a.flush(), b.flush()]),
      agentUndoes: () => history.byOthers(() => history.undo('agent')).catch(() => {}),
      agentRedoes: () => history.byOthers(() => history.redo('agent')).catch(() => {}),
      undo,
      redo: () => history.redo().catch(() => {}),
    }
    function write(text: Text, by: 'agent') {
      if (text.arriving.value) return
      text.put(`agent ${++made}`, by)
      text.rest(by)
    }
    for (let count = 0; count < 25; count++) {
      const name = Object.keys(moves)[random(Object.keys(moves).length)] as keyof typeof moves
      steps.push(name)
      const before = typed?.text.value
      await moves[name]()
      const goesOn = name === 'type' || typed?.text.value === before
      expect(goesOn || !/^agent.*does$/.test(name), steps.join()).toBe(true)
      if (!goesOn || /^(rest|move|undo|redo)$/.test(name)) typed = undefined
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
