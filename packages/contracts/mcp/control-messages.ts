import type { CanvasControlTarget } from '#contracts/agent/canvas-control'
import type { DocumentPanelState } from '#contracts/agent/canvas-messages'
import type { JsonRecord } from '#contracts/json'

/** One event of the stream on which outside agents' calls reach the page. */
export type McpControlMessage = { type: 'ready' } | McpCallMessage | { type: 'cancel'; callId: string }

export type McpCallMessage = {
  type: 'call'
  callId: string
  name: string
  args: JsonRecord
} & CanvasControlTarget

export type McpPageState = {
  directory?: string | null
  canvasId?: string | null
  panel?: string
  document?: DocumentPanelState | null
  retainedPaths?: string[]
  /** Without the calls that stop something. */
  executingCalls?: string[]
}

/** A call has ended in the page, and its result didn't get through. */
export type McpSettledReport = { owner: string; projectId: string; viewId: string; callId: string }
