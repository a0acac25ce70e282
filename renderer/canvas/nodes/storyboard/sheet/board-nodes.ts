import { failure } from '#contracts/errors'
import { outputNodeTypes } from '#creative-core/storyboard/storyboard-bindings'
import { storyboardClips, type OutputKind } from '#creative-core/storyboard/storyboard-clips'
import { normalizeStoryboard, STORYBOARD_TYPE } from '#creative-core/storyboard/storyboard-document'
import { shotsOf, withSettings } from '#creative-core/storyboard/storyboard-edits'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { rememberPrompts } from '#renderer/canvas/core/history/prompt-steps'
import { canAddNode } from '#renderer/canvas/core/kinds/node-kinds'
import { waitForNodeBody } from '#renderer/canvas/core/node/node-bodies'
import { encodeReferenceKey } from '#renderer/canvas/core/ports/reference-keys'
import { showNodes } from '#renderer/canvas/editing/placing/show-nodes'
import {
  addBeside,
  addWires,
  assertStoryboardsEnabled,
  STORYBOARD_SIZE,
  type Wire,
} from '#renderer/canvas/editing/storyboards/add-beside'
import { boardOf } from '#renderer/canvas/editing/storyboards/unbind-outputs'
import { clipEditRatios } from '#renderer/canvas/tools/ffmpeg/clip-size'
import { translateUi } from '#renderer/i18n'
import { boardOutputs } from './board-outputs.ts'
import type { StoryboardCommit } from './use-storyboard-commit.ts'
import { ensureStoryboardGenerationNodes } from './write-outputs.ts'

const CLIP_EDIT = { type: 'remote-clipEditNode', size: { width: 720, height: 560 } }
const LONGEST_WAIT_MS = 7000

type ClipWire = Wire & { sourceHandle: string }

