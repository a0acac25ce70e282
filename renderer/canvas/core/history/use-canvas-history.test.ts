import { nextTick, ref } from 'vue'
import { expect, test, vi } from 'vitest'
import { brokenParents } from '#creative-core/canvas-groups'
import { addNodeDeletionGuard } from '#renderer/canvas/core/node/deletion-guards'
import { setGraphNodes } from '#renderer/canvas/core/graph/canvas-graph'
import { useCanvasRecords } from '#renderer/canvas/core/graph/canvas-records'
import { GROUP_TYPE } from '#renderer/canvas/core/groups/group-frames'
import { nodeEventsOf } from '#renderer/canvas/core/node/node-events'
import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import { openTestGraph, textNode, wire } from '#renderer/canvas/core/testing/test-graph'
import { seededRandom } from '#tests/support/seeded-random'
import { rememberPrompts } from './prompt-steps.ts'
import { useCanvasHistory } from './use-canvas-history.ts'

function openHistory(...nodes: object[]) {
  const key = ref('canvas')
  return openTestGraph(nodes, graph => ({
    key,
    history: useCanvasHistory(graph, useCanvasRecords(graph), () => key.value),
  }))
}

test('undo brings back the graph, not what was written meanwhile', async () => {
  using canvas = openHistory(textNode('a', 0, { label: 'old' }))
  const { graph, history } = canvas
  const node = graph.findNode('a')!
  await history.batch(() => {
    node.position = { x: 50, y: 0 }
    node.data.label = 'new'
  })
  node.data.prompt = 'a fox'
  history.commit()

  await history.undo()
  expect(graph.findNode('a')).toBe(node)
  expect([node.position.x, node.data.label, node.data.prompt]).toEqual([0, 'old', 'a fox'])
  await history.redo()
  expect([node.position.x, node.data.label]).toEqual([50, 'new'])
  expect(history.canRedo.value).toBe(false)
})

test('a deleted node comes back with its wires and the data that it had last', async () => {
  using canvas = openHistory(textNode('a'), textNode('b', 400))
  const { graph, history } = canvas
  await history.batch(() => graph.addEdges(wire('a', 'b')))
  graph.findNode('a')!.data.prompt = 'written after the step'
  await history.batch(() => graph.removeNodes('a'))
  expect(graph.edges.value).toEqual([])

  await history.undo()
  expect(graph.findNode('a')!.data.prompt).toBe('written after the step')
  expect(graph.edges.value.map(({ id }) => id)).toEqual(['a-b'])
})

const pictureNode = (id: string, url?: string) => ({
  ...textNode(id),
  type: 'remote-imageNode',
  data: { outputs: url && { image: { dataType: 'IMAGE', value: { url, mimeType: 'image/png' } } } },
})

test('a replaced picture comes back; one that came into an empty node stays', async () => {
  using canvas = openHistory(pictureNode('a'))
  const { graph, history } = canvas
  const node = graph.findNode('a')!
  const show = (url: string) => {
    node.data.outputs = pictureNode('a', url).data.outputs as never
    history.commit()
  }
  const shown = () => (node.data.outputs!.image!.value as { url: string }).url
  await history.batch(() => void (node.position = { x: 50, y: 0 }))
  show('first.png')
  show('second.png')

  await history.undo()
  expect([shown(), node.position.x]).toEqual(['first.png', 50])
  await history.undo()
  expect([shown(), node.position.x]).toEqual(['first.png', 0])
  await history.redo()
  await history.redo()
  expect(shown()).toBe('second.png')
  const files = JSON.stringify(history.getRetainedNodes().map(({ data }) => data))
  expect(files).toContain('first.png')
})

test('what steps aside for a picture goes back with it, and with nothing else', async () => {
  using canvas = openHistory(textNode('a'), textNode('b', 400))
  const { graph, history } = canvas
  const places = () => ['a', 'b'].map(id => graph.findNode(id)!.position.x)
  await history.batch(() => graph.addNodes(pictureNode('p') as never))
  await history.batch(() => void (graph.findNode('a')!.position = { x: 50, y: 0 }))
  const picture = graph.findNode('p')!
  picture.data.outputs = pictureNode('p', 'wide.png').data.outputs as never
  history.moveForMedia(picture, () => void (graph.findNode('b')!.position = { x: 900, y: 0 }))

  await history.undo()
  expect(places()).toEqual([0, 900])
  await history.undo()
  expect([graph.findNode('p'), ...places()]).toEqual([undefined, 0, 400])
  await history.redo()
  await history.redo()
  expect(places()).toEqual([50, 900])
  expect(history.canRedo.value).toBe(false)
})

