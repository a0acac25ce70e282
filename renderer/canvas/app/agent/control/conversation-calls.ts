import type { CanvasCallMessage, CanvasCallOutcome } from '#contracts/agent/canvas-messages'
import { isPanelTool } from '#contracts/agent/canvas-schemas'
import { failure, messageOf, type StatusError } from '#contracts/errors'
import { createQueue } from '#contracts/in-turn'
import type { AgentCanvasContext } from '#renderer/canvas/core/services/canvas-services'
import { assertWorkspaceScope, type WorkspaceScope } from '#renderer/scope'
import { getActiveCanvasHandle, type WorkspaceCanvasHandle } from './active-canvas-handle.ts'
import { waitFor } from './wait-for.ts'

/** `canvasId` is where the call has ended. */
export type CallOutcome = CanvasCallOutcome & { canvasId?: string }

/** The calls of one conversation: one after another, on the canvas that it has last worked on. */
export function createConversationCalls(scope: WorkspaceScope) {
  /** Where the last call ended, and what that canvas was called then. */
  let last: { canvasId: string; context: AgentCanvasContext } | undefined

  async function contextFor(
    handle: WorkspaceCanvasHandle,
    { name, args, canvasId }: CanvasCallMessage,
    signal: AbortSignal,
  ) {
    if (name === 'switchCanvas') {
      // begun on its target, it also leads away from a canvas that is gone
      if (typeof args.canvasId !== 'string' || !args.canvasId.trim()) throw failure('请选择要切换的画布')
      return handle.agentCanvas(args.canvasId, signal)
    }
    return handle.agentCanvas(canvasId, signal).catch((error: StatusError) => {
      if (error.status !== 404) throw error
      // the user has renamed it; or deleted it, and the overview tells which canvases are left
      if (last && last.canvasId === canvasId && last.context.id !== canvasId) return last.context
      if (name === 'getCanvas') return handle.agentCanvas(undefined, signal)
      throw error
    })
  }

  async function carryOut(call: CanvasCallMessage, signal: AbortSignal) {
    const { name, args, canvasId } = call
    const handle = await waitFor(getActiveCanvasHandle, signal)
    assertWorkspaceScope(scope)
    if (isPanelTool(name)) return { ...(await handle.call({ name, args }, signal)), canvasId }
    const context = await contextFor(handle, call, signal)
    signal.throwIfAborted()
    const result = await context.call({ name, args }, signal)
    last = { canvasId: context.id, context }
    return { result, canvasId: context.id }
  }

  return {
    inTurn: createQueue(),
    async run(call: CanvasCallMessage, signal: AbortSignal): Promise<CallOutcome> {
      try {
        const { result = null, canvasId } = await carryOut(call, signal)
        signal.throwIfAborted()
        return { result, canvasId }
      } catch (error) {
        return { error: messageOf(error), canvasId: call.canvasId }
      }
    },
  }
}
