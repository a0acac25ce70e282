/*
 * Maps the conversation API onto the file store. Reading routes go straight to the files and
 * report their duration in a header. Routes that change an existing conversation first read the
 * body, work out the file from it and then wait for that conversation's lock, so they never run
 * alongside another holder of the same key. Creating needs no lock, as the new file has a path of
 * its own.
 */
import { type AgentRoute, conversationKey, reply, textIn } from '#agent-core/agent-call'
import { agentConversationPath } from '#contracts/agent/conversation-ids'
import { conversationsApi } from '#contracts/api/agent'
import { failure } from '#contracts/errors'
import type { Queues } from '#contracts/in-turn'
import type { JsonRecord } from '#contracts/json'
import type { AgentChatMessage } from '#contracts/agent/chat-message'
import type { ConversationFiles } from './conversation-files.ts'
import { listIn } from './stored-conversation.ts'

/** The conversations as the project's files have them: all there is while nobody is signed in. */
export function createFileRoutes(files: ConversationFiles, lock: Queues): Record<string, AgentRoute> {
  /** A turn holds the same lock, so these wait for its end. */
  const changing =
    (change: (file: string, body: JsonRecord) => Promise<unknown>, limit?: number): AgentRoute =>
    async ({ signal, body }) => {
      // Read before the lock is taken, because the key comes from the body. `limit` is handed to
      // the body reader.
      const given = await body(limit)
      const file = agentConversationPath(given.sessionFile)
      return lock(conversationKey(file), async () => {
        // The wait may have been long; a request given up in the meantime must not change
        // anything.
        signal.throwIfAborted()
        return reply(await change(file, given))
      })
    }

  return {
    [`GET ${conversationsApi.list.path}`]: timed(async ({ url }) => {
      const rows = await files.list()
      if (url.searchParams.get('includeLatest') !== '1') return reply(rows)
      // The rows are sorted newest first, so the first one is the latest. With no conversations,
      // `session` is null.
      return { ...reply(rows), session: rows[0] ? await files.get(rows[0].file) : null }
    }),

    [`GET ${conversationsApi.get.path}`]: timed(async ({ url }) =>
      reply(await files.get(agentConversationPath(url.searchParams.get('sessionFile')))),
    ),

    async [`POST ${conversationsApi.create.path}`]({ body }) {
      await body()
      return reply(await files.create())
    },

    [`PATCH ${conversationsApi.rename.path}`]: changing(async (file, body) => {
      const name = textIn(body.name).slice(0, 80)
      if (!name) throw failure('对话名称不能为空')
      await files.update(
        file,
        stored => void Object.assign(stored, { name, updatedAt: new Date().toISOString() }),
      )
      return { name }
    }),

    [`DELETE ${conversationsApi.remove.path}`]: changing(files.remove, 64 * 1024),

    [`DELETE ${conversationsApi.removeMessage.path}`]: changing(async (file, body) => {
      let outdatedSession: string | undefined
      await files.update(file, stored => {
        const before = listIn(stored.messages)
        stored.messages = messagesLeft(before, body)
        stored.updatedAt = new Date().toISOString()
        // Nothing was removed, so the session still matches the messages and is kept.
        if (stored.messages.length === before.length) return
        // the next turn begins a new session from what is left
        outdatedSession = stored.agentSessionFile
        stored.agentSessionFile = stored.agentSessionSeeded = undefined
      })
      // Removed only after the update has been written, when the conversation no longer names it.
      await files.removeSession(outdatedSession)
      return files.get(file)
    }),
  }
}

/**
 * With `replyTo`, cuts that message and all after it; otherwise drops just the messages in
 * `entryIds`. From m1, m2, m3, a `replyTo` of m2 leaves m1, while `entryIds` with m2 leaves m1 and
 * m3. An unknown `replyTo` leaves the list as it is.
 */
function messagesLeft(messages: AgentChatMessage[], { replyTo, entryIds }: JsonRecord) {
  const isAmong = (ids: unknown[]) => (message: AgentChatMessage) =>
    [message.id, message.entryId].some(id => id && ids.includes(id))
  if (!replyTo) return messages.filter(message => !isAmong(Array.isArray(entryIds) ? entryIds : [])(message))
  const cut = messages.findIndex(isAmong([replyTo]))
  return cut < 0 ? messages : messages.slice(0, cut)
}

function timed(route: AgentRoute): AgentRoute {
  return async call => {
    const began = performance.now()
    const answer = await route(call)
    // Set once the route has its answer but before that is returned, while headers can still be
    // added. A route that throws sets none.
    call.response.setHeader('Server-Timing', `agent-history;dur=${(performance.now() - began).toFixed(1)}`)
    return answer
  }
}
