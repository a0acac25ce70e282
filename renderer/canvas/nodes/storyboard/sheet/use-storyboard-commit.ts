import { markRaw } from 'vue'
import type { MediaIndex } from '#creative-core/storyboard/storyboard-assets'
import { outputEntry, outputKinds } from '#creative-core/storyboard/storyboard-bindings'
import { changedClips } from '#creative-core/storyboard/storyboard-clips'
import { normalizeStoryboard, type StoryboardDocument } from '#creative-core/storyboard/storyboard-document'
import type { StoryboardChange } from '#creative-core/storyboard/storyboard-edits'
import { storyboardError } from '#creative-core/storyboard/storyboard-errors'
import { validateStoryboardShots } from '#creative-core/storyboard/storyboard-shots'
import { useCanvasGraph, type GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { useCanvasWork } from '#renderer/canvas/core/services/canvas-work'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { boardOf } from '#renderer/canvas/editing/storyboards/unbind-outputs'
import { ensureStoryboardGenerationNodes, pruneStoryboardOutputs, type Draft } from './write-outputs.ts'

export type StoryboardCommit = ReturnType<typeof useStoryboardCommit>

/** The only way in which a node's board is edited: all or nothing, as one step, and its bound nodes follow. */
export function useStoryboardCommit(node: GraphNode, media: () => MediaIndex) {
  const graph = useCanvasGraph()
  const batch = useCanvasService('batchCanvasHistory')
  const recordAside = useCanvasService('recordAside')
  const { signal } = useCanvasWork()()

  /** One step of undo, unless the node is gone, or the board isn't the one that was read. */
  function step<Result>(work: (board: StoryboardDocument) => Result, revision?: string) {
    signal.throwIfAborted()
    const board = boardOf(node)
    if (graph.findNode(node.id) !== node || (revision !== undefined && revision !== board.revision))
      throw storyboardError('changed')
    return batch(() => work(board))
  }

  /** `then` may bind further nodes. Gives the new board. */
  const commit = async (
    change: (board: StoryboardDocument) => StoryboardChange,
    revision?: string,
    then?: (draft: Draft) => void,
  ) =>
    step(before => {
      const own = {
        revision: crypto.randomUUID(),
        images: { ...before.images },
        videos: { ...before.videos },
      }
      const board = normalizeStoryboard({ ...before, ...change(before), ...own })
      validateStoryboardShots(board.shots, board.columns)
      const draft = { graph, owner: node, board, media: media() }
      pruneStoryboardOutputs(draft, before)
      for (const kind of outputKinds) {
        const bound = changedClips(before, board, kind).filter(({ key }) => outputEntry(board, kind, key))
        ensureStoryboardGenerationNodes(draft, kind, bound)
      }
      then?.(draft)
      return (node.data.storyboard = markRaw(board))
    }, revision)

  return { step, commit, signal, recordAside }
}