test('a finished picture that others have put in place of another is a step, too', async () => {
  using canvas = openHistory(pictureNode('a', 'first.png'))
  const { graph, history } = canvas
  const node = graph.findNode('a')!
  await history.batch(() => void (node.position = { x: 50, y: 0 }))
  await history.showRemote(() => void (node.data = pictureNode('a', 'second.png').data as never))
  await history.undo()
  expect(node.data.outputs).toMatchObject({ image: { value: { url: 'first.png' } } })
  expect(history.canUndo.value).toBe(true)
})

test('trims and the order of clips are steps', async () => {
  using canvas = openHistory({ ...textNode('a'), type: 'remote-clipEditNode' })
  const { graph, history } = canvas
  const { data } = graph.findNode('a')!
  for (const end of [3, 2]) await history.batch(() => void (data.clipTrims = { clip: { start: 0, end } }))
  await history.batch(() => void (data.referenceOrder = { in: ['second', 'first'] }))
  await history.undo()
  expect([data.referenceOrder, data.clipTrims]).toEqual([undefined, { clip: { start: 0, end: 2 } }])
  await history.undo()
  expect(data.clipTrims).toEqual({ clip: { start: 0, end: 3 } })
})

test('what is not of the graph has steps among the others', async () => {
  using canvas = openHistory(textNode('a'))
  const { graph, history } = canvas
  let [text, other] = ['written over', 'mine']
  await history.batch(() => {
    graph.addNodes(textNode('b', 400))
    history.recordAside(() => void ([text, other] = [other, text]))
  })
  const look = () => [text, graph.nodes.value.length]

  await history.undo()
  expect(look()).toEqual(['mine', 2])
  await history.undo()
  expect(look()).toEqual(['mine', 1])
  await history.redo()
  await history.redo()
  expect(look()).toEqual(['written over', 2])
  expect(history.canRedo.value).toBe(false)
})

test('work that fails, and works that overlap, make one step each time', async () => {
  using canvas = openHistory()
  const { graph, history } = canvas
  const failed = history.batch(async () => {
    graph.addNodes(textNode('a'))
    await nextTick()
    throw new Error('halfway')
  })
  const other = history.batch(async () => {
    await nextTick()
    graph.addNodes(textNode('b'))
  })
  await expect(failed).rejects.toThrow('halfway')
  await other
  await history.undo()
  expect(graph.nodes.value).toEqual([])
  expect(history.canUndo.value).toBe(false)
})

test('a node that is busy keeps undo from taking it away', async () => {
  using canvas = openHistory()
  const { graph, history } = canvas
  await history.batch(() => graph.addNodes(textNode('a')))
  const off = nodeEventsOf(graph, 'a').on('save', () => {
    throw new Error('busy')
  })
  await expect(history.undo()).rejects.toThrow('busy')
  expect(graph.nodes.value).toHaveLength(1)
  off()

  addNodeDeletionGuard(graph, () => void (graph.findNode('a')!.position = { x: 9, y: 9 }))
  await expect(history.undo()).rejects.toThrow('画布已发生变化')
  expect(graph.nodes.value).toHaveLength(1)
})

test('a job is not undone: nothing is stopped, and the step stays', async () => {
  using canvas = openHistory()
  const { graph, history } = canvas
  await history.batch(() => graph.addNodes(textNode('a')))
  const stop = vi.fn()
  const events = nodeEventsOf(graph, 'a')
  events.on('delete', stop)
  const off = events.on('leave', () => 'free')
  await expect(history.undo()).rejects.toThrow('节点正在处理任务')
  expect([stop.mock.calls.length, graph.nodes.value.length, history.canUndo.value]).toEqual([0, 1, true])
  off()
  await history.undo()
  expect(graph.nodes.value).toEqual([])
})

test('after an agent has failed to undo, the user still begins with their own words', async () => {
  using canvas = openHistory(textNode('a'))
  const { graph, history } = canvas
  await history.byOthers(() => history.batch(() => graph.addNodes(textNode('b'))))
  nodeEventsOf(graph, 'b').on('leave', () => 'free')
  let [text, other] = ['mine', '']
  const exchange = () => void ([text, other] = [other, text])
  history.recordAside(exchange, { nodeId: 'a', isGrowing: () => false })

  await expect(history.byOthers(() => history.undo('agent'))).rejects.toThrow('节点正在处理任务')
  await history.undo()
  expect([text, graph.nodes.value.length]).toEqual(['', 2])
})

