import type { CanvasControlTarget } from '#contracts/agent/canvas-control'
import type { JsonRecord } from '#contracts/json'

/** An outside agent's call, which works on what the user sees. */
export type McpCallMessage = {
  type: 'call'
  callId: string
  name: string
  args: JsonRecord
  outside: true
} & CanvasControlTarget

/** One event of a stream that takes only outside agents' calls. */
export type McpControlMessage = { type: 'ready' } | McpCallMessage | { type: 'cancel'; callId: string }

/** A call has ended in the page, and its result didn't get through. */
export type McpSettledReport = { owner: string; projectId: string; viewId: string; callId: string }
