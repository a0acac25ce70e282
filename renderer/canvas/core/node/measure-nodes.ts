import { nextTick } from 'vue'
import type { CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'

/** Nodes are measured as they are drawn. A hidden window draws nothing, but it tells sizes when it is asked. */
export async function measureNodes(graph: CanvasGraph) {
  await frameOrHidden()
  await frameOrHidden()
  if (!document.hidden) return
  graph.updateNodeInternals(graph.nodes.value.map(({ id }) => id))
  await nextTick()
}

function frameOrHidden() {
  return new Promise<void>(resolve => {
    if (document.hidden) return resolve()
    const goOn = () => {
      document.removeEventListener('visibilitychange', goOn)
      resolve()
    }
    document.addEventListener('visibilitychange', goOn)
    requestAnimationFrame(goOn)
  })
}
