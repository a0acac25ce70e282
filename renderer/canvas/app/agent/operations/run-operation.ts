import { isMediaWork } from '#contracts/agent/canvas-control'
import { canvasSchemas, type CanvasOperationName } from '#contracts/agent/canvas-schemas'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { measureNodes } from '#renderer/canvas/core/node/measure-nodes'
import type { CanvasToolCall } from '#renderer/canvas/core/services/canvas-services'
import { settleTexts } from '#renderer/canvas/editing/texts/settle-texts'
import { parseToolArguments } from '#renderer/canvas/node-kit/functions/tool-arguments'
import { edgeOperations } from './edge-operations.ts'
import { fileOperations } from './file-operations.ts'
import { groupOperations } from './group-operations.ts'
import { nodeOperations } from './node-operations.ts'
import type { CanvasOperation, OperationScope, Operations } from './operation.ts'
import { viewOperations } from './view-operations.ts'

const operations: Operations<CanvasOperationName> = {
  ...fileOperations,
  ...nodeOperations,
  ...edgeOperations,
  ...groupOperations,
  ...viewOperations,
}

export function findOperation(name: string) {
  if (!Object.hasOwn(operations, name)) throw failure(msg`未知画布操作：${name}`, 404)
  return operations[name as CanvasOperationName] as CanvasOperation
}

/** Checks a call's arguments and carries it out. */
export async function runOperation(scope: OperationScope, { name, args = {} }: CanvasToolCall) {
  const { run, measures, oneStep } = findOperation(name)
  const checked = await parseToolArguments(name, canvasSchemas[name as CanvasOperationName], args)
  if (measures) {
    const { graph, signal } = scope
    const { nodeIds = [] } = checked as { nodeIds?: string[] }
    const named = nodeIds.flatMap(id => graph.findNode(id) ?? [])
    await settleTexts(graph, signal, named.length ? named : undefined)
    await measureNodes(graph)
  }
  scope.signal.throwIfAborted()
  // in the minutes of ffmpeg, what changes is the user's; what comes of it arrives by itself
  if (isMediaWork({ name, args })) return run(scope, checked)
  const { history } = scope.canvas
  return history.byOthers(async () =>
    oneStep ? history.batch(() => run(scope, checked)) : run(scope, checked),
  )
}