test('an agent undoes what it did before another picture came, which stays and can be undone', async () => {
  using canvas = openHistory(textNode('a'), pictureNode('p', 'one.png'))
  const { graph, history } = canvas
  const look = () => [graph.nodes.value.length, graph.findNode('p')!.data.outputs!.image!.value]
  await history.byOthers(() => history.batch(() => graph.addNodes(textNode('b', 400))))
  history.arrive(
    () => (graph.findNode('p')!.data.outputs = pictureNode('p', 'two.png').data.outputs as never),
  )

  await history.byOthers(() => history.undo('agent'))
  expect(look()).toMatchObject([2, { url: 'two.png' }])
  await expect(history.byOthers(() => history.undo('agent'))).rejects.toThrow('智能体只能撤销')
  await history.byOthers(() => history.redo('agent'))
  expect(look()).toMatchObject([3, { url: 'two.png' }])
  await history.undo()
  await history.undo()
  expect(look()).toMatchObject([2, { url: 'one.png' }])
})

test('an offer to take back one step takes back no other', async () => {
  using canvas = openHistory(textNode('a'), textNode('b', 400))
  const { graph, history } = canvas
  const shown = () => graph.nodes.value.map(({ id }) => id).sort()
  await history.batch(() => graph.removeNodes('a'))
  const step = history.lastStep()
  await history.undo()
  await history.batch(() => graph.removeNodes('b'))
  expect(step.isLast()).toBe(false)
  await step.undo()
  expect(shown()).toEqual(['a'])

  const newer = history.lastStep()
  expect(newer.isLast()).toBe(true)
  await newer.undo()
  expect([shown(), newer.isLast()]).toEqual([['a', 'b'], false])
})

test('undo begins with what is typed in a cell, whole, whatever agents do meanwhile, and loses nothing', async () => {
  const random = seededRandom(5)
  for (let walk = 0; walk < 60; walk++) {
    const storyboard = { shots: ['1', '2', '3'].map(id => ({ id, text: id, note: '' })) }
    using canvas = openHistory(textNode('board', 0, { storyboard }), textNode('other', 400))
    const { graph, history } = canvas
    const steps: string[] = []
    let made = 0
    type Board = { shots: { id: string; text: string; note: string }[] }
    const board = () => graph.findNode('board')!.data.storyboard as Board
    const look = () => JSON.stringify([board().shots, graph.nodes.value.map(({ position }) => position.x)])
    function write(at: number, field: 'text' | 'note', text: string) {
      const shots = board().shots.map((shot, index) => (index === at ? { ...shot, [field]: text } : shot))
      graph.findNode('board')!.data.storyboard = { shots }
    }
    /** The cell in which the user is, and what it held before. */
    let typed: { before: string; isGrowing: () => boolean } | undefined
    const inCell = () => board().shots[0]!.text
    async function type() {
      const goesOn = typed !== undefined
      typed ??= begin()
      const state = { nodeId: 'board', isGrowing: typed.isGrowing, goesOn }
      await history.type(() => history.batch(() => write(0, 'text', `${inCell()} ${++made}`)), state)
    }
    function begin() {
      const session = { before: inCell(), isGrowing: () => typed === session }
      return session
    }
    const leave = () => void (typed = undefined)
    const agent = {
      agentWrites: () => write(1 + random(2), random(2) ? 'text' : 'note', `agent ${++made}`),
      agentNotes: () => write(0, 'note', `agent ${++made}`),
      agentInserts() {
        const shots = board().shots.toSpliced(1 + random(3), 0, { id: `new ${++made}`, text: '', note: '' })
        graph.findNode('board')!.data.storyboard = { shots }
      },
      agentMoves: () => void (graph.findNode('other')!.position = { x: ++made, y: 0 }),
      agentUndoes: () => history.undo('agent').catch(() => {}),
    }
    const users = { type, typeMore: type, typeOn: type, leave }
    for (let count = 0; count < 20; count++) {
      const all = { ...agent, ...users }
      const name = Object.keys(all)[random(Object.keys(all).length)] as keyof typeof all
      steps.push(name)
      const before = inCell()
      if (name in agent) {
        await history.byOthers(async () => void (await agent[name as keyof typeof agent]()))
        if (typed) expect(inCell(), steps.join()).toBe(before)
      } else await all[name]()
    }
    if (typed) {
      const [{ before }, [, ...others]] = [typed, board().shots]
      leave()
      await history.undo()
      expect([inCell(), board().shots.slice(1)], steps.join()).toEqual([before, others])
    }
    while (history.canRedo.value) await history.redo()
    const states = [look()]
    while (history.canUndo.value) states.push((await history.undo(), look()))
    expect(new Set(states).size, steps.join()).toBe(states.length)
    expect(board(), steps.join()).toMatchObject(storyboard)
    for (const state of states.reverse().slice(1)) {
      await history.redo()
      expect(look(), steps.join()).toBe(state)
    }
  }
})

