import type { AgentChatMessage } from '#contracts/agent/chat-message'
import type { ConversationView, HistoryPage } from '#contracts/agent/conversation-view'

/** The part of a conversation that the page holds: the view's messages, and before them `older` ones. */
export type ShownHistory = {
  messages: AgentChatMessage[]
  older: number
  /** Where the page above them ends; null at the conversation's start. */
  cursor: string | null
  revision: number
}

export const NO_HISTORY: ShownHistory = { messages: [], older: 0, cursor: null, revision: 0 }

/** Once the user has gone back, what slides out of the view stays. An edit makes all that is older stale. */
export function withView(shown: ShownHistory, view: ConversationView, loadingPage: boolean): ShownHistory {
  const { messages, historyCursor = null, historyRevision: revision = 0 } = view
  const keeps = revision === shown.revision && (shown.older > 0 || loadingPage)
  const older = keeps ? shown.messages.findLastIndex(({ id }) => id === messages[0]?.id) : 0
  return older > 0
    ? { ...shown, older, messages: [...shown.messages.slice(0, older), ...messages] }
    : { messages, older: 0, cursor: historyCursor, revision }
}

/** A page that no longer fits above what is shown changes nothing. */
export function withPage(shown: ShownHistory, before: string, page: HistoryPage): ShownHistory {
  if (before !== shown.cursor || (page.historyRevision ?? 0) !== shown.revision) return shown
  const known = new Set(shown.messages.map(({ id }) => id))
  const added = page.messages.filter(({ id }) => !known.has(id))
  return {
    ...shown,
    messages: [...added, ...shown.messages],
    older: shown.older + added.length,
    cursor: page.historyCursor,
  }
}
