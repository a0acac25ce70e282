import type { AskUserQuestion } from './question.ts'

export type MentionDataType =
  'STRING' | 'INT' | 'FLOAT' | 'BOOLEAN' | 'IMAGE' | 'MASK' | 'VIDEO' | 'AUDIO' | 'FILE'

export type MentionSource =
  | {
      kind: 'canvas'
      canvasId: string
      canvasName: string
      nodeId: string
      nodeName: string
      outputId: string
      outputName: string
    }
  | { kind: 'asset'; path: string }

/** Project data that a message refers to; its text holds `{{mention:<id>}}` at the place. */
export type AgentMention = {
  id: string
  label: string
  source: MentionSource
  dataType: MentionDataType
  value: string | number | boolean | { url: string; mimeType: string }
}

/** A file of a message, already in the project. */
export type AgentAttachment = { name: string; path: string; mimeType: string }

/** What the user wrote, under the id that the page gave it. */
export type AgentInputData = {
  id: string
  content: string
  mentions?: AgentMention[]
  attachments?: AgentAttachment[]
  /** Written to a sub-agent by its parent, not by the user. */
  source?: 'parent'
}

export type ToolCallStatus = 'running' | 'success' | 'error' | 'interrupted'

export type AgentToolCall = {
  id: string
  name: string
  args?: Record<string, unknown>
  status: ToolCallStatus
  result?: string
  /** Interrupted after it may have changed something. */
  outcomeUnknown?: boolean
  question?: AskUserQuestion
}

export type AgentTextPart = { id: string; type: 'text'; content: string }
export type AgentThinkingPart = {
  id: string
  type: 'thinking'
  content: string
  collapsed?: boolean
  /** In seconds, where the page has timed it. */
  duration?: number
}
export type AgentToolPart = { id: string; type: 'tool'; tool: AgentToolCall }
export type AgentMessagePart = AgentTextPart | AgentThinkingPart | AgentToolPart

export type AgentChatMessage = {
  id: string
  /** Its place in the conversation's log, by which it is deleted, sent again or forked. */
  entryId?: string
  role: 'user' | 'assistant'
  content: string
  mentions?: AgentMention[]
  attachments?: AgentAttachment[]
  parts?: AgentMessagePart[]
  streaming?: boolean
  /** Why the reply ended early; a message key. */
  error?: string
  /** The sub-agent whose report this is. */
  report?: { file: string; name: string }
  /** The entry id of the user message that it answers. */
  replyTo?: string
  createdAt?: string
}