test.each(['text', 'cell'])(
  'undo begins with what is typed in a %s, whatever an agent makes of the nodes',
  async kind => {
    const nodes = ['a', 'b', 'c', 'd'].map((id, at) => textNode(id, at * 400))
    using canvas = openHistory(...nodes)
    const { graph, history } = canvas
    const ids = () => graph.nodes.value.map(({ id, parentNode }) => [id, parentNode])
    const agents = {
      group() {
        const group = { ...textNode('g'), type: GROUP_TYPE }
        for (const id of ['b', 'c']) graph.findNode(id)!.parentNode = 'g'
        setGraphNodes(graph, graph.nodes.value.toSpliced(1, 0, group as never))
      },
      order: () => setGraphNodes(graph, graph.nodes.value.toReversed()),
      wire: () => graph.addEdges([wire('a', 'b'), wire('b', 'c')]),
      unwire: () => graph.removeEdges('a-b'),
      remove: () => graph.removeNodes('d'),
      add: () => graph.addNodes(textNode('e', 1600)),
    }
    let [text, other] = ['', '']
    const state = { nodeId: 'a', isGrowing: () => true }
    const board = () => graph.findNode('a')!.data
    const written = () => (kind === 'text' ? text : String(board().storyboard ?? ''))
    for (const [name, change] of Object.entries(agents)) {
      if (kind === 'text') {
        other = text
        text = 'mine'
        history.recordAside(() => void ([text, other] = [other, text]), state)
      } else
        await history.type(() => void (board().storyboard = 'mine' as never), { ...state, goesOn: false })
      await history.byOthers(async () => void change())
      const made = ids()
      await history.undo()
      expect([written(), ids()], name).toEqual(['', made])
    }
  },
)

