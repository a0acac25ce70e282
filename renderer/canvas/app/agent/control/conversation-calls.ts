import type { CanvasCallMessage, CanvasCallOutcome } from '#contracts/agent/canvas-messages'
import { isPanelTool } from '#contracts/agent/canvas-schemas'
import { failure } from '#contracts/errors'
import type { AgentCanvasContext } from '#renderer/canvas/core/services/canvas-services'
import { createTaskQueue } from '#renderer/canvas/editing/saving/task-queue'
import { assertWorkspaceScope, type WorkspaceScope } from '#renderer/shell'
import { getActiveCanvasHandle } from './active-canvas-handle.ts'
import { waitFor } from './wait-for.ts'

/** `canvasId` is where the call has ended. */
export type CallOutcome = CanvasCallOutcome & { canvasId?: string }

/** The calls of one conversation: one after another, on the canvas that it has last worked on. */
export function createConversationCalls(scope: WorkspaceScope) {
  /** The canvas as the conversation names it. Its context finds it also when the user has renamed it since. */
  let bound: { canvasId?: string; context: AgentCanvasContext } | undefined

  async function carryOut({ name, args, canvasId }: CanvasCallMessage, signal: AbortSignal) {
    const handle = await waitFor(getActiveCanvasHandle, signal)
    assertWorkspaceScope(scope)
    if (isPanelTool(name)) return { result: await handle.call({ name, args }, signal), canvasId }

    if (name === 'switchCanvas') {
      // begun on its target, it also leads away from a canvas that is gone
      if (typeof args.canvasId !== 'string' || !args.canvasId.trim()) throw failure('请选择要切换的画布')
      canvasId = args.canvasId
      bound = undefined
    }
    if (!bound || bound.canvasId !== canvasId)
      bound = { canvasId, context: await handle.agentCanvas(canvasId, signal) }
    const { context } = bound
    signal.throwIfAborted()
    const result = await context.call({ name, args }, signal)
    bound = { canvasId: context.id, context }
    return { result, canvasId: context.id }
  }

  return {
    inTurn: createTaskQueue(),
    async run(call: CanvasCallMessage, signal: AbortSignal): Promise<CallOutcome> {
      try {
        const { result = null, canvasId } = await carryOut(call, signal)
        signal.throwIfAborted()
        return { result, canvasId }
      } catch (error) {
        return { error: error instanceof Error ? error.message : String(error), canvasId: call.canvasId }
      }
    },
  }
}
