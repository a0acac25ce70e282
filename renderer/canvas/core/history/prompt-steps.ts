import { type JsonRecord, sameJson } from '#contracts/json'
import type { CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import type { CanvasHistory } from './use-canvas-history.ts'

const fields = ['prompt', 'promptModel', 'inpaintPrompt', 'inpaintPromptModel']

/** Typing in prompts is no step. Tells whether there has been any in these nodes since. */
export function watchPrompts(graph: CanvasGraph, nodeIds: readonly string[]) {
  const words = (id: string) => {
    const { data } = graph.findNode(id) ?? {}
    return data && `${data.prompt ?? ''}\n${data.inpaintPrompt ?? ''}`
  }
  const left = nodeIds.map(words)
  return () => nodeIds.some((id, at) => ![undefined, left[at]].includes(words(id)))
}

/** Undo leaves the user's own typing in prompts alone; what is written over it, by an agent or a board, is a step. */
export async function rememberPrompts<Result>(
  recordAside: CanvasHistory['recordAside'],
  graph: CanvasGraph,
  nodeIds: readonly string[],
  work: () => Result | Promise<Result>,
) {
  const read = (id: string): JsonRecord => {
    const data: JsonRecord = graph.findNode(id)?.data ?? {}
    return Object.fromEntries(fields.map(field => [field, data[field]]))
  }
  const before = nodeIds.map(id => ({ id, prompts: read(id) }))
  try {
    return await work()
  } finally {
    const changed = before.filter(({ id, prompts }) => !sameJson(prompts, read(id)))
    const ids = changed.map(({ id }) => id)
    let isWritten = watchPrompts(graph, ids)
    let holdsWritten = false // what the user has written over it goes with undo, and comes back
    if (changed.length)
      recordAside(
        () => {
          const [comesBack, goes] = [holdsWritten, isWritten()]
          for (const each of changed) {
            const node = graph.findNode(each.id)
            if (!node) continue
            const shown = read(each.id)
            Object.assign(node.data, each.prompts)
            each.prompts = shown
          }
          const isWrittenSince = watchPrompts(graph, ids)
          isWritten = () => comesBack || isWrittenSince()
          holdsWritten = goes
        },
        { joins: true, isWritten: () => isWritten() },
      )
  }
}
