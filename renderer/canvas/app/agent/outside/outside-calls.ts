import { assertCanvasControlTarget } from '#contracts/agent/canvas-control'
import { projectSchemas } from '#contracts/agent/canvas-schemas'
import { projectsApi } from '#contracts/api/projects'
import { failure, messageOf, type StatusError } from '#contracts/errors'
import type { McpCallMessage } from '#contracts/mcp/control-messages'
import { getActiveCanvasHandle } from '#renderer/canvas/app/agent/control/active-canvas-handle'
import type { CallOutcome } from '#renderer/canvas/app/agent/control/conversation-calls'
import { runSerialPerProject } from '#renderer/canvas/app/agent/control/run-serial-per-project'
import { assertNobodyWrites } from '#renderer/keys'
import { ask } from '#renderer/requests'
import { assertWorkspaceScope, type WorkspaceScope } from '#renderer/scope'

/** From the studio around the canvas, which rebuilds it for the other project. */
export type WorkspaceProjectControl = { switch(projectId: string): void }

type CallContext = {
  scope: WorkspaceScope
  signal: AbortSignal
  projects?: WorkspaceProjectControl
  /** False when the main process didn't get it. */
  deliver(outcome: CallOutcome): Promise<boolean>
}

/** Runs an outside agent's call on what the user sees, and delivers one outcome. */
export async function runOutsideCall(call: McpCallMessage, context: CallContext) {
  const { scope, signal, projects, deliver } = context
  try {
    assertWorkspaceScope(scope)
    const handle = getActiveCanvasHandle()
    if (!handle) throw failure('请先打开工作区', 409)
    assertCanvasControlTarget({ directory: call.directory }, handle.getState())
    if (call.name !== 'switchProject') return void (await deliver(await handle.call(call, signal)))

    if (!projects) throw failure('请先打开工作区', 409)
    const { projectId } = projectSchemas.switchProject.parse(call.args)
    // No other agent gets a turn between the save and the switch. The answer goes first: the switch ends this connection.
    await runSerialPerProject(scope, async () => {
      assertNobodyWrites()
      await handle.flushSave()
      assertWorkspaceScope(scope)
      const { project } = await ask(projectsApi.open, { id: projectId }, { signal })
      if (await deliver({ result: { project } })) projects.switch(projectId)
    })
  } catch (error) {
    // worded on the other side, which knows the agent's language
    const { canvasId = getActiveCanvasHandle()?.getState().canvasId } = error as StatusError
    await deliver({ error: messageOf(error), canvasId: (canvasId as string | null) ?? undefined })
  }
}
