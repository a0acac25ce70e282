import { hash } from 'node:crypto'
import type { AssistantMessage, Models } from '@earendil-works/pi-ai'
import {
  type CompactionSettings,
  DEFAULT_COMPACTION_POLICY,
  type LiveState,
} from '@earendil-works/pi-durable'
import { textOf } from '#agent-core/message-text'
import { addTokens, NO_TOKENS } from '#agent-core/token-counts'
import { KEPT_CONTEXT_TOKENS } from '#contracts/agent/conversation-view'
import { TEXT_MODEL_FAILURES, textModelFailureCopy } from '#contracts/models/text-model-errors'

/** How the library asks for a summary: with the conversation as text, then what is wanted of it. */
const REQUEST = /^<conversation>\n([^]*)\n<\/conversation>([^]*)$/
/** Between English and Chinese: a piece that turns out to be too long is halved. */
const BYTES_PER_TOKEN = 3.5
/** A model that can't even read so much would be asked hundreds of times. */
const SHORTEST_PIECE = 10_000
const MOST_REMEMBERED = 50

/**
 * A conversation may be longer than its model can read, as after a change to a smaller one. It is then summarized in
 * pieces, each together with the summary of all that was before it. The library calls `completeSimple` for summaries only.
 */
export function summarizeInPieces<Runtime extends Models>(models: Runtime) {
  const complete = models.completeSimple.bind(models)
  /** None is paid for twice: after a failure, and where a turn needs the one that is being made in the background. */
  const summaries = new Map<string, Promise<AssistantMessage>>()

  function once(key: string, ask: () => Promise<AssistantMessage>) {
    const known = summaries.get(key)
    if (known) return known
    const answer = ask()
    const forget = () => summaries.delete(key)
    answer.then(said => summaryIn(said) || forget(), forget)
    summaries.set(key, answer)
    if (summaries.size > MOST_REMEMBERED) summaries.delete(summaries.keys().next().value!)
    return answer
  }

  models.completeSimple = async (model, context, options) => {
    const request = context.messages.at(-1)!
    const [, conversation, wish] = REQUEST.exec(textOf(request.content as string)) ?? []
    if (!conversation) return complete(model, context, options)

    let spent = NO_TOKENS
    async function ask(text: string) {
      const content = `<conversation>\n${text}\n</conversation>${wish}`
      const messages = [...context.messages.slice(0, -1), { ...request, content } as typeof request]
      const answer = await complete(model, { ...context, messages }, options)
      spent = addTokens(spent, answer.usage)
      return answer
    }

    const { provider, id, contextWindow } = model
    let room = BYTES_PER_TOKEN * Math.max(contextWindow - (options?.maxTokens ?? 0), contextWindow / 2)
    let [told, rest] = ['', conversation]
    for (;;) {
      const piece = beginning(rest, Math.max(room - Buffer.byteLength(told), room / 4))
      const text = told + piece
      const answer = await once(hash('sha256', JSON.stringify([provider, id, text])), () => ask(text))
      if (isTooLong(answer) && piece.length > SHORTEST_PIECE) {
        room = Buffer.byteLength(text) / 2
        continue
      }
      const summary = summaryIn(answer)
      if (!summary || piece === rest) {
        const { total: totalTokens, ...tokens } = spent
        return { ...answer, usage: { ...answer.usage, ...tokens, totalTokens } }
      }
      told = `[Earlier summary]: ${summary}\n\n`
      rest = rest.slice(piece.length)
    }
  }
  return models
}

const summaryIn = ({ stopReason, content }: AssistantMessage) =>
  stopReason === 'stop' ? textOf(content).trim() : ''

export const isTooLong = ({ stopReason, errorMessage }: AssistantMessage) =>
  stopReason === 'error' && speaksOfLength(errorMessage)

const speaksOfLength = (error?: string) => textModelFailureCopy(error) === TEXT_MODEL_FAILURES.tooLong

/** As much of a text as has room, up to the end of a message where there is one. */
function beginning(text: string, bytes: number) {
  const decoder = new TextDecoder('utf-8', { ignoreBOM: true })
  // a character that is cut in two is left out
  const fitting = decoder.decode(Buffer.from(text).subarray(0, bytes), { stream: true })
  const end = fitting.length < text.length ? fitting.lastIndexOf('\n\n[') : -1
  return end > fitting.length / 2 ? fitting.slice(0, end) : fitting
}

/** What stays as it was said after a model has refused the length: nobody may know how much it reads. */
export const SHORT_REST: CompactionSettings = { keepRecentTokens: KEPT_CONTEXT_TOKENS / 8 }

/**
 * When a conversation is summarized, and how much of it stays as it was said. In Chinese that is three times what the
 * library counts. After a turn that was too long all the same, only the newest message stays.
 */
export function compactionFor(live: LiveState | undefined, contextWindow: number): CompactionSettings {
  const share = Math.floor(contextWindow / 8)
  return {
    // room for the answer: a small window with the usual amount is full of instructions and tools alone
    reserveTokens: Math.min(DEFAULT_COMPACTION_POLICY.reserveTokens, 2 * share),
    backgroundTokens: Math.min(DEFAULT_COMPACTION_POLICY.backgroundTokens, share),
    keepRecentTokens: speaksOfLength(live?.runFailure?.detail) ? 1 : Math.min(KEPT_CONTEXT_TOKENS, share),
  }
}
