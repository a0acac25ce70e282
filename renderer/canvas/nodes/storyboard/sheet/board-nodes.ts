import { failure } from '#contracts/errors'
import { outputNodeTypes } from '#creative-core/storyboard/storyboard-bindings'
import { storyboardClips, type OutputKind } from '#creative-core/storyboard/storyboard-clips'
import { normalizeStoryboard, STORYBOARD_TYPE } from '#creative-core/storyboard/storyboard-document'
import { shotsOf } from '#creative-core/storyboard/storyboard-edits'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { canAddNode } from '#renderer/canvas/core/kinds/node-kinds'
import { waitForNodeBody } from '#renderer/canvas/core/node/node-bodies'
import { encodeReferenceKey } from '#renderer/canvas/core/ports/reference-keys'
import { showNodes } from '#renderer/canvas/editing/placing/show-nodes'
import {
  addBeside,
  assertStoryboardsEnabled,
  STORYBOARD_SIZE,
} from '#renderer/canvas/editing/storyboards/add-beside'
import { boardOf } from '#renderer/canvas/editing/storyboards/unbind-outputs'
import { translateUi } from '#renderer/i18n'
import { boardOutputs } from './board-outputs.ts'
import type { StoryboardCommit } from './use-storyboard-commit.ts'
import { ensureStoryboardGenerationNodes } from './write-outputs.ts'

const CLIP_EDIT = { type: 'remote-clipEditNode', size: { width: 720, height: 560 } }
const LONGEST_WAIT_MS = 7000

/** The nodes that a board makes. None of this generates anything: each node has its own way to that, by its price. */
export function boardNodes(graph: CanvasGraph, node: GraphNode, { commit, step, signal }: StoryboardCommit) {
  const slot = (key: string, kind: OutputKind) => boardOutputs(graph, node.id, boardOf(node)).slot(key, kind)

  /** Videos from first frames get their pictures' nodes as well. */
  async function materialize(
    asked: OutputKind | 'both',
    shotIds?: readonly string[],
    overwrite = false,
    revision?: string,
  ) {
    const before = boardOf(node)
    const needsBoth = asked === 'both' || (asked === 'video' && before.settings.route === 'keyframe')
    const kinds: OutputKind[] = needsBoth ? ['image', 'video'] : [asked]
    if (!kinds.every(kind => canAddNode(outputNodeTypes[kind]))) throw failure('请先在设置中启用生成节点')
    shotsOf(before, shotIds) // fails before anything has changed
    const nodeIds: string[] = []
    const after = await commit(
      () => ({}),
      revision,
      draft => {
        const bound = boardOutputs(graph, node.id, draft.board).slot
        for (const kind of kinds) {
          const onlyMissing = asked === 'video' && kind === 'image'
          const clips = storyboardClips(draft.board, kind, shotIds).filter(
            ({ key }) => !(onlyMissing && bound(key, kind)),
          )
          nodeIds.push(...ensureStoryboardGenerationNodes(draft, kind, clips, overwrite))
        }
      },
    )
    return { nodeIds, revision: after.revision }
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
    async openShotNode(kind: OutputKind, shotId: string) {
      const { key } = storyboardClips(boardOf(node), kind, [shotId])[0]!
      if (!slot(key, kind)) await materialize(kind, [shotId])
      await focusNode(key, kind)
    },

    async sendToClipEdit() {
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
        const label = [board.title || node.data.label, translateUi('剪辑')].filter(Boolean).join(' · ')
        const data = { label, referenceOrder: { in: wires.map(encodeReferenceKey) } }
        const nodeId = addBeside(graph, node, { ...CLIP_EDIT, data }, wires)
        return {
          nodeId,
          clips: done.length,
          missingShots: open.map(({ shots }) => board.shots.indexOf(shots[0]!) + 1),
        }
      })
      void showNodes(graph, [sent.nodeId])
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
