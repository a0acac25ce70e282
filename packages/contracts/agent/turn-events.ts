import type { AgentAttachment, AgentMention } from './chat-message.ts'
import type {
  CompactionRecord,
  ContextUsage,
  ConversationStats,
  StoredConversationView,
  SubAgentSummary,
  TokenCounts,
} from './conversation-view.ts'
import type { AskUserQuestion } from './question.ts'

/** A step of a block: its start (empty `content`), a piece (`delta`), or its end (`done`). */
export type TextEvent = {
  type: 'text' | 'thinking'
  blockId: string
  content?: string
  delta?: string
  done?: boolean
}

export type ToolEvent = {
  type: 'tool'
  blockId: string
  tool: {
    id: string
    name: string
    args?: Record<string, unknown>
    status: 'running' | 'success' | 'error'
    result?: string
  }
}

export type CompactionEvent = Partial<CompactionRecord> & {
  type: 'compaction'
  active: boolean
  willRetry?: boolean
  contextUsage?: ContextUsage
}

export type RetryEvent = {
  type: 'retry'
  active: boolean
  source: 'model' | 'compaction'
  attempt?: number
  maxAttempts?: number
  delayMs?: number
}

/** A line of `POST /api/agent`. The messages of `status` and `error` are message keys. */
export type AgentTurnEvent =
  | { type: 'accepted' }
  | { type: 'session'; file: string }
  | {
      type: 'userMessage'
      id: string
      content: string
      mentions?: AgentMention[]
      attachments?: AgentAttachment[]
    }
  | TextEvent
  | ToolEvent
  | CompactionEvent
  | RetryEvent
  | { type: 'status'; message: string }
  | { type: 'canvasCall'; callId: string; name: string; args: Record<string, unknown> }
  | ({ type: 'question' } & AskUserQuestion)
  | { type: 'subAgent'; agent: SubAgentSummary }
  | { type: 'report'; parentFile: string; file: string; name: string; content: string; id: string }
  | { type: 'input'; id: string; status: 'applied' }
  | { type: 'stats'; stats: ConversationStats | TokenCounts; contextUsage?: ContextUsage }
  | { type: 'error'; message: string }
  | { type: 'heartbeat' }
  | { type: 'sessionSnapshot'; conversation: StoredConversationView }
  | { type: 'done' }

/** What flows into a node: a text, or a picture or video whose `url` is its project path. */
export type NodeReference = { dataType: string; value: unknown; name?: string }

/** A tool that the page defines and carries out itself. */
export type NodeTurnTool = { name: string; description: string; parameters: Record<string, unknown> }

/** The body of `POST /api/agent` for one turn that a node asks for; nothing of it is kept. */
export type NodeTurnRequest = {
  providerId?: string
  modelId: string
  thinkingLevel?: string
  prompt: string
  nodeTurn: { mode?: 'text'; systemPrompt: string; tools: NodeTurnTool[]; references: NodeReference[] }
}
