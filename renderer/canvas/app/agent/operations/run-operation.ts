import { nextTick } from 'vue'
import {
  canvasSchemas,
  type CanvasReadToolName,
  type CanvasToolName,
  type PanelToolName,
} from '#contracts/agent/canvas-schemas'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import type { CanvasToolCall } from '#renderer/canvas/core/services/canvas-services'
import { parseToolArguments } from '#renderer/canvas/node-kit/functions/tool-arguments'
import { edgeOperations } from './edge-operations.ts'
import { fileOperations } from './file-operations.ts'
import { groupOperations } from './group-operations.ts'
import { nodeOperations } from './node-operations.ts'
import type { CanvasOperation, OperationScope, Operations } from './operation.ts'
import { viewOperations } from './view-operations.ts'

type OperationName = Exclude<CanvasToolName, CanvasReadToolName | PanelToolName>

const operations: Operations<OperationName> = {
  ...fileOperations,
  ...nodeOperations,
  ...edgeOperations,
  ...groupOperations,
  ...viewOperations,
}

export function findOperation(name: string) {
  if (!Object.hasOwn(operations, name)) throw failure(msg`未知画布操作：${name}`, 404)
  return operations[name as OperationName] as CanvasOperation
}

/** Checks a call's arguments and carries it out. */
export async function runOperation(scope: OperationScope, { name, args = {} }: CanvasToolCall) {
  const { run, measures, oneStep } = findOperation(name)
  const checked = await parseToolArguments(name, canvasSchemas[name as OperationName], args)
  if (measures) await measureNodes(scope.graph)
  scope.signal.throwIfAborted()
  const answer = await (oneStep ? scope.canvas.history.batch(() => run(scope, checked)) : run(scope, checked))
  await nextTick()
  return answer
}

/** Nodes are measured as they are drawn. A hidden window draws nothing, but it tells sizes when it is asked. */
async function measureNodes(graph: CanvasGraph) {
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