/** The nodes that a board makes. None of this generates anything: each node has its own way to that, by its price. */
export function boardNodes(
  graph: CanvasGraph,
  node: GraphNode,
  { commit, step, signal, recordAside }: StoryboardCommit,
) {
  const slot = (key: string, kind: OutputKind) => boardOutputs(graph, node.id, boardOf(node)).slot(key, kind)

  /** Videos from first frames get their pictures' nodes as well. A `route` becomes the board's. */
  async function materialize(
    asked: OutputKind | 'both',
    shotIds?: readonly string[],
    overwrite = false,
    revision?: string,
    route = boardOf(node).settings.route,
  ) {
    const before = boardOf(node)
    const needsBoth = asked === 'both' || (asked === 'video' && route === 'keyframe')
    const kinds: OutputKind[] = needsBoth ? ['image', 'video'] : [asked]
    if (!kinds.every(kind => canAddNode(outputNodeTypes[kind]))) throw failure('请先在设置中启用生成节点')
    shotsOf(before, shotIds) // fails before anything has changed
    const nodes: { nodeId: string; kind: OutputKind; shots: number[] }[] = []
    const all = overwrite ? graph.nodes.value.map(({ id }) => id) : []
    const after = await rememberPrompts(recordAside, graph, all, () =>
      commit(
        board => withSettings(board, { route }),
        revision,
        draft => {
          const bound = boardOutputs(graph, node.id, draft.board).slot
          for (const kind of kinds) {
            const onlyMissing = asked === 'video' && kind === 'image'
            const clips = storyboardClips(draft.board, kind, shotIds).filter(
              ({ key }) => !(onlyMissing && bound(key, kind)),
            )
            const made = ensureStoryboardGenerationNodes(draft, kind, clips, overwrite)
            const shotsAt = (index: number) =>
              clips[index]!.shots.map(shot => draft.board.shots.indexOf(shot) + 1)
            nodes.push(...made.map((nodeId, index) => ({ nodeId, kind, shots: shotsAt(index) })))
          }
        },
      ),
    )
    return { nodeIds: nodes.map(({ nodeId }) => nodeId), nodes, revision: after.revision }
  }

  async function focusNode(key: string, kind: OutputKind) {
    const bound = slot(key, kind)
    if (!bound) return
    await waitForNodeBody(graph, bound.id, AbortSignal.any([signal, AbortSignal.timeout(LONGEST_WAIT_MS)]))
    if (slot(key, kind) === bound) await showNodes(graph, [bound.hidden ? bound.parentNode! : bound.id])
  }

  /** A clip that the user has taken out of the cut stays out. */
  function addNewClips(cut: GraphNode, wires: readonly ClipWire[]) {
    const earlier = cut.data.sentClips as string[]
    const keys = wires.map(encodeReferenceKey)
    const order = [...((cut.data.referenceOrder as { in?: string[] } | undefined)?.in ?? earlier)]
    for (const [index, key] of keys.entries()) {
      if (earlier.includes(key)) continue
      const before = keys.slice(0, index).findLast(other => order.includes(other))
      order.splice(before ? order.indexOf(before) + 1 : 0, 0, key)
    }
    const added = wires.filter((_, index) => !earlier.includes(keys[index]!))
    if (!added.length) return
    addWires(graph, cut.id, added)
    Object.assign(cut.data, {
      sentClips: [...earlier, ...added.map(encodeReferenceKey)],
      referenceOrder: { in: order },
    })
  }

  /** What is made of clips stands to the right of them all. */
  function rightmost(wires: readonly ClipWire[]) {
    const end = ({ computedPosition, dimensions }: GraphNode) => computedPosition.x + dimensions.width
    return wires
      .map(({ source }) => graph.findNode(source)!)
      .reduce((one, other) => (end(other) > end(one) ? other : one))
  }

  return {
    materialize,
    focusNode,
    /** Makes the shot's node if there is none. Gives its key. */
    async ensureShotNode(kind: OutputKind, shotId: string) {
      const { key } = storyboardClips(boardOf(node), kind, [shotId])[0]!
      if (!slot(key, kind)) await materialize(kind, [shotId])
      return key
    },

    /** The first press makes the cut of that name. Later ones bring it into view, with the videos finished since. */
    async sendToClipEdit(film?: string) {
      if (!canAddNode(CLIP_EDIT.type)) throw failure('请先在设置中启用剪辑节点')
      const sent = await step(board => {
        const { made, slot } = boardOutputs(graph, node.id, board)
        const { done = [], open = [] } = Object.groupBy(storyboardClips(board, 'video'), ({ key }) =>
          made(key, 'video') ? 'done' : 'open',
        )
        if (!done.length) throw failure('请先完成分镜视频')
        const wires = done.map(({ key }) => ({
          source: slot(key, 'video')!.id,
          sourceHandle: 'video',
          targetHandle: 'in',
        }))
        const sentClips = wires.map(encodeReferenceKey)
        const cut = graph.nodes.value.find(
          ({ type, data }) => type === CLIP_EDIT.type && data.sentFrom === node.id,
        )
        const label = [film, translateUi('剪辑')].filter(Boolean).join(' · ')
        const clipRatio = clipEditRatios.find(ratio => ratio === board.settings.ratio)
        const data = { label, clipRatio, sentFrom: node.id, sentClips, referenceOrder: { in: sentClips } }
        if (cut) addNewClips(cut, wires)
        return {
          nodeId: cut?.id ?? addBeside(graph, rightmost(wires), { ...CLIP_EDIT, data }, wires),
          clips: done.length,
          missingShots: open.map(({ shots }) => board.shots.indexOf(shots[0]!) + 1),
        }
      })
      const { id, hidden, parentNode } = graph.findNode(sent.nodeId)!
      void showNodes(graph, [hidden ? parentNode! : id])
      return sent
    },

    async nextEpisode() {
      assertStoryboardsEnabled()
      return step(({ episode, settings, columns, fieldOrder, hiddenFields, references }) => {
        const storyboard = normalizeStoryboard({
          episode: episode + 1,
          settings,
          columns,
          fieldOrder,
          hiddenFields,
          references,
        })
        const wires = graph.edges.value
          .filter(({ target, targetHandle }) => target === node.id && targetHandle === 'refs')
          .map(({ source, sourceHandle }) => ({ source, sourceHandle, targetHandle: 'refs' }))
        const next = {
          type: STORYBOARD_TYPE,
          size: STORYBOARD_SIZE,
          data: { label: translateUi('分镜'), storyboard },
        }
        return { nodeId: addBeside(graph, node, next, wires), episode: storyboard.episode }
      })
    },
  }
}
