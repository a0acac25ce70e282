import { useIntervalFn } from '@vueuse/core'
import type { AgentClient } from '#renderer/agent-chat/server/agent-client'
import { waitsForUser } from '#renderer/agent-chat/server/waits-for-user'
import type { AgentChatTab } from './use-conversation-tabs.ts'

const LOOK_EVERY_MS = 5000

/**
 * Keeps the state of conversations that work on after the user has turned to another one. Only what is shown has a
 * stream, as there can't be many; so these are read now and then.
 */
export function followUnseen(unseen: () => AgentChatTab[], client: Pick<AgentClient, 'get'>) {
  async function look(tab: AgentChatTab) {
    const view = await client.get(tab.file!).catch(() => undefined)
    // one that is shown again tells by itself
    if (view && unseen().includes(tab))
      Object.assign(tab, { running: view.running, attention: waitsForUser(view) })
  }
  useIntervalFn(() => unseen().forEach(look), LOOK_EVERY_MS)
}
