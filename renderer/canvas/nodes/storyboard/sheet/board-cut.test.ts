import { expect, test, vi } from 'vitest'
import { normalizeStoryboard } from '#creative-core/storyboard/storyboard-document'
import { normalizeStoryboardShot } from '#creative-core/storyboard/storyboard-shots'
import { useCanvasRecords } from '#renderer/canvas/core/graph/canvas-records'
import { useCanvasHistory } from '#renderer/canvas/core/history/use-canvas-history'
import { findNodeKind } from '#renderer/canvas/core/kinds/node-kinds'
import { encodeReferenceKey } from '#renderer/canvas/core/ports/reference-keys'
import { openTestGraph } from '#renderer/canvas/core/testing/test-graph'
import { seededRandom } from '#tests/support/seeded-random'
import { sendToCut } from './board-cut.ts'

vi.stubGlobal('location', { origin: 'http://127.0.0.1' })

const keyOf = (id: string) => encodeReferenceKey({ source: id, sourceHandle: 'video' })
const ids = ['a', 'b', 'c', 'd', 'e']

/** A board whose shots all have their films, named like the shots. */
function openFilm() {
  const shots = ids.map(id => normalizeStoryboardShot({ id }))
  const videos = Object.fromEntries(ids.map(id => [id, { nodeId: id, syncedPrompt: '' }]))
  const film = (id: string) => ({
    id,
    type: 'remote-videoGenerationNode',
    position: { x: 0, y: 0 },
    data: {
      handles: findNodeKind('remote-videoGenerationNode')!.ports,
      storyboardBinding: { owner: 'board', kind: 'video', key: id },
      outputs: { video: { dataType: 'VIDEO', value: { url: `${id}.mp4`, mimeType: 'video/mp4' } } },
    },
  })
  const storyboard = normalizeStoryboard({ shots, videos })
  const board = { ...film('board'), type: 'remote-storyboardNode', data: { storyboard } }
  return openTestGraph([board, ...ids.map(film)], graph => {
    const history = useCanvasHistory(graph, useCanvasRecords(graph), () => 'canvas')
    const owner = graph.findNode('board')!
    const current = () => owner.data.storyboard as typeof storyboard
    return {
      history,
      current,
      edit: (shots: typeof storyboard.shots) =>
        history.batch(() => void (owner.data.storyboard = { ...current(), shots })),
      send: () => history.batch(() => sendToCut(graph, owner, current())),
      /** The shots whose films the cut plays. */
      track() {
        const cut = graph.nodes.value.find(({ type }) => type === 'remote-clipEditNode')
        const { in: order } = (cut?.data.referenceOrder ?? { in: [] }) as { in: string[] }
        const wired = new Set(graph.edges.value.map(({ source }) => source))
        return ids
          .filter(id => wired.has(id))
          .sort((one, other) => order.indexOf(keyOf(one)) - order.indexOf(keyOf(other)))
      },
      cut: () => graph.nodes.value.find(({ type }) => type === 'remote-clipEditNode')!,
    }
  })
}

test('a cut follows its board until somebody changes it; then it is theirs, and they hear what differs', async () => {
  const random = seededRandom(5)
  for (let walk = 0; walk < 60; walk++) {
    using canvas = openFilm()
    const { graph, history, current, edit, send, track, cut } = canvas
    await send()
    const wanted = () => current().shots.map(({ id }) => id)
    const steps = {
      move: () => edit(current().shots.toSorted(() => random(3) - 1)),
      remove: () =>
        edit(current().shots.length > 2 ? current().shots.toSpliced(random(3), 1) : current().shots),
      async send() {
        const before = track()
        expect(await send()).not.toHaveProperty('differs')
        expect(track()).toEqual(wanted())
        if (String(before) === String(track())) return
        await history.undo()
        expect(track()).toEqual(before)
        if (random(2)) await history.redo()
      },
    }
    for (let count = 0; count < 8; count++) await steps[(['move', 'remove', 'send'] as const)[random(3)]!]()
    await send()

    const touches = [
      () => (cut().data.referenceOrder = { in: track().toReversed().map(keyOf) }),
      () => graph.removeEdges(graph.edges.value.slice(0, 1)),
      () => (cut().data.clipTrims = { [keyOf(track()[0]!)]: { start: 1, end: 2 } }),
    ]
    await history.batch(() => void touches[walk % 3]!())
    const own = track()
    await edit(current().shots.toReversed())
    expect('differs' in (await send())).toBe(String(own) !== String(wanted()))
    expect(track()).toEqual(own)
  }
})
