import { failure } from '#contracts/errors'
import { outputNodeTypes } from '#creative-core/storyboard/storyboard-bindings'
import {
  storyboardClips,
  type OutputKind,
  type StoryboardClip,
} from '#creative-core/storyboard/storyboard-clips'
import {
  normalizeStoryboard,
  STORYBOARD_TYPE,
  type StoryboardRoute,
} from '#creative-core/storyboard/storyboard-document'
import { shotsOf, withSettings } from '#creative-core/storyboard/storyboard-edits'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { rememberPrompts } from '#renderer/canvas/core/history/prompt-steps'
import { canAddNode } from '#renderer/canvas/core/kinds/node-kinds'
import { waitForNodeBody } from '#renderer/canvas/core/node/node-bodies'
import { showNodes } from '#renderer/canvas/editing/placing/show-nodes'
import {
  addBeside,
  assertStoryboardsEnabled,
  STORYBOARD_SIZE,
} from '#renderer/canvas/editing/storyboards/add-beside'
import { boardOf } from '#renderer/canvas/editing/storyboards/unbind-outputs'
import { translateUi } from '#renderer/i18n'
import { CLIP_EDIT_TYPE, sendToCut } from './board-cut.ts'
import { boardOutputs } from './board-outputs.ts'
import type { StoryboardCommit } from './use-storyboard-commit.ts'
import { ensureStoryboardGenerationNodes } from './write-outputs.ts'

const LONGEST_WAIT_MS = 7000

/** The nodes that a board makes. None of this generates anything: each node has its own way to that, by its price. */
export function boardNodes(
  graph: CanvasGraph,
  node: GraphNode,
  { commit, step, signal, recordAside }: StoryboardCommit,
) {
  const slot = (key: string, kind: OutputKind) => boardOutputs(graph, node.id, boardOf(node)).slot(key, kind)

  /**
   * Videos from first frames get their pictures' nodes as well. A `route` that is named is for these shots, and becomes
   * the board's where they are all.
   */
  async function materialize(
    asked: OutputKind | 'both',
    shotIds?: readonly string[],
    overwrite = false,
    revision?: string,
    route?: StoryboardRoute,
  ) {
    const before = boardOf(node)
    const isPart = shotsOf(before, shotIds).length < before.shots.length // fails before anything has changed
    const change = route && !isPart ? withSettings(before, { route }) : {}
    const { routeOf } = boardOutputs(graph, node.id, before)
    const startsWithPicture = ({ key }: StoryboardClip) => (route ?? routeOf(key)) === 'keyframe'
    const framed =
      asked === 'video'
        ? storyboardClips({ ...before, ...change }, 'video', shotIds).filter(startsWithPicture)
        : []
    const kinds: OutputKind[] = asked === 'both' || framed.length ? ['image', 'video'] : [asked]
    if (!kinds.every(kind => canAddNode(outputNodeTypes[kind]))) throw failure('请先在设置中启用生成节点')
    const nodes: { nodeId: string; kind: OutputKind; shots: number[] }[] = []
    const all = overwrite ? graph.nodes.value.map(({ id }) => id) : []
    const write = () =>
      commit(
        () => change,
        revision,
        draft => {
          const { slot } = boardOutputs(graph, node.id, draft.board)
          for (const kind of kinds) {
            const clips =
              asked === 'video' && kind === 'image'
                ? framed.flatMap(({ key }) =>
                    slot(key, kind) ? [] : storyboardClips(draft.board, kind, [key]),
                  )
                : storyboardClips(draft.board, kind, shotIds)
            const made = ensureStoryboardGenerationNodes(draft, kind, clips, { overwrite, route })
            const shotsAt = (index: number) =>
              clips[index]!.shots.map(shot => draft.board.shots.indexOf(shot) + 1)
            nodes.push(...made.map((nodeId, index) => ({ nodeId, kind, shots: shotsAt(index) })))
          }
        },
      )
    const after = await step(() => rememberPrompts(recordAside, graph, all, write))
    return { nodeIds: nodes.map(({ nodeId }) => nodeId), nodes, revision: after.revision }
  }

  async function focusNode(key: string, kind: OutputKind) {
    const bound = slot(key, kind)
    if (!bound) return
    await waitForNodeBody(graph, bound.id, AbortSignal.any([signal, AbortSignal.timeout(LONGEST_WAIT_MS)]))
    if (slot(key, kind) === bound) await showNodes(graph, [bound.hidden ? bound.parentNode! : bound.id])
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

    async sendToClipEdit(film?: string) {
      if (!canAddNode(CLIP_EDIT_TYPE)) throw failure('请先在设置中启用剪辑节点')
      const sent = await step(board => sendToCut(graph, node, board, film))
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
          data: { label: translateUi('分镜'), storyboard, copiedWith: node.data.copiedWith },
        }
        return { nodeId: addBeside(graph, node, next, wires), episode: storyboard.episode }
      })
    },
  }
}
