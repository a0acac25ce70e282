import type { InjectionKey } from 'vue'
import type { AgentToolCall } from '#contracts/agent/chat-message'
import type { ConversationView } from '#contracts/agent/conversation-view'
import { validateAskUserQuestion } from '#contracts/agent/question'
import { readToolCall } from '#renderer/agent-chat/tools/read-tool-call'

/** What the user has entered into a question, and what has become of it. Cards leave the page when scrolled away. */
export type QuestionDraft = {
  selected: string
  text: string
  values: Record<string, unknown>
  /** The question that it was begun for; the same call may ask again after a restart. */
  callId: string
  submitting?: boolean
  /** The answer as the card shows it, once it was taken. */
  answered?: string
  skipped?: boolean
  /** Of an answer that went as a message, and wasn't taken at once. */
  reply?: 'queued' | 'cancelled'
  error?: string
}

/** By the id of the call, which a question keeps when it expires. */
export type QuestionDrafts = Map<string, QuestionDraft>

export const agentQuestionDrafts: InjectionKey<QuestionDrafts> = Symbol('agentQuestionDrafts')

/** Sends an answer as an ordinary message. */
export const agentQuestionReply: InjectionKey<
  (prompt: string) => Promise<'applied' | 'queued' | 'cancelled'>
> = Symbol('agentQuestionReply')

/** Whether a question has ended without its answer, which can still be sent as a message. */
export const wentUnanswered = (tool: AgentToolCall) =>
  tool.status === 'success' ? readToolCall(tool).result.unanswered === true : tool.status !== 'running'

/** Nobody was ever asked: the question itself was unusable. */
export function wasRefused(tool: AgentToolCall) {
  if (tool.name !== 'askUser' || tool.status !== 'error') return false
  try {
    validateAskUserQuestion(readToolCall(tool).args)
    return false
  } catch {
    return true
  }
}

function dropFinishedQuestionDraft(drafts: QuestionDrafts, tool: AgentToolCall) {
  if (tool.name === 'askUser' && tool.status !== 'running' && !wentUnanswered(tool)) drafts.delete(tool.id)
}

export function pruneQuestionDrafts(drafts: QuestionDrafts, { messages, running }: ConversationView) {
  if (!drafts.size || !running) return
  for (const { parts = [] } of messages)
    for (const part of parts) if (part.type === 'tool') dropFinishedQuestionDraft(drafts, part.tool)
}
