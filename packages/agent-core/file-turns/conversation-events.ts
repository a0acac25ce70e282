import { openLineStream } from '#agent-core/line-stream'
import type { AgentTurnEvent } from '#contracts/agent/turn-events'
import { createQueue } from '#contracts/in-turn'
import type { FileTurnContext } from './file-turn-context.ts'

/** A conversation's stream: the end of a compaction is in the file before the page hears of it. */
export function conversationEvents({ conversationFiles, call }: FileTurnContext, file: string) {
  const stream = openLineStream<AgentTurnEvent>(call.response)
  const inTurn = createQueue()
  async function pass(event: AgentTurnEvent) {
    if (event.type === 'compaction' && !event.active && event.status !== 'skipped') {
      const { status = 'failed', reason, tokensBefore, tokensAfter, createdAt, contextUsage } = event
      await conversationFiles
        .update(file, stored => {
          stored.lastCompaction = { status, reason, tokensBefore, tokensAfter, createdAt }
          stored.contextUsage = contextUsage ?? stored.contextUsage
        })
        .catch(() => {}) // the turn's last write fails in the same way, and says so
    }
    stream.send(event)
  }
  return {
    send: (event: AgentTurnEvent) => void inTurn(() => pass(event)),
    [Symbol.asyncDispose]: () => inTurn(async () => stream[Symbol.dispose]()),
  }
}
