import { failure } from '#contracts/errors'
import type { CanvasNode } from '#creative-core/canvas-document'
import {
  canvasMediaPath,
  clearCanvasMediaTask,
  planCanvasMedia,
  type CanvasMediaKind,
} from '#creative-core/canvas-media'
import { useCanvasGraph, type GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import type { TypedValue } from '#renderer/canvas/core/ports/typed-values'
import { useCanvasWork } from '#renderer/canvas/core/services/canvas-work'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import type { GenerationOutput } from '#renderer/generation'
import { translateUi } from '#renderer/i18n'
import { dropJob, noteJob } from './open-job.ts'

type BindOptions = {
  /** The job is another one than was ordered. */
  adopted: boolean
  extraNodeIds?: string[]
  /** The result takes the place of this one only; of the node's present one when absent. */
  outputPath?: string
  signal?: AbortSignal
}

/**
 * Ties a node to its job in the canvas file, before the job is ordered: whoever opens the canvas next fetches the
 * result instead of paying for another.
 */
export function useTaskBinding(node: GraphNode, kind: CanvasMediaKind) {
  const graph = useCanvasGraph()
  const persist = useCanvasService('persistCanvasTaskBinding')
  const takeStored = useCanvasService('takeStoredCanvas')
  const arrive = useCanvasService('arriveOnCanvas')
  const beginWork = useCanvasWork()
  const begin = (signal?: AbortSignal) =>
    beginWork({ nodes: [node], message: '画布节点已变化，请重新操作', signal })
  /** The last job that was written into the node; its data may have let go of it since. */
  let bound = node.data.taskRequestId

  const drop = (requestId: string) => dropJob(node.data, requestId)

  /** Takes over a job that exists already. The canvas is saved with its next change. */
  function recover(requestId: string) {
    if (requestId === bound) return // perhaps released since, and then it stays so
    bound = requestId
    if (node.data.taskRequestId === requestId) return // it came with a merge, and knows where its results go
    noteJob(node.data, { taskRequestId: requestId, taskOutputPath: undefined, taskExtraNodeIds: undefined })
  }

  /** The canvas is saved when this is done; where it can't be, the node is free again and nothing may be ordered. */
  async function bind(requestId: string, { adopted, extraNodeIds, outputPath, signal }: BindOptions) {
    const work = begin(signal)
    if (requestId === bound) return
    if (adopted) recover(requestId)
    else {
      bound = requestId
      noteJob(node.data, {
        taskRequestId: requestId,
        taskOutputPath: outputPath ?? canvasMediaPath(node.data.outputs, kind),
        taskExtraNodeIds: extraNodeIds,
      })
    }
    try {
      await work.step(persist(node.id))
      if (node.data.taskRequestId !== requestId) throw failure('画布任务已变化，请重新操作', 409)
    } catch (error) {
      if (!adopted) drop(requestId)
      throw error
    }
  }

  /** Shows the results: the first in the node, the others in new nodes beside it. The job is done with then. */
  async function apply(requestId: string, results: readonly GenerationOutput[]) {
    const work = begin()
    // the main process has put them into the canvas file already, unless that was in use
    await work.step(takeStored())
    const items = results.map(({ path, mimeType, downloadSource }) => ({
      path,
      mime: mimeType,
      downloadSource,
    }))
    const nodes = graph.nodes.value as unknown as CanvasNode[]
    const plan = planCanvasMedia(nodes, { nodeId: node.id, requestId, kind, items, translate: translateUi })
    if (!plan) throw failure('原任务已脱离当前节点，请从生成历史取回结果', 409)
    if (!plan.owned) return
    arrive(() => {
      if (plan.output) node.data.outputs = { ...node.data.outputs, [kind]: plan.output as TypedValue }
      graph.addNodes(plan.additions as Parameters<typeof graph.addNodes>[0])
    })
    clearCanvasMediaTask(node.data, requestId)
  }

  return { bind, recover, apply, drop }
}
