import { isRecord, sameJson, type JsonRecord } from '#contracts/json'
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
import { promptReferenceItems, tiedPrompt } from '#renderer/canvas/core/ports/prompt-references'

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
  const before = graph.nodes.value.map(node => {
    const entry = entryOf(node)
    const prompt = entry !== undefined && isSyncedPrompt(node.data.prompt, entry.syncedPrompt)
    return { node, entry, prompt, duration: isSyncedDuration(node.data, entry?.syncedDuration) }
  })
  restore()
  for (const { node, entry: former, prompt, duration } of before) {
    const entry = prompt || duration ? entryOf(node) : undefined
    if (!entry) continue
    const { syncedPrompt, syncedDuration, syncedReferences = [] } = entry
    if (prompt && !sameJson(writtenIn(former!), writtenIn(entry)))
      Object.assign(node.data, tiedPrompt(syncedPrompt, promptReferenceItems(syncedReferences)))
    if (duration && syncedDuration && !isSyncedDuration(node.data, syncedDuration))
      node.data.duration = syncedDuration
  }
}

const writtenIn = ({ syncedPrompt, syncedReferences }: StoryboardOutputBinding) => [
  syncedPrompt,
  syncedReferences,
]
