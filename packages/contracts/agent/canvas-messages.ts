import { isRecord, type JsonRecord } from '#contracts/json'
import type { McpCallMessage } from '#contracts/mcp/control-messages'
import { nodeTextFile } from '#contracts/workspace/project-layout'
import { isWorkspacePath } from '#contracts/workspace/workspace-path'

/** One line of the stream from the main process to the page. */
export type CanvasControlMessage =
  | CanvasCallMessage
  | McpCallMessage
  | { type: 'cancel'; callId: string }
  | { type: 'heartbeat' }
  /** The project has new files, or agents have changed some. */
  | { type: 'files' }

/** A call of the chat's agent. */
export type CanvasCallMessage = {
  type: 'call'
  callId: string
  name: string
  args: JsonRecord
  /** The canvas that the conversation is bound to. */
  canvasId?: string
  /** The conversation; its calls run one after another. */
  file?: string
}

/** What the page says of itself, so that agents' file operations keep out of its way. */
export type CanvasPageState = {
  /** It shows this project and can run calls. */
  ready: boolean
  executingCalls: string[]
  /** Files in use besides its canvas and its document. */
  retainedPaths?: string[]
  canvasId?: string | null
  document?: DocumentPanelState | null
  /** The open project's directory key. */
  directory?: string | null
  panel?: string
  /** The last state that it sends: it has saved its work, and goes. */
  hasLeft?: boolean
  [detail: string]: unknown
}

export type DocumentPanelState = {
  selection?: { filePath?: string | null; canvasPath?: string | null; nodeId?: string | null } | null
  handleId?: string | null
  [detail: string]: unknown
}

export type CanvasCallOutcome = { result: unknown } | { error: string }

export function isCanvasPageState(state: unknown): state is CanvasPageState {
  if (!isRecord(state)) return false
  const { ready, executingCalls, retainedPaths = [] } = state
  return (
    typeof ready === 'boolean' &&
    Array.isArray(executingCalls) &&
    executingCalls.every(id => typeof id === 'string' && id !== '') &&
    Array.isArray(retainedPaths) &&
    retainedPaths.every(isWorkspacePath)
  )
}

/** A page's hold on project files. While it is `uncertain` or `busy` it may be changing any of them. */
export type CanvasFileView = { paths: readonly string[]; uncertain: boolean; busy?: boolean }

/** The project files that a page holds. */
export function toolWorkspaceStatePaths(
  state?: Pick<CanvasPageState, 'canvasId' | 'document' | 'retainedPaths'> | null,
): string[] {
  const { filePath, canvasPath, nodeId } = state?.document?.selection ?? {}
  const nodeText = nodeId && state?.document?.handleId === 'text' ? nodeTextFile(nodeId) : undefined
  return [state?.canvasId, filePath, canvasPath, ...(state?.retainedPaths ?? []), nodeText].filter(
    isWorkspacePath,
  )
}
