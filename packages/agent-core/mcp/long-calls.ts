import { setTimeout as delay } from 'node:timers/promises'
import { LRUCache } from 'lru-cache'
import { failure } from '#contracts/errors'
import type { CallPlace } from './known-places.ts'
import type { McpOptions } from './mcp-options.ts'

export type LongCalls = ReturnType<typeof createLongCalls>

type LongCall = {
  owner: string
  result: Promise<unknown>
  /** None while it waits for its turn. */
  place: () => CallPlace | undefined
  stop(reason: unknown): void
}

const ASK_MS = 20_000

/** Calls that have outlived their request. They go on, and their agent asks for what became of them. */
export function createLongCalls({ owner, answerWithin }: Pick<McpOptions, 'owner' | 'answerWithin'>) {
  const calls = new LRUCache<string, LongCall>({ max: 100 })

  return {
    /** The result, or in good time word of where to ask for it. `outlived` is called before that word is given. */
    async answer(
      result: Promise<unknown>,
      { outlived, ...call }: Pick<LongCall, 'place' | 'stop'> & { outlived: () => void },
    ) {
      const soon = await inTime(result, answerWithin())
      if (soon) return soon.result
      const callId = crypto.randomUUID()
      calls.set(callId, { owner: owner(), result, ...call })
      result.catch(() => {}) // whoever asks hears of it
      outlived()
      return { status: 'running', callId, next: 'getCallResult' }
    },

    /** The call's own answer as soon as there is one. `place` becomes where the call has worked. */
    async ask(callId: string, wantsStop: boolean, place: CallPlace) {
      const call = calls.get(callId)
      if (call?.owner !== owner()) throw failure('调用不存在，或已过期', 404)
      if (wantsStop) call.stop(failure('MCP 调用已取消', 499))
      try {
        const ended = await inTime(call.result, ASK_MS)
        return ended ? ended.result : { status: 'running', callId }
      } finally {
        const { project, canvasId } = call.place() ?? place
        Object.assign(place, { project, canvasId })
      }
    },
  }
}

/** The result as a member, as it may be none. */
async function inTime(result: Promise<unknown>, limit: number) {
  const over = new AbortController()
  try {
    return await Promise.race([
      result.then(result => ({ result })),
      delay(limit, undefined, { ref: false, signal: over.signal }),
    ])
  } finally {
    over.abort()
  }
}
