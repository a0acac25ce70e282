import { failure } from '#contracts/errors'
import type { GraphNode } from '#renderer/canvas/core/graph/canvas-graph'

const claimKey = Symbol.for('quorvex.mediaExport')

type Claimed = GraphNode & { [claimKey]?: { progress: () => number } }

/** Says that a video is being rendered into a node from elsewhere. `progress` is read reactively, in percent. */
export function claimMediaExport(node: Claimed, progress: () => number) {
  if (node[claimKey]) throw failure('该节点正在导出', 409)
  const claim = Object.freeze({ progress })
  // hidden first, so that no copy of the node has it; then set, so that the body notices
  Object.defineProperty(node, claimKey, { configurable: true, writable: true })
  node[claimKey] = claim
  const owns = () => node[claimKey] === claim
  return { owns, finish: () => void (owns() && delete node[claimKey]) }
}

/** Nothing without a claim. */
export const mediaExportProgress = (node: Claimed) => node[claimKey]?.progress()
