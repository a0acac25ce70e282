import { recordOf } from '#contracts/json'
import type { CanvasDocument } from './canvas-records.ts'

/** The latest, so that a canvas doesn't grow for ever. */
const MOST = 2000

/**
 * The key of a canvas that tells which nodes have left it: what they kept in the project goes with the canvas. `before`
 * are other states of the same canvas.
 */
export function formerNodes(nodes: CanvasDocument['nodes'], ...before: CanvasDocument[]) {
  const present = new Set(nodes.map(({ id }) => id))
  const known = before.flatMap(canvas => [
    ...Object.keys(recordOf(canvas.formerNodes)),
    ...canvas.nodes.map(({ id }) => id),
  ])
  const gone = [...new Set(known)].filter(id => !present.has(id)).slice(-MOST)
  return { formerNodes: gone.length ? Object.fromEntries(gone.map(id => [id, true])) : undefined }
}
