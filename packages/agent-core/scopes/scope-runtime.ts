import type { DurableAgentRuntime } from '#agent-core/durable/durable-runtime'
import type { Observers } from '#agent-core/view/observers'
import type { Queues } from '#contracts/in-turn'
import type { ConversationIndex } from './conversation-index.ts'
import type { DurableAgentOptions } from './durable-options.ts'
import type { ScopeModels } from './scope-models.ts'

/** One user, account and project. `accountVersion` counts the changes of account before it was opened. */
export type ScopeName = { key: string; account: string; project: string; accountVersion: number }

/** The open conversations of one scope. */
export type ScopeRuntime = ScopeName & {
  options: DurableAgentOptions
  host: DurableAgentRuntime
  index: ConversationIndex
  models: ScopeModels
  observers: Observers
  /** By a conversation's file. A child's is taken before its parent's. */
  lock: Queues
  archive?: { flush(): Promise<void>; close(): Promise<void> }
}
