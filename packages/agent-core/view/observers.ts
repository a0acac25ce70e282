import { isUuidShaped } from '#contracts/agent/conversation-ids'
import { failure } from '#contracts/errors'

export type Observers = ReturnType<typeof createObservers>

const disconnected = () => failure('对话连接已断开，请重新连接后再发送', 409)

/** Who is watching which conversation. Only somebody who will see the effect may send to it. */
export function createObservers() {
  const watching = new Map<string, AbortSignal>()
  const keyOf = (conversationId: number, observerId: unknown) => JSON.stringify([conversationId, observerId])
  return {
    /** Counts until it is disposed of or its signal ends. Without an id, one may only watch. */
    add(conversationId: number, observerId: string, signal: AbortSignal): Disposable | undefined {
      if (!observerId) return
      const key = keyOf(conversationId, observerId)
      if (!isUuidShaped(observerId) || watching.has(key)) throw disconnected()
      watching.set(key, signal)
      return { [Symbol.dispose]: () => void watching.delete(key) }
    },
    assertWatching(conversationId: number, observerId: unknown) {
      if (watching.get(keyOf(conversationId, observerId))?.aborted !== false) throw disconnected()
    },
  }
}
