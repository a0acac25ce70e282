/*
 * Tells from a conversation's view whether somebody has to answer, going by askUser calls that are
 * still running and by the status of sub-agents.
 */
import type { AgentChatMessage } from '#contracts/agent/chat-message'
import type { ConversationView } from '#contracts/agent/conversation-view'

export const hasOpenQuestion = ({ messages }: ConversationView) => messages.some(asks)

/** The agent has asked something, or one of its sub-agents has. */
export const waitsForUser = (view: ConversationView) =>
  hasOpenQuestion(view) || (view.subAgents ?? []).some(({ status }) => status === 'inputRequired')

/**
 * A message without parts asks nothing.
 */
const asks = ({ parts = [] }: AgentChatMessage) =>
  parts.some(part => part.type === 'tool' && part.tool.name === 'askUser' && part.tool.status === 'running')
