import { isRecord, type JsonRecord } from '#contracts/json'
import { promptModelFromText } from '#creative-core/prompt-model'
import {
  bindingOf,
  isSyncedDuration,
  isSyncedPrompt,
  outputEntry,
} from '#creative-core/storyboard/storyboard-bindings'
import type {
  StoryboardDocument,
  StoryboardOutputBinding,
} from '#creative-core/storyboard/storyboard-document'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'

/** A board as undo sees it: another revision alone is no step. */
export function undoneBoard(board: unknown) {
  if (!isRecord(board)) return board
  const { revision: _revision, queue: _queue, split: _split, ...content } = board
  return content as JsonRecord
}

/** Undo leaves prompts and lengths alone, but for those that a board has written: they go back with it. */
export function withSyncedPrompts(graph: CanvasGraph, restore: () => void) {
  function entryOf(node: GraphNode) {
    const binding = bindingOf(node)
    const board = graph.findNode(binding?.owner)?.data.storyboard as StoryboardDocument | undefined
    const entry = binding && outputEntry(board, binding.kind, binding.key)
    return entry?.nodeId === node.id ? entry : undefined
  }
  function followed({ data }: GraphNode, entry?: StoryboardOutputBinding) {
    const prompt = entry !== undefined && isSyncedPrompt(data.prompt, entry.syncedPrompt)
    return { prompt, duration: isSyncedDuration(data, entry?.syncedDuration) }
  }
  const before = graph.nodes.value.map(node => ({ node, ...followed(node, entryOf(node)) }))
  restore()
  for (const { node, prompt, duration } of before) {
    const entry = (prompt || duration) && !node.data.taskRequestId && entryOf(node)
    if (!entry) continue
    const { syncedPrompt, syncedDuration } = entry
    const now = followed(node, entry)
    if (prompt && !now.prompt)
      Object.assign(node.data, { prompt: syncedPrompt, promptModel: promptModelFromText(syncedPrompt) })
    if (duration && !now.duration && syncedDuration) node.data.duration = syncedDuration
  }
}