test('agents undo what agents did, and no word or step of the user, who undoes all of it in order', async () => {
  const random = seededRandom(135)
  const count = { undone: 0, refused: 0 }
  for (let walk = 0; walk < 100; walk++) {
    using canvas = openHistory(textNode('a'), textNode('b', 400), pictureNode('p', '1'))
    const { graph, history } = canvas
    type Hand = 'user' | 'agent'
    let made = 1000
    /** The user makes even numbers, and agents odd ones. */
    const next = (by: Hand) => (made += 2) + Number(by === 'agent')
    const isUsers = (number = 0) => number > 1000 && number % 2 === 0
    const texts = new Map<string, number>()
    const look = () =>
      new Map(
        graph.nodes.value.flatMap(({ id, position, data }) => [
          [`${id} place`, position.x] as const,
          [`${id} text`, texts.get(id) ?? 0] as const,
          [`${id} prompt`, Number(data.prompt ?? 0)] as const,
          [`${id} picture`, Number((data.outputs?.image?.value as MediaValue)?.url ?? 0)] as const,
        ]),
      )
    let before = look()
    const changed = () => {
      const now = look()
      return [...new Set([...before.keys(), ...now.keys()])]
        .filter(slot => before.get(slot) !== now.get(slot))
        .sort()
    }

    const one = () => graph.findNode(graph.nodes.value[random(graph.nodes.value.length)]!.id)!
    const move = (by: Hand) => history.batch(() => void (one().position = { x: next(by), y: 0 }))
    const add = (by: Hand) => history.batch(() => graph.addNodes(textNode(`n${made}`, next(by))))
    async function write(by: Hand) {
      const { id } = one()
      let other = next(by)
      const exchange = () => {
        const shown = texts.get(id) ?? 0
        texts.set(id, other)
        other = shown
      }
      history.recordAside(exchange, { nodeId: id, isGrowing: by === 'user' ? () => false : undefined })
      exchange()
    }
    function prompt(by: Hand) {
      const { id, data } = one()
      return rememberPrompts(history.recordAside, graph, [id], () => void (data.prompt = `${next(by)}`))
    }
    const board = (by: Hand) => history.batch(() => move(by).then(() => prompt(by)))

    const renew = () =>
      void (graph.findNode('p')!.data.outputs = pictureNode('p', `${next('agent')}`).data.outputs as never)

    type Step = { by: Hand | 'result'; slots: string[] }
    const done: Step[] = []
    let gone: Step[] = []
    const log: string[] = []
    async function goBack(by: Hand, way: 'undo' | 'redo') {
      const [from, to] = way === 'undo' ? [done, gone] : [gone, done]
      const work = () => history[way](by)
      before = look()
      const refusal = await (by === 'user' ? work() : history.byOthers(work)).catch(String)
      const slots = changed()
      log.push(`${by} ${way} ${slots} ${refusal ?? ''}`)
      const step = by === 'user' ? from.at(-1) : from.findLast(step => step.by === 'agent')
      if (refusal) {
        count.refused++
        expect([by, slots], log.join('\n')).toEqual(['agent', []])
        const last = from.at(-1)!
        expect(last.by === 'agent' && /^\w+ place$/.test(last.slots.join()), log.join('\n')).toBe(false)
      } else if (from.length) {
        expect(slots, log.join('\n')).toEqual(step?.slots)
        if (by === 'agent' && way === 'undo') {
          count.undone++
          expect(
            slots.filter(slot => isUsers(before.get(slot))),
            log.join('\n'),
          ).toEqual([])
        }
        to.push(from.splice(from.indexOf(step!), 1)[0]!)
      }
    }

    for (let moves = 0; moves < 25; moves++) {
      before = look()
      const by = random(2) ? 'user' : 'agent'
      const kind = random(8)
      if (kind < 3) {
        const edit = [move, add, write, by === 'user' ? board : prompt][random(4)]!
        await (by === 'user' ? edit(by) : history.byOthers(() => edit(by)))
        done.push({ by, slots: changed() })
        log.push(`${by} ${edit.name} ${changed()}`)
      } else if (kind === 3 && random(2) && graph.findNode('p')) {
        history.arrive(renew)
        done.push({ by: 'result', slots: changed() })
        log.push(`result ${changed()}`)
      } else if (kind === 3) {
        one().data.prompt = `${next('user')}`
        log.push(`user types ${changed()}`)
      } else if (kind === 4)
        await history.byOthers(async () => {
          await move('agent')
          done.push({ by: 'agent', slots: changed() })
          history.share()
          before = look()
          await add('user')
          done.push({ by: 'user', slots: changed() })
          log.push('both at once')
        })
      else await goBack(by, random(3) ? 'undo' : 'redo')
      if (!history.canRedo.value) gone = []
    }
    while (history.canRedo.value) await goBack('user', 'redo')
    const states = [look()]
    while (history.canUndo.value) states.push((await goBack('user', 'undo'), look()))
    expect(done, log.join('\n')).toEqual([])
    for (const state of states.reverse().slice(1)) {
      await goBack('user', 'redo')
      expect(look(), log.join('\n')).toEqual(state)
    }
  }
  expect(Math.min(count.undone, count.refused)).toBeGreaterThan(50)
})

test('100 steps are kept, and another canvas starts without any', async () => {
  using canvas = openHistory(textNode('a'))
  const { graph, history, key } = canvas
  for (let x = 1; x <= 102; x++) {
    graph.findNode('a')!.position = { x, y: 0 }
    history.commit()
  }
  while (history.canUndo.value) await history.undo()
  expect(graph.findNode('a')!.position.x).toBe(2)
  key.value = 'other'
  expect([history.canUndo.value, history.canRedo.value]).toEqual([false, false])
})

test('what arrives while something is undone ends no redo, and stays with it', async () => {
  using canvas = openHistory(pictureNode('a', 'first.png'), textNode('b', 400))
  const { graph, history } = canvas
  const look = () => [
    graph.findNode('a')!.data.outputs!.image!.value,
    ...graph.nodes.value.map(({ id, position }) => id + position.x),
  ]
  await history.batch(() => void (graph.findNode('a')!.position = { x: 50, y: 0 }))
  await history.batch(() => graph.removeNodes('b'))
  await history.undo()
  await history.undo()
  graph.findNode('a')!.data.outputs = pictureNode('a', 'second.png').data.outputs as never
  history.commit()
  history.arrive(() => graph.addNodes(pictureNode('c', 'third.png') as never))
  const [first, second] = ['first.png', 'second.png'].map(url => ({ url, mimeType: 'image/png' }))
  await history.redo()
  await history.redo()
  expect([look(), history.canRedo.value]).toEqual([[second, 'a50', 'c0'], false])
  for (let steps = 4; steps; steps--) await history.undo()
  expect([look(), history.canUndo.value]).toEqual([[first, 'a0', 'b400'], false])
})

