import { onScopeDispose, shallowRef } from 'vue'
import type { CanvasControlTarget } from '#contracts/agent/canvas-control'
import type { DocumentPanelState } from '#contracts/agent/canvas-messages'
import type { AgentCanvasContext, CanvasToolCall } from '#renderer/canvas/core/services/canvas-services'
import type { WorkspacePanel } from './workspace-panels.ts'

/** The open project, as the channels of the chat's agent and of outside agents reach it. */
export type WorkspaceCanvasHandle = {
  getState(): WorkspaceState
  /** For a watcher: another value whenever the state may be another. Unlike the state, it costs nothing. */
  stateRevision(): unknown
  /** A context on that canvas, which opens behind the one in front; on the one in front where none is named. */
  agentCanvas(canvasId: string | undefined, signal: AbortSignal): Promise<AgentCanvasContext>
  /** Runs a call on what the user sees, and names the canvas on which that was. */
  call(
    call: CanvasToolCall & CanvasControlTarget,
    signal: AbortSignal,
  ): Promise<{ result: unknown; canvasId?: string }>
  flushSave(): Promise<void>
}

export type WorkspaceState = {
  directory: string
  canvasId: string | null
  panel: WorkspacePanel
  document?: DocumentPanelState | null
  /** The files that open canvases, their undo and open documents use. */
  retainedPaths: string[]
}

const active = shallowRef<WorkspaceCanvasHandle>()

export const getActiveCanvasHandle = () => active.value

/** For as long as the calling component lives. */
export function setActiveCanvasHandle(handle: WorkspaceCanvasHandle) {
  active.value = handle
  onScopeDispose(() => {
    if (active.value === handle) active.value = undefined
  })
}
