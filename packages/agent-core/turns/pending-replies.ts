import { untilAborted } from '#contracts/until-aborted'
import { projectNow } from '#runtime-core/http/request-project'

export type PendingReplies<Reply> = ReturnType<typeof createPendingReplies<Reply>>

type Waiting<Reply> = { project: string; file?: string; resolve(reply: Reply): void }

/** What turns have asked the page down their streams; the replies come by requests of their own. */
export function createPendingReplies<Reply>() {
  const waiting = new Map<unknown, Waiting<Reply>>()
  const isOf = (asker: Waiting<Reply>) => asker.project === projectNow()
  return {
    /** `ask` gets the id under which the reply is expected. There is no time limit. */
    async wait(asker: { file?: string; signal: AbortSignal }, ask: (callId: string) => unknown) {
      const callId = crypto.randomUUID()
      const { promise, resolve } = Promise.withResolvers<Reply>()
      waiting.set(callId, { file: asker.file, project: projectNow(), resolve })
      try {
        await ask(callId)
        return await untilAborted(promise, asker.signal)
      } finally {
        waiting.delete(callId)
      }
    },
    deliver(callId: unknown, reply: Reply) {
      const asker = waiting.get(callId)
      if (!asker) return 'unknown'
      if (!isOf(asker)) return 'foreign'
      asker.resolve(reply)
      return 'delivered'
    },
    deliverToConversation(file: string, reply: Reply) {
      for (const asker of waiting.values()) if (asker.file === file && isOf(asker)) asker.resolve(reply)
    },
  }
}
