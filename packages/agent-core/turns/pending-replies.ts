import { projectNow } from '#agent-core/agent-call'
import { untilAborted } from '#contracts/until-aborted'

export type PendingReplies<Reply> = ReturnType<typeof createPendingReplies<Reply>>

type Waiting<Reply> = { userId: string; project: string; file?: string; resolve(reply: Reply): void }

/** What turns have asked the page down their streams; the replies come by requests of their own. */
export function createPendingReplies<Reply>() {
  const waiting = new Map<unknown, Waiting<Reply>>()
  const isOf = (userId: string, asker: Waiting<Reply>) =>
    asker.userId === userId && asker.project === projectNow()
  return {
    /** `ask` gets the id under which the reply is expected. There is no time limit. */
    async wait(
      asker: { userId: string; file?: string; signal: AbortSignal },
      ask: (callId: string) => unknown,
    ) {
      const callId = crypto.randomUUID()
      const { promise, resolve } = Promise.withResolvers<Reply>()
      waiting.set(callId, { userId: asker.userId, file: asker.file, project: projectNow(), resolve })
      try {
        await ask(callId)
        return await untilAborted(promise, asker.signal)
      } finally {
        waiting.delete(callId)
      }
    },
    deliver(userId: string, callId: unknown, reply: Reply) {
      const asker = waiting.get(callId)
      if (!asker) return 'unknown'
      if (!isOf(userId, asker)) return 'foreign'
      asker.resolve(reply)
      return 'delivered'
    },
    deliverToConversation(userId: string, file: string, reply: Reply) {
      for (const asker of waiting.values())
        if (asker.file === file && isOf(userId, asker)) asker.resolve(reply)
    },
  }
}
