import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { sameJson } from '#contracts/json'
import { storyboardClips } from '#creative-core/storyboard/storyboard-clips'
import type { StoryboardDocument } from '#creative-core/storyboard/storyboard-document'
import type { CanvasGraph, GraphEdge, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { encodeReferenceKey, sortByReferenceOrder } from '#renderer/canvas/core/ports/reference-keys'
import { addBeside, addWires, type Wire } from '#renderer/canvas/editing/storyboards/add-beside'
import { clipEditRatios } from '#renderer/canvas/tools/ffmpeg/clip-size'
import { listText, translateUi } from '#renderer/i18n'
import { boardOutputs } from './board-outputs.ts'

export const CLIP_EDIT_TYPE = 'remote-clipEditNode'
const SIZE = { width: 720, height: 560 }

type ClipWire = Wire & { sourceHandle: string }

/**
 * The first time, this makes the cut of a board from its finished videos. Later, the cut follows the board while it is as
 * it was sent. One that somebody has changed stays, but for the videos finished since; `differs` says in what.
 */
export function sendToCut(graph: CanvasGraph, owner: GraphNode, board: StoryboardDocument, film?: string) {
  const { made, slot } = boardOutputs(graph, owner.id, board)
  const { done = [], open = [] } = Object.groupBy(storyboardClips(board, 'video'), ({ key }) =>
    made(key, 'video') ? 'done' : 'open',
  )
  if (!done.length) throw failure('请先完成分镜视频')
  const wires = done.map(({ key }) => ({
    source: slot(key, 'video')!.id,
    sourceHandle: 'video',
    targetHandle: 'in',
  }))
  const cut = graph.nodes.value.find(
    ({ type, data }) => type === CLIP_EDIT_TYPE && data.sentFrom === owner.id,
  )
  const differs = cut && (isAsSent(graph, cut) ? follow(graph, cut, wires) : addNewClips(graph, cut, wires))
  return {
    nodeId: cut?.id ?? makeCut(graph, owner, board, wires, film),
    clips: done.length,
    missingShots: open.map(({ shots }) => board.shots.indexOf(shots[0]!) + 1),
    ...(differs && { differs }),
  }
}

function makeCut(
  graph: CanvasGraph,
  owner: GraphNode,
  { settings }: StoryboardDocument,
  wires: readonly ClipWire[],
  film?: string,
) {
  const label = [film, translateUi('剪辑')].filter(Boolean).join(' · ')
  const clipRatio = clipEditRatios.find(ratio => ratio === settings.ratio)
  const data = { label, clipRatio, sentFrom: owner.id, ...inOrder(wires.map(encodeReferenceKey)) }
  // what is made of clips stands to the right of them all
  const end = ({ computedPosition, dimensions }: GraphNode) => computedPosition.x + dimensions.width
  const rightmost = wires
    .map(({ source }) => graph.findNode(source)!)
    .reduce((one, other) => (end(other) > end(one) ? other : one))
  return addBeside(graph, rightmost, { type: CLIP_EDIT_TYPE, size: SIZE, data }, wires)
}

const inOrder = (sentClips: string[]) => ({ sentClips, referenceOrder: { in: sentClips } })

const keyOf = ({ source, sourceHandle }: GraphEdge) =>
  encodeReferenceKey({ source, sourceHandle: sourceHandle! })
const clipsInto = (graph: CanvasGraph, cut: GraphNode) =>
  graph.edges.value.filter(({ target, targetHandle }) => target === cut.id && targetHandle === 'in')

/** The clips of a cut, as it plays them. */
function track(graph: CanvasGraph, cut: GraphNode) {
  const clips = clipsInto(graph, cut).map(({ source, sourceHandle }) => ({
    source,
    sourceHandle: sourceHandle!,
  }))
  const { in: order } = (cut.data.referenceOrder ?? {}) as { in?: string[] }
  return sortByReferenceOrder(clips, order).map(encodeReferenceKey)
}

/** Whether nobody has moved, removed, added or trimmed a clip. One whose node was deleted has gone by itself. */
function isAsSent(graph: CanvasGraph, cut: GraphNode) {
  const clips = track(graph, cut)
  const present = new Set(
    graph.nodes.value.map(({ id }) => encodeReferenceKey({ source: id, sourceHandle: 'video' })),
  )
  const sent = (cut.data.sentClips as string[]).filter(key => present.has(key))
  const trims = Object.keys((cut.data.clipTrims ?? {}) as object)
  return sameJson(clips, sent) && !trims.some(key => clips.includes(key))
}

function follow(graph: CanvasGraph, cut: GraphNode, wires: readonly ClipWire[]) {
  const keys = wires.map(encodeReferenceKey)
  const earlier = clipsInto(graph, cut)
  const gone = earlier.filter(edge => !keys.includes(keyOf(edge)))
  const present = new Set(earlier.map(keyOf))
  if (gone.length) graph.removeEdges(gone)
  addWires(
    graph,
    cut.id,
    wires.filter((_, index) => !present.has(keys[index]!)),
  )
  Object.assign(cut.data, inOrder(keys))
  return ''
}

/** A clip that the user has taken out of the cut stays out. Gives in what the cut differs from the board then. */
function addNewClips(graph: CanvasGraph, cut: GraphNode, wires: readonly ClipWire[]) {
  const sent = cut.data.sentClips as string[]
  const keys = wires.map(encodeReferenceKey)
  const order = track(graph, cut)
  for (const [index, key] of keys.entries()) {
    if (sent.includes(key)) continue
    const before = keys.slice(0, index).findLast(other => order.includes(other))
    order.splice(before ? order.indexOf(before) + 1 : 0, 0, key)
  }
  const added = wires.filter((_, index) => !sent.includes(keys[index]!))
  if (added.length) {
    addWires(graph, cut.id, added)
    Object.assign(cut.data, {
      sentClips: [...sent, ...added.map(encodeReferenceKey)],
      referenceOrder: { in: order },
    })
  }

  const gone = order.filter(key => sent.includes(key) && !keys.includes(key)).length
  const out = keys.filter(key => !order.includes(key)).length
  const isMoved = !sameJson(
    order.filter(key => keys.includes(key)),
    keys.filter(key => order.includes(key)),
  )
  const differences = [
    isMoved && translateUi('片段顺序'),
    gone > 0 && translateUi(msg`多出 ${gone} 段已删除镜头的视频`),
    out > 0 && translateUi(msg`缺少 ${out} 段视频`),
  ].filter(text => text !== false)
  return differences.length
    ? translateUi(msg`这段剪辑有你的改动，保持不变。与分镜表不同：${listText(differences)}`)
    : ''
}
