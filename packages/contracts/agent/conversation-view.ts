import type { AgentChatMessage, AgentInputData } from './chat-message.ts'

/** How many messages come with a snapshot, and with each earlier page. */
export const HISTORY_PAGE_SIZE = 100

/** The end of a conversation that is never condensed. A shorter one has nothing to condense. */
export const KEPT_CONTEXT_TOKENS = 20_000

/** `steer` joins the running turn after its current step; `followUp` waits for the turn's end. */
export type InputMode = 'steer' | 'followUp'

export type AgentStatus =
  'queued' | 'running' | 'inputRequired' | 'completed' | 'limited' | 'cancelled' | 'error'

/** An input that waits for the running turn. */
export type QueuedInput = AgentChatMessage & { entryId: string; submissionId: number; mode: InputMode }

/** An input that was still waiting when the conversation was stopped. */
export type PausedInput = AgentInputData & { submissionId: number; mode: InputMode }

export type SubAgentSummary = {
  file: string
  parentFile?: string
  name: string
  task: string
  status: AgentStatus
  result: string
  providerId?: string
  modelId?: string
  thinkingLevel?: string
}

export type TokenCounts = {
  input: number
  output: number
  cacheRead: number
  cacheWrite: number
  total: number
}

export type ConversationStats = { tokens: TokenCounts; tokensPerSecond?: number }

/** `tokens` and `percent` are unknown between a compaction or an edit and the next reply. */
export type ContextUsage = { tokens: number | null; contextWindow: number; percent: number | null }

export type CompactionRecord = {
  status: 'completed' | 'skipped' | 'stopped' | 'failed'
  reason?: string
  tokensBefore?: number
  tokensAfter?: number
  createdAt?: string
}

/** `message` is a message key. */
export type AgentFailure = { taskId: number; message: string }

/** What every conversation shows, durable or kept in one file. */
type SharedView = {
  file: string
  name: string
  parentFile?: string
  providerId: string
  modelId: string
  messages: AgentChatMessage[]
  subAgents: SubAgentSummary[]
  running: boolean
  lastCompaction?: CompactionRecord
  lastFailure?: AgentFailure | null
  /** Only on a last page: how many messages there are in all. */
  messageCount?: number
  /** Only on a last page: `before` for the page above it; null at the conversation's start. */
  historyCursor?: string | null
}

/** A durable conversation as the chat shows it. */
export type AgentConversationView = SharedView & {
  engine: string
  /** Changes with every edit of the history: earlier pages that were read before it are stale. */
  historyRevision: number
  nativeId: number
  thinkingLevel: string
  canvasId: string
  pendingInputs: QueuedInput[]
  pausedInputs: PausedInput[]
  /** Queued inputs that served as the answer to a question. */
  answeredInputIds: string[]
  compacting: boolean
  retrying: { source: 'model'; attempt: number } | null
  stats: ConversationStats
  contextUsage: ContextUsage
}

/** A conversation that exists only as its project file. Observing it makes it a durable one. */
export type StoredConversationView = SharedView & {
  engine?: string
  historyRevision?: number
  nativeId?: undefined
  thinkingLevel?: string
  pendingInputs: AgentChatMessage[]
  stats?: ConversationStats
  contextUsage?: ContextUsage
}

export type ConversationView = AgentConversationView | StoredConversationView

/** A line of `GET /api/agent/observe`. A patch's operations are those of `@earendil-works/chord/delta`. */
export type ConversationObserveEvent =
  | { type: 'snapshot'; conversation: AgentConversationView }
  | { type: 'patch'; ops: readonly unknown[] }
  | { type: 'heartbeat' }

/** The answer of `GET /api/agent/history`. */
export type HistoryPage = {
  messages: AgentChatMessage[]
  historyCursor: string | null
  historyRevision: number
}
