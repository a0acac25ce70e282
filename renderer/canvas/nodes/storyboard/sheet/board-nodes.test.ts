import { beforeEach, expect, test, vi } from 'vitest'
import { shallowReactive, toRaw } from 'vue'
import { indexMediaSources } from '#creative-core/storyboard/storyboard-assets'
import { outputKinds, type StoryboardAttempt } from '#creative-core/storyboard/storyboard-bindings'
import { storyboardClips } from '#creative-core/storyboard/storyboard-clips'
import { normalizeStoryboard } from '#creative-core/storyboard/storyboard-document'
import { normalizeStoryboardShot } from '#creative-core/storyboard/storyboard-shots'
import type { GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { useCanvasRecords } from '#renderer/canvas/core/graph/canvas-records'
import { useCanvasHistory, type CanvasHistory } from '#renderer/canvas/core/history/use-canvas-history'
import { findNodeKind } from '#renderer/canvas/core/kinds/node-kinds'
import { connectPorts } from '#renderer/canvas/core/ports/connection-rules'
import { promptModelWithReferences, tiedPrompt } from '#renderer/canvas/core/ports/prompt-references'
import { storedEdge, storedNode } from '#renderer/canvas/core/graph/stored-records'
import { openTestGraph } from '#renderer/canvas/core/testing/test-graph'
import { duplicateNodes } from '#renderer/canvas/editing/copying/duplicate-nodes'
import { untangleStoryboards } from '#renderer/canvas/editing/storyboards/unbind-outputs'
import { noJob, type Job } from '#renderer/canvas/node-kit/generation/job/job'
import { useStoryboardAttempt } from '#renderer/canvas/node-kit/generation/job/storyboard-attempt'
import {
  storedPrompt,
  useNodeReferences,
} from '#renderer/canvas/node-kit/generation/references/use-node-references'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import type { Character } from '#renderer/characters'
import { setWorkspaceSession } from '#renderer/scope'
import { seededRandom, type Random } from '#tests/support/seeded-random'
import { boardEditing } from './board-editing.ts'
import { boardNodes } from './board-nodes.ts'
import { boardOutputs } from './board-outputs.ts'
import { boardRows, unusedAssets } from './board-rows.ts'
import { namedMedia } from './named-media.ts'
import { useStoryboardCommit } from './use-storyboard-commit.ts'

vi.stubGlobal('location', { origin: 'http://127.0.0.1' })
beforeEach(() => setWorkspaceSession('user:1', '', 'one'))

const names = ['Mara', 'Leo', 'Ida']
const some = (random: Random) => names.filter(() => random(3)).sort(() => random(3) - 1)

const newNode = (type: string, data: object) => ({
  id: crypto.randomUUID() as string,
  type,
  position: { x: 0, y: 0 },
  data: { handles: findNodeKind(type)!.ports, ...data },
})
const pictureOf = (label: string) => {
  const value = { url: `${label}.png`, mimeType: 'image/png' }
  return newNode('remote-imageNode', { label, outputs: { image: { dataType: 'IMAGE', value } } })
}

const isMaker = ({ type }: GraphNode) => type?.endsWith('GenerationNode')
const kindOf = ({ type }: GraphNode) => (type === 'remote-videoGenerationNode' ? 'video' : 'image')

function openBoard(random: Random, count = 3) {
  const shots = Array.from({ length: count }, (_, at) => at + 1).map(number =>
    normalizeStoryboardShot({ description: `Shot ${number}`, assets: some(random).join() }),
  )
  const board = newNode('remote-storyboardNode', { storyboard: normalizeStoryboard({ shots }) })
  const canvas = openCanvas([board, ...names.map(pictureOf)])
  return { ...canvas, ...canvas.boards[0]! }
}

/** A canvas, and what can be done to each board on it. */
function openCanvas(nodes: object[], edges: object[] = []) {
  let history!: CanvasHistory
  return openTestGraph(
    nodes,
    graph => {
      graph.setEdges(edges as never)
      history = useCanvasHistory(graph, useCanvasRecords(graph), () => 'canvas')
      /** What the body of a node knows of its references. */
      const seen = shallowReactive({ id: '', data: {} })
      const bodiless = { nodeEvent: { on() {} }, nodeTools: { register() {} } }
      const input = useNodeReferences({ node: seen, ...bodiless } as unknown as NodeContext)
      const boards = graph.nodes.value.filter(({ type }) => type === 'remote-storyboardNode')
      return {
        history,
        inputOf: ({ id, data }: Pick<GraphNode, 'id' | 'data'>) => (Object.assign(seen, { id, data }), input),
        attempts: graph.nodes.value.filter(isMaker).map(node => useStoryboardAttempt(node, kindOf(node))),
        boards: boards.map(node => {
          const media = () => indexMediaSources(namedMedia(graph.nodes.value, []), node.data.copiedWith)
          const commit = useStoryboardCommit(node, media)
          const current = () => normalizeStoryboard(node.data.storyboard)
          return {
            owner: node.id,
            current,
            media,
            ...boardEditing(commit, current, media),
            ...boardNodes(graph, node, commit),
          }
        }),
      }
    },
    {
      batchCanvasHistory: work => history.batch(work),
      recordAside: (...aside) => history.recordAside(...aside),
      canvasOperationSignal: () => new AbortController().signal,
    },
  )
}

/** What each node would send if it were pressed now, with the names of the pictures in the place of their numbers. */
async function orders(
  { graph, inputOf }: Pick<ReturnType<typeof openCanvas>, 'graph' | 'inputOf'>,
  nodes = graph.nodes.value.filter(isMaker),
) {
  const texts: string[] = []
  for (const node of nodes) {
    const pressed = { id: node.id, data: structuredClone(toRaw(node.data)) }
    const { references, preparePrompt } = inputOf(pressed)
    const isRefused = await preparePrompt().then(
      () => false,
      () => true,
    )
    const shown = (_: string, number: string) =>
      `<${graph.findNode(references.value[Number(number) - 1]?.source)?.data.label}>`
    texts.push(isRefused ? 'refused' : String(pressed.data.prompt).replace(/\{\{ref (\d+)\}\}/g, shown))
  }
  return texts
}
const isMistaken = (text: string) =>
  [...text.matchAll(/<([^<>]*)> (\w+)/g)].some(
    ([, shown, named]) => names.includes(named!) && shown !== named,
  )
/** A prompt that speaks of what has gone may be mended on the way. */
const orBetter = (text: string) => (text === 'refused' ? expect.not.toSatisfy(isMistaken) : text)

test('no shot is ordered with another person than the one that it names', async () => {
  const random = seededRandom(3)
  const one = <T>(list: readonly T[]) => list[random(list.length)]
  for (let walk = 0; walk < 25; walk++) {
    using canvas = openBoard(random)
    const { graph, history, current, inputOf } = canvas
    const people = () => graph.nodes.value.filter(({ type }) => type === 'remote-imageNode')
    const maker = () => one(graph.nodes.value.filter(isMaker))
    const wire = (source: GraphNode, target: GraphNode) =>
      history.batch(
        () =>
          void connectPorts(graph, {
            source: source.id,
            sourceHandle: 'image',
            target: target.id,
            targetHandle: 'in',
          }),
      )
    const edits = {
      make: () =>
        canvas.materialize(
          one(['image', 'video', 'both'] as const)!,
          random(2) ? undefined : [one(current().shots)!.id],
        ),
      cast: () =>
        canvas.updateShots([
          { op: 'update', id: one(current().shots)!.id, changes: { assets: some(random).join() } },
        ]),
      move: () =>
        canvas.updateShots([{ op: 'move', id: one(current().shots)!.id, before: one(current().shots)!.id }]),
      route: () => canvas.setSettings({ route: one(['direct', 'keyframe'] as const) }),
      overwrite: () => canvas.materialize('both', undefined, true),
      async remove() {
        const gone = one(people())
        if (gone)
          await history.batch(
            () => (untangleStoryboards(graph, new Set([gone.id])), graph.removeNodes(gone.id)),
          )
      },
      async bringBack() {
        const picture = pictureOf(one(names)!)
        await history.batch(() => void graph.addNodes(picture as never))
        if (maker() && random(2)) await wire(graph.findNode(picture.id)!, maker()!)
      },
      async cut() {
        const edge = one(graph.edges.value)
        if (edge) await history.batch(() => graph.removeEdges([edge]))
      },
    }
    const steps = {
      ...edits,
      reorder() {
        const node = maker()
        if (!node) return
        const { references } = inputOf(node)
        references.value = references.value.toSorted(() => random(3) - 1)
      },
      async open() {
        const node = maker()
        if (node)
          node.data.promptModel = promptModelWithReferences(storedPrompt(node), inputOf(node).mentions.value)
      },
      agentWrites() {
        const node = maker()
        if (!node) return
        const { mentions, references } = inputOf(node)
        const said = references.value.map(
          ({ source }, at) => `{{ref ${at + 1}}} ${graph.findNode(source)!.data.label}`,
        )
        Object.assign(node.data, tiedPrompt(said.toReversed().join(' and '), mentions.value))
      },
      undo: () => history.undo(),
      redo: () => history.redo(),
    }
    const done: string[] = []
    for (let count = 0; count < 25; count++) {
      const name = one([...Object.keys(steps), 'undo', 'undo']) as keyof typeof steps
      done.push(name)
      const before = await orders(canvas)
      const last = history.lastStep()
      await steps[name]()
      const after = await orders(canvas)
      const trail = `${walk}: ${done.join()}`
      expect(after.filter(isMistaken), trail).toEqual([])
      if (last.isLast() || !Object.hasOwn(edits, name)) continue
      await history.undo()
      expect(await orders(canvas), `${trail} and back`).toEqual(before.map(orBetter))
      await history.redo()
      expect(await orders(canvas), `${trail} and again`).toEqual(after.map(orBetter))
    }
  }
})

test('a shot says which of its pictures came, or changed names, after its node', async () => {
  using canvas = openBoard(seededRandom(3), 1)
  const { graph, current } = canvas
  const [mara, leo] = ['Mara', 'Leo'].map(name => graph.nodes.value.find(({ data }) => data.label === name)!)
  const unused = () => boardRows(graph, canvas.owner, current(), canvas.media())[0]!.unusedAssets
  const { id } = current().shots[0]!
  mara!.data.label = 'IMG_1'
  await canvas.updateShots([{ op: 'update', id, changes: { assets: 'Mara, Leo' } }])
  await canvas.materialize('both')
  expect(unused()).toEqual([])
  mara!.data.label = 'Mara'
  expect(unused()).toEqual(['Mara'])
  await canvas.materialize('both')
  expect(unused()).toEqual([])
  Object.assign(mara!.data, { label: 'Leo' })
  Object.assign(leo!.data, { label: 'Mara' })
  expect(unused()).toEqual(['Mara', 'Leo'])
  await canvas.materialize('both')
  expect(unused()).toEqual([])
})

test('the nodes of a deleted shot leave their names to the shot that has its number now', async () => {
  using canvas = openBoard(seededRandom(3))
  await canvas.materialize('both')
  const labels = () => canvas.graph.nodes.value.filter(isMaker).map(({ data }) => data.label)
  const before = labels()
  await canvas.updateShots([{ op: 'delete', id: canvas.current().shots[1]!.id }])
  expect(new Set(labels()).size).toBe(before.length)
  await canvas.history.undo()
  expect(labels()).toEqual(before)
})

test('a portrait that its node has made anew has its character’s name, unless the first one is still shown', () => {
  const first = pictureOf('assets/maker/order-0')
  const anew = pictureOf('assets/maker/second')
  const second = { ...anew, id: 'maker', data: { ...anew.data, label: '图片节点 2' } }
  const saved = (name: string, description: string, ...images: string[]) =>
    ({ name, description, images: images.map(path => ({ path: `assets/${path}.png` })) }) as Character
  const namesIn = (characters: Character[], ...nodes: object[]) =>
    namedMedia(nodes as GraphNode[], characters).map(({ label }) => label)
  const namesOf = (picture: string, ...nodes: object[]) =>
    namesIn([saved('Anselm', 'an old baker', `maker/${picture}`)], ...nodes)
  expect(namesOf('order-0', second)).toEqual(['Anselm'])
  expect(namesOf('order-0', second, first)).toEqual(['图片节点 2', 'Anselm'])
  // the user has named it after somebody else, or its shot tells of others
  const named = (label: string, prompt: string) => ({ ...second, data: { ...second.data, label, prompt } })
  expect(namesOf('order-0', named('Berta', 'an old queen'))).toEqual(['Berta'])
  expect(namesOf('order-0', named('Hero', 'an old baker, laughing'))).toEqual(['Anselm'])
  expect(namesOf('order-0', named('图片节点 2', 'an older baker'))).toEqual(['Anselm'])
  expect(namesOf('order-0', named('图片节点 2', 'a young queen'))).toEqual(['图片节点 2'])
  // he stood beside the one that the node shows
  expect(namesOf('order-1', second)).toEqual(['图片节点 2'])

  // nobody knows what Clara's second picture was made with
  const clara = saved('Clara', 'a girl', 'portrait/order-0', 'maker/later-0')
  const anselm = saved('Anselm', 'an old baker', 'maker/order-0')
  expect(namesIn([clara, anselm], named('图片节点 2', 'from behind'))).toEqual(['Clara 2'])
  expect(namesIn([clara, anselm], named('图片节点 2', 'an older baker'))).toEqual(['Anselm'])
})

test('a film stays with its shots whatever is chosen for others, and is found again after all ways round', async () => {
  const random = seededRandom(3)
  const one = <T>(list: readonly T[]) => list[random(list.length)]!
  for (let walk = 0; walk < 60; walk++) {
    using canvas = openBoard(random, 6)
    const { graph, history, current } = canvas
    const films = () => {
      const { slot, routeOf } = boardOutputs(graph, canvas.owner, current())
      return storyboardClips(current(), 'video').map(({ key, shots }) => {
        const { id, data } = slot(key, 'video') ?? {}
        return {
          shots: shots.map(({ id }) => id),
          node: id,
          film: data?.outputs?.video,
          way: id && routeOf(key),
        }
      })
    }
    const toggle = () =>
      canvas.setSettings({ route: current().settings.route === 'direct' ? 'keyframe' : 'direct' })
    const someShots = () => {
      const ids = current().shots.map(({ id }) => id)
      return ids.filter(() => !random(3)).slice(1)
    }
    const steps = {
      async make() {
        const ids = someShots()
        if (!ids.length) return void (await canvas.materialize('video'))
        const before = films()
        await canvas.materialize('video', ids, false, undefined, one(['direct', 'keyframe', undefined]))
        const others = ({ shots }: { shots: string[] }) => !shots.some(id => ids.includes(id))
        expect(films().filter(others)).toEqual(before.filter(others))
      },
      film() {
        for (const node of graph.nodes.value.filter(({ type }) => type === 'remote-videoGenerationNode'))
          if (random(2)) node.data.outputs ??= filmOf(node.id)
      },
      join() {
        const [from, segment] = [random(6), one(['', 'A', 'B'])]
        const joined = current().shots.slice(from, from + 1 + random(3))
        return canvas.updateShots(joined.map(({ id }) => ({ op: 'update', id, changes: { segment } })))
      },
      toggle,
      async roundTrip() {
        const before = films()
        await toggle()
        if (random(2)) await canvas.materialize('video', random(2) ? someShots() : undefined)
        await toggle()
        expect(films().filter(({ film }) => film)).toEqual(before.filter(({ film }) => film))
      },
      async removeAndUndo() {
        const before = films()
        const id = one(current().shots).id
        await canvas.updateShots([{ op: 'delete', id }])
        await history.undo()
        expect(films()).toEqual(before)
      },
    }
    const done = ['join', 'join', 'make', 'film']
    for (const name of done) await steps[name as keyof typeof steps]()
    for (let count = 0; count < 12; count++) {
      const name = one(Object.keys(steps)) as keyof typeof steps
      done.push(name)
      try {
        await steps[name]()
      } catch (error) {
        throw new Error(`${walk}: ${done.join()}`, { cause: error })
      }
      const { videos, asideVideos } = current()
      const held = [...Object.values(videos), ...asideVideos].map(({ nodeId }) => nodeId)
      const made = graph.nodes.value.filter(({ type }) => type === 'remote-videoGenerationNode')
      expect(held.toSorted(), done.join()).toEqual(made.map(({ id }) => id).toSorted())
    }
  }
})

const filmOf = (id: string) =>
  ({ video: { dataType: 'VIDEO', value: { url: `${id}.mp4`, mimeType: 'video/mp4' } } }) as const

test('a film says when it was made of other pictures than it would be now', async () => {
  using draft = openBoard(seededRandom(3), 1)
  const [shot] = draft.current().shots
  await draft.updateShots([{ op: 'update', id: shot!.id, changes: { assets: 'Mara, Leo' } }])
  await draft.materialize('video')
  using canvas = openCanvas(draft.graph.nodes.value.map(storedNode), draft.graph.edges.value.map(storedEdge))
  const { graph, boards, attempts } = canvas
  const film = graph.nodes.value.find(isMaker)!
  const [mara, leo] = ['Mara', 'Leo'].map(name => graph.nodes.value.find(({ data }) => data.label === name)!)
  const show = (node: GraphNode | undefined, url: string) =>
    (node!.data.outputs = { image: { dataType: 'IMAGE', value: { url, mimeType: 'image/png' } } })
  const hear = (outcome: Job['outcome'], free?: boolean) => attempts[0]!.onChange({ ...noJob, outcome, free })
  const outputs = () => boardOutputs(graph, boards[0]!.owner, boards[0]!.current())
  const look = () => outputs().progress(shot!.id, 'video')
  const sent = () =>
    outputs()
      .formerOrder(shot!.id, 'video')
      ?.references.map(({ media }) => media?.url)

  hear('running', true)
  film.data.outputs = filmOf('one')
  hear('succeeded')
  expect(look()).toEqual({ state: 'done' })
  show(mara, 'older Mara.png')
  expect([look(), sent()]).toEqual([{ state: 'done', changed: true }, ['Mara.png', 'Leo.png']])
  show(mara, 'Mara.png')
  leo!.data.outputs = {}
  expect(look()).toEqual({ state: 'done' })

  // what was ordered before the picture changed, and is fetched after that
  hear('running', true)
  hear('pending')
  show(mara, 'older Mara.png')
  hear('running')
  hear('succeeded')
  expect(look()).toEqual({ state: 'done', changed: true })
  delete (film.data.storyboardAttempt as StoryboardAttempt).sent // as earlier versions stored it
  expect(look()).toEqual({ state: 'done' })
  film.data.prompt = 'Another {{ref 1}}'
  expect([look(), sent()]).toEqual([{ state: 'done', changed: true }, ['older Mara.png', undefined]])
})

test('a shot that is changed while its picture is made says so afterwards, and its next order has the new words', async () => {
  using canvas = openBoard(seededRandom(3), 1)
  const { graph, history, current } = canvas
  const { id } = current().shots[0]!
  await canvas.materialize('image')
  const { data } = graph.nodes.value.find(isMaker)!
  const { prompt } = data
  Object.assign(data, { taskRequestId: 'job', storyboardAttempt: { id: '1', status: 'running', prompt } })
  await canvas.updateShots([{ op: 'update', id, changes: { description: 'Snow' } }])
  expect(data.prompt).toContain('Snow')
  await history.undo()
  expect(data.prompt).toBe(prompt)
  await history.redo()

  // it comes while the canvas is closed
  Object.assign(data, { outputs: { image: filmOf('first').video }, taskRequestId: undefined })
  using opened = openCanvas(graph.nodes.value.map(storedNode), graph.edges.value.map(storedEdge))
  const [board] = opened.boards
  const outputs = boardOutputs(opened.graph, board!.owner, board!.current())
  expect(outputs.progress(id, 'image')).toEqual({ state: 'done', changed: true })
  expect(await orders(opened)).toEqual([expect.stringContaining('Snow')])
})

test('a copy of a film does what the film itself does, and needs nothing of it', async () => {
  const random = seededRandom(3)
  for (let walk = 0; walk < 30; walk++) {
    using original = openBoard(random, 4)
    const { graph } = original
    await original.materialize(random(2) ? 'both' : 'image')
    for (const node of graph.nodes.value.filter(isMaker)) {
      const kind = kindOf(node)
      if (!random(4)) continue
      node.data.outputs = { [kind]: filmOf(node.id).video }
      node.data.storyboardAttempt = { id: '1', status: 'succeeded', prompt: node.data.prompt }
    }
    for (const node of graph.nodes.value) node.hidden = true // without a body, it is copied as it stands
    await duplicateNodes(graph, graph.nodes.value)
    const [nodes, edges] = JSON.parse(
      JSON.stringify([graph.nodes.value.map(storedNode), graph.edges.value.map(storedEdge)]),
    )
    using canvas = openCanvas(
      nodes.map((node: object) => ({ ...node, hidden: false })),
      edges,
    )
    const [first, second] = canvas.boards as [Board, Board]
    type Board = (typeof canvas.boards)[number]
    async function look({ owner, current, media }: Board) {
      const rows = boardRows(canvas.graph, owner, current(), media())
      expect(rows.flatMap(row => [row.missingAssets, row.unusedAssets].flat())).toEqual([])
      const { slot, progress } = boardOutputs(canvas.graph, owner, current())
      const unusedBy = unusedAssets(canvas.graph, current(), media())
      const all = outputKinds.flatMap(kind =>
        storyboardClips(current(), kind).map(({ key, shots }) => {
          const node = slot(key, kind)
          if (node) expect(unusedBy([node], shots)).toEqual([])
          return { node, ...progress(key, kind) }
        }),
      )
      const sent = await orders(
        canvas,
        all.flatMap(({ node }) => node ?? []),
      )
      return [sent, all.map(({ node, ...state }) => [node?.data.label, state])]
    }
    const done: string[] = []
    for (let count = 0; count < 6; count++) {
      const [at, other, assets] = [random(4), random(4), some(random).join()]
      const steps = {
        say: ({ updateShots }: Board, id: string) =>
          updateShots([{ op: 'update', id, changes: { description: `Now ${at}${other}` } }]),
        cast: ({ updateShots }: Board, id: string) =>
          updateShots([{ op: 'update', id, changes: { assets } }]),
        move: ({ updateShots, current }: Board, id: string) =>
          updateShots([{ op: 'move', id, before: current().shots[other]!.id }]),
        make: ({ materialize }: Board, id: string) => materialize('both', [id]),
      }
      const name = (['say', 'cast', 'move', 'make'] as const)[random(4)]!
      done.push(name)
      const before = await look(first)
      await steps[name](second, second.current().shots[at]!.id)
      expect(await look(first), `${walk}: ${done.join()}`).toEqual(before)
      await steps[name](first, first.current().shots[at]!.id)
      expect(await look(second), `${walk}: ${done.join()}`).toEqual(await look(first))
    }
    const before = await look(second)
    const gone = canvas.graph.nodes.value.slice(0, nodes.length / 2).map(({ id }) => id)
    untangleStoryboards(canvas.graph, new Set(gone))
    canvas.graph.removeNodes(gone)
    expect(await look(second), `${walk}: without the first`).toEqual(before)
  }
})

test('in each row stands a picture with its own film, in whatever order they are made', async () => {
  const random = seededRandom(7)
  for (let walk = 0; walk < 20; walk++) {
    using canvas = openBoard(random, 6)
    const { graph, current, owner } = canvas
    const ids = current().shots.map(({ id }) => id)
    const make = async (shotIds?: string[]) => {
      await canvas.materialize(random(2) ? 'image' : 'video', shotIds)
      for (const node of graph.nodes.value.filter(isMaker)) node.dimensions = { width: 460, height: 352 } // as drawn
    }
    for (let count = 0; count < 3; count++) await make([ids[random(6)]!, ids[random(6)]!])
    await make()
    await canvas.materialize('both')
    const { slot } = boardOutputs(graph, owner, current())
    const rows = ids.map(id => [slot(id, 'image')!.position, slot(id, 'video')!.position] as const)
    const [{ x }, film] = rows[0]!
    for (const [picture, own] of rows) expect([own.x - picture.x, own.y]).toEqual([film.x - x, picture.y])
    expect(new Set(rows.map(([picture]) => JSON.stringify(picture))).size).toBe(6)
  }
})
