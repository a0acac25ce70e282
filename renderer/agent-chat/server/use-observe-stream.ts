import { applyImmutable, type Op } from '@earendil-works/chord/delta'
import { onScopeDispose, readonly, ref, watch } from 'vue'
import type { AgentConversationView, ConversationObserveEvent } from '#contracts/agent/conversation-view'
import { failure, statusOf } from '#contracts/errors'
import { pause } from '#contracts/pause'
import { readJsonLines, withStreamSlot } from '#renderer/requests'
import type { AgentClient } from './agent-client.ts'

export type ObserveOptions = {
  client: Pick<AgentClient, 'observe'>
  file: () => string
  /** Somebody looks at the conversation, or waits for it. */
  wanted: () => boolean
  /** Only a durable conversation has a stream. An older one becomes durable with its next message. */
  durable: () => boolean
  onView: (view: AgentConversationView) => void
}

const FIRST_DELAY = 500
const LONGEST_DELAY = 5000

export const disconnected = () => failure('对话连接已断开，请重新连接后再发送', 409)

/** Keeps the conversation's stream open for as long as it is wanted. Every connection begins with a whole view. */
export function useObserveStream({ client, file, wanted, durable, onView }: ObserveOptions) {
  const reconnecting = ref(false)
  let loop: AbortController | undefined
  /** The id of the present connection, once the server knows it. Absent between two attempts. */
  let observer: Promise<string> | undefined

  function followConversation() {
    if (loop || !file() || !wanted()) return
    loop = new AbortController()
    void keepConnected(loop.signal)
  }

  function leave() {
    loop?.abort(disconnected())
    loop = observer = undefined
    reconnecting.value = false
  }

  async function keepConnected(signal: AbortSignal) {
    for (let delay = FIRST_DELAY; !signal.aborted; delay = Math.min(2 * delay, LONGEST_DELAY)) {
      const known = Promise.withResolvers<string>()
      observer = known.promise
      observer.catch(() => undefined) // it only concerns who waits for it
      try {
        await withStreamSlot(
          async () => {
            const id = crypto.randomUUID()
            const body = await client.observe(file(), id, signal)
            known.resolve(id)
            for await (const view of readViews(body, signal)) {
              signal.throwIfAborted()
              onView(view)
              reconnecting.value = false
              delay = FIRST_DELAY
            }
          },
          signal,
          'listening',
        )
      } catch (error) {
        const signedOut = statusOf(error) === 401
        known.reject(signedOut ? error : disconnected())
        if (signal.aborted) return
        if (signedOut) return leave() // asking again changes nothing
        console.warn('Agent 状态连接正在恢复', error)
      }
      if (signal.aborted) return
      observer = undefined
      reconnecting.value = true
      await pause(delay)
    }
  }

  /** A message is only taken from a sender who will see what becomes of it. */
  async function waitForObserver(signal: AbortSignal) {
    signal.throwIfAborted()
    followConversation()
    if (!observer) throw disconnected()
    const cancelled = new Promise<never>((_, reject) => (signal.onabort = () => reject(signal.reason)))
    return Promise.race([observer, cancelled])
  }

  watch([wanted, durable], () => (wanted() ? durable() && followConversation() : leave()), {
    immediate: true,
  })
  onScopeDispose(leave)

  return { reconnecting: readonly(reconnecting), followConversation, waitForObserver }
}

/** What no operation touches stays the same object, so that only what has changed is drawn again. */
const applyConversationPatch = (view: AgentConversationView | undefined, ops: readonly unknown[]) =>
  applyImmutable(view, ops as readonly Op[])

async function* readViews(body: NonNullable<Response['body']>, signal: AbortSignal) {
  let view: AgentConversationView | undefined
  for await (const event of readJsonLines<ConversationObserveEvent>(body, signal)) {
    if (event.type === 'snapshot') yield (view = event.conversation)
    else if (event.type === 'patch') yield (view = applyConversationPatch(view, event.ops))
  }
}
