/*
 * Types for what a turn works with: the services that requests share, and the context of a single
 * request built on top of them.
 */
import type { CreateTools } from '#agent-core/agent-services'
import type { PromptTexts } from '#agent-core/prompts/system-prompts'
import type { PendingReplies } from '#agent-core/turns/pending-replies'
import type { TurnContext, TurnServices } from '#agent-core/turns/turn-context'
import type { Queues } from '#contracts/in-turn'
import type { JsonRecord } from '#contracts/json'
import type { LiveAgentTurn } from './live-turn.ts'

export type FileTurnServices = TurnServices & {
  /** Locks and live turns go by `conversationKey`. */
  lock: Queues
  /**
   * A chat turn puts itself in when it starts and takes itself out when it ends.
   */
  liveTurns: Map<string, LiveAgentTurn>
  createTools: CreateTools
  promptTexts(memoryEnabled: boolean): Promise<PromptTexts>
}

/**
 * `questions` is shared between requests, so that an answer posted by one reaches the turn of
 * another.
 */
export type FileTurnContext = TurnContext & FileTurnServices & { questions: PendingReplies<JsonRecord> }
