import { isRecord, type JsonRecord } from '#contracts/json'
import { promptModelFromText } from '#creative-core/prompt-model'
import { bindingOf, isSyncedPrompt, outputEntry } from '#creative-core/storyboard/storyboard-bindings'
import type { StoryboardDocument } from '#creative-core/storyboard/storyboard-document'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'

/** A board as undo sees it: another revision alone is no step. */
export function undoneBoard(board: unknown) {
  if (!isRecord(board)) return board
  const { revision: _revision, queue: _queue, split: _split, ...content } = board
  return content as JsonRecord
}

/** Undo leaves prompts alone, but for those that a board has written: they go back with it. */
export function withSyncedPrompts(graph: CanvasGraph, restore: () => void) {
  const syncedPrompt = (node: GraphNode) => {
    const binding = bindingOf(node)
    const board = graph.findNode(binding?.owner)?.data.storyboard as StoryboardDocument | undefined
    const entry = binding && outputEntry(board, binding.kind, binding.key)
    return entry?.nodeId === node.id ? entry.syncedPrompt : undefined
  }
  const following = graph.nodes.value.filter(node => {
    const synced = syncedPrompt(node)
    return synced !== undefined && isSyncedPrompt(node.data.prompt, synced)
  })
  restore()
  for (const node of following) {
    const prompt = syncedPrompt(node)
    if (prompt === undefined || node.data.taskRequestId || isSyncedPrompt(node.data.prompt, prompt)) continue
    Object.assign(node.data, { prompt, promptModel: promptModelFromText(prompt) })
  }
}