test('what comes back where something new has arrived meanwhile is not hidden by it', async () => {
  using canvas = openHistory()
  const { graph, history } = canvas
  await history.batch(() => graph.addNodes(textNode('old', 400)))
  await history.undo()
  history.arrive(() => graph.addNodes(textNode('new', 400)))
  await history.redo()
  expect(graph.nodes.value.map(({ id, position }) => [id, position])).toEqual([
    ['old', { x: 440, y: 40 }],
    ['new', { x: 400, y: 0 }],
  ])
})

test('all that was undone can be redone, whatever arrives meanwhile; and both ways show the same', async () => {
  const random = seededRandom(3)
  for (let walk = 0; walk < 60; walk++) {
    using canvas = openHistory(pictureNode('a', 'a.png'), pictureNode('b'))
    const { graph, history } = canvas
    let [made, text] = [0, '']
    const removed = new Set<string>()
    const look = () =>
      JSON.stringify([
        text,
        graph.nodes.value.map(({ id, position, parentNode, data }) => [
          id,
          position.x,
          parentNode,
          data.outputs?.image?.value,
        ]),
      ])
    const pictures = () => graph.nodes.value.filter(({ type }) => type !== GROUP_TYPE)
    const one = () => pictures()[random(pictures().length)]!
    const show = () => void (one().data.outputs = pictureNode('', `${++made}.png`).data.outputs as never)
    function write(arrives?: boolean) {
      let other = text
      history.recordAside(() => void ([text, other] = [other, text]), { arrives })
      text = `text ${++made}`
    }
    const remove = (id: string) => (removed.add(id), graph.removeNodes(id))
    function group() {
      const [id, node] = [`g${++made}`, one()]
      graph.addNodes({ ...textNode(id), type: GROUP_TYPE, parentNode: node.parentNode })
      node.parentNode = id
    }
    function ungroup() {
      const { id, parentNode } = graph.findNode(one().parentNode) ?? {}
      for (const node of graph.nodes.value) if (id && node.parentNode === id) node.parentNode = parentNode
      if (id) graph.removeNodes(id)
    }
    const edits = [
      () => history.batch(() => void (one().position = { x: ++made, y: 0 })),
      () => history.batch(() => graph.addNodes(pictureNode(`n${++made}`) as never)),
      () => history.batch(() => void (pictures().length > 1 && remove(one().id))),
      () => history.batch(show),
      () => history.batch(group),
      () => history.batch(ungroup),
      () => write(),
    ]
    const arrivals = [
      () => history.arrive(show),
      () => {
        const more = [1, 2].map(() => pictureNode(`n${++made}`, 'more.png'))
        history.arrive(() => graph.addNodes(more as never))
        arrived.push(...more.map(({ id }) => id))
      },
      () => history.showRemote(show),
      () => history.byOthers(async () => void (await edits[random(edits.length)]!())),
      () => write(true),
    ]
    let undone: string[] = []
    let arrived: string[] = []
    const there = (id: string) => graph.findNode(id) !== undefined
    for (let move = 0; move < 25; move++) {
      const kind = random(4)
      if (kind === 0) {
        await edits[random(edits.length)]!()
        if (history.canRedo.value)
          undone = undone.map(() => '') // what fills an empty node is no step
        else [undone, arrived] = [[], arrived.filter(there)]
      } else if (kind === 1) {
        await arrivals[random(arrivals.length)]!()
        undone = undone.map(() => '') // they have it as well now
      } else if (history.canUndo.value) {
        undone.push(look())
        await history.undo()
      }
    }
    for (const before of undone.reverse()) {
      expect(history.canRedo.value).toBe(true)
      await history.redo()
      expect(brokenParents(graph.nodes.value as never)).toEqual([])
      if (before) expect(look()).toBe(before)
    }
    expect(history.canRedo.value).toBe(false)
    expect(arrived.filter(id => !there(id) && !removed.has(id))).toEqual([])

    const states: string[] = []
    for (; history.canUndo.value; await history.undo()) states.push(look())
    const first = look()
    for (const state of states.reverse()) {
      await history.redo()
      expect(look()).toBe(state)
    }
    expect(history.canRedo.value).toBe(false)
    while (history.canUndo.value) await history.undo()
    expect(look()).toBe(first)
  }
})
