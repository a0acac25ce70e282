/*
 * Turns a stream of turn events into chat messages by editing the given list in place. Events
 * enter through `receive`, which finds or opens the reply they belong to and passes words, tools
 * and questions to the part folder bound to that reply. The one state held between events is
 * `current`, the open reply; closing it lets its folder write what is waiting, and the next event
 * then looks for another.
 */
import type { AgentChatMessage } from '#contracts/agent/chat-message'
import type { AgentTurnEvent } from '#contracts/agent/turn-events'
import { createPartFolder } from './part-folder.ts'

/** Folds the events of a conversation's turns into its messages, which may be a reactive list. */
export function createChatStreamFolder(messages: AgentChatMessage[]) {
  let current: ({ message: AgentChatMessage } & ReturnType<typeof createPartFolder>) | undefined

  function finish() {
    current?.finish()
    current = undefined
  }

  function begin(message: AgentChatMessage) {
    finish()
    return (current = { message, ...createPartFolder(message) })
  }

  /** The reply that is being written; with `replyTo`, the one to that message. */
  function reply(replyTo?: string) {
    // Only two known and different ids close the open reply. One that has no `replyTo` yet stays
    // open and takes the id below.
    if (replyTo && current?.message.replyTo && current.message.replyTo !== replyTo) finish()
    const open =
      current ??
      begin(messages.findLast(({ role, streaming }) => role === 'assistant' && streaming) ?? newReply())
    if (replyTo) open.message.replyTo = replyTo
    return open
  }

  function newReply() {
    const replyTo = messages.findLast(({ role }) => role === 'user')?.entryId
    messages.push({
      id: crypto.randomUUID(),
      role: 'assistant',
      content: '',
      parts: [],
      streaming: true,
      replyTo,
    })
    return messages.at(-1)! // as a reactive list has it
  }

  /** The page may show it already, without knowing its place. */
  function takeUserMessage({
    id,
    content = '',
    mentions,
    attachments,
  }: Extract<AgentTurnEvent, { type: 'userMessage' }>) {
    // A match by id wins, so a repeated event updates the same message; otherwise the first user
    // message with equal content and no `entryId` is taken.
    const shown =
      messages.find(({ entryId }) => entryId === id) ??
      messages.find(message => message.role === 'user' && !message.entryId && message.content === content)
    if (shown) Object.assign(shown, { entryId: id, error: undefined, mentions })
    else messages.push({ id, entryId: id, role: 'user', content, mentions, attachments })
    reply(id)
  }

  function receive(event: AgentTurnEvent) {
    switch (event.type) {
      case 'userMessage':
        return takeUserMessage(event)
      case 'text':
      case 'thinking':
        return reply().write(event)
      case 'tool':
        return reply().useTool(event)
      case 'question':
        return reply().ask(event)
      case 'error':
        // The error must be set before `finish`, which lets go of the reply.
        reply().message.error = event.message
        return finish()
      case 'done':
        return finish()
    }
  }

  return { begin: (message: AgentChatMessage) => void begin(message), receive, finish }
}
