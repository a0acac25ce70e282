import { useEventListener } from '@vueuse/core'
import type { AgentMention } from '#contracts/agent/chat-message'
import { tellPage } from '#renderer/page'

/** What another part of the page wants the user to talk about with the agent. */
export type AgentContext = { text: string } | { mentions: AgentMention[] }

const EVENT = 'quor-agent-add-context'

export const addAgentContext = (detail: AgentContext) => tellPage(EVENT, detail)

/** Plug-ins may send the event too, so that its detail can be anything. */
export function onAgentContext(take: (context: AgentContext) => void) {
  useEventListener(window, EVENT, (event: Event) => {
    const { text, mentions } = (event as CustomEvent).detail ?? {}
    if (typeof text === 'string' && text.trim()) take({ text: text.trim() })
    else if (Array.isArray(mentions) && mentions.length) take({ mentions })
  })
}
