import type { AgentAttachment, AgentMention, MentionDataType } from './chat-message.ts'
import type { ConversationView, InputMode } from './conversation-view.ts'

/** How the routes under `/api/agent/` answer. */
export type AgentReply<Data> = { code: 200; data: Data }

export type AgentConversationSummary = {
  file: string
  name: string
  modified: string
  messageCount: number
  /** It has neither a message nor a name yet. */
  blank?: boolean
  /** While it works or waits for an answer, itself or in one of its sub-agents. */
  status?: 'running' | 'inputRequired'
}

/** `session` is the newest conversation, when `includeLatest=1` asked for it. */
export type ConversationListReply = AgentReply<AgentConversationSummary[]> & {
  session?: ConversationView | null
  engine?: string
}

/** The body of `POST /api/agent/submit`. */
export type AgentSubmitRequest = {
  sessionFile: string
  /** Made by the page. However often it is posted, it is one input. */
  inputId: string
  /** The id of the sender's open observe stream. */
  observerId: string
  prompt: string
  attachments?: AgentAttachment[]
  mentions?: AgentMention[]
  providerId?: string
  modelId: string
  thinkingLevel?: string
  memoryEnabled?: boolean
  canvas?: { id: string }
  whenBusy?: InputMode
  /** That message and all after it go before this one is submitted. */
  resendFrom?: string
  /** The paused input that this one sends again. */
  resumeInputId?: string
  action?: 'compact'
}

export type InputReceipt =
  { status: 'applied' | 'unanswered'; mode?: undefined } | { status: 'queued'; mode: InputMode }

export type SubmitReceipt = InputReceipt & { submissionId: number; file: string }
export type CompactionReceipt = { taskId: number; file: string }

/**
 * The answer of `POST /api/agent/native/input`. The input has ended with `aborted` and `unanswered`, and was
 * delivered with `applied`, `placed`, `already_placed` and `done`.
 */
export type InputUpdate = { status: string; mode?: InputMode }

export type RemovedConversations = { file: string; files: string[]; removed: number }

/** A row of `GET /api/agent/mentionSource?operation=assets`. */
export type MentionAssetItem =
  | { type: 'directory'; path: string; name: string }
  | {
      type: 'file'
      path: string
      name: string
      dataType: MentionDataType
      mimeType: string
      updatedAt: string
    }
