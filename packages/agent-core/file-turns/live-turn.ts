import { renderChatMessage } from '#agent-core/prompts/chat-message-text'
import type { TurnControl } from '#agent-core/session/run-agent-turn'
import type { StoredConversation } from '#agent-core/single-file/stored-conversation'
import type { AgentChatMessage } from '#contracts/agent/chat-message'
import { failure } from '#contracts/errors'
import { createQueue } from '#contracts/in-turn'
import type { TurnTranscript } from './turn-transcript.ts'

/** `pending`: stored. `queued`: handed to the model. `applied`: the model has taken it in. */
export type SupplementaryInput = { message: AgentChatMessage; status: 'pending' | 'queued' | 'applied' }

type Change = (stored: StoredConversation) => void

type LiveTurnOptions = {
  transcript: TurnTranscript
  /** What an earlier turn didn't take in. */
  waiting: AgentChatMessage[]
  update(change: Change): Promise<StoredConversation>
  answerQuestions(answer: string): void
}

/** The running turn of a single-file conversation, as other requests reach it. */
export class LiveAgentTurn {
  /** While its model can be reached. */
  control?: TurnControl
  closed = false
  readonly inputs: Map<string, SupplementaryInput>
  /** Settled by whoever runs the turn, after its last write. */
  readonly end = Promise.withResolvers<void>()
  readonly #options: LiveTurnOptions
  readonly #stopping = new AbortController()
  readonly #writing = createQueue()

  constructor(options: LiveTurnOptions) {
    this.#options = options
    this.inputs = new Map(
      options.waiting.map(message => [message.entryId ?? message.id, { message, status: 'pending' }]),
    )
  }

  get stopped() {
    return this.#stopping.signal
  }

  get unapplied() {
    return [...this.inputs.values()].filter(({ status }) => status !== 'applied')
  }

  abort() {
    this.#stopping.abort(failure('本轮已停止', 409))
  }

  /** In the order in which they were asked for, so that no earlier state replaces a later one. */
  write(change: Change) {
    return this.#writing(() => this.#options.update(change))
  }

  /** Writes the messages and the waiting inputs. */
  save(ending?: Parameters<TurnTranscript['messages']>[0], more?: Change) {
    return this.write(stored => {
      stored.messages = this.#options.transcript.messages(ending)
      stored.pendingInputs = this.unapplied.map(({ message }) => message)
      more?.(stored)
    })
  }

  async persist() {
    if (!this.closed) await this.save()
  }

  async deliver(input: SupplementaryInput) {
    if (input.status !== 'pending' || !this.control) return
    input.status = 'queued'
    try {
      await this.control.steer(input.message, renderChatMessage(input.message))
    } catch (error) {
      input.status = 'pending'
      throw error
    }
    this.answerFromQueue()
  }

  /** What the user writes while a question waits is its answer. */
  answerFromQueue() {
    const queued = this.unapplied.findLast(({ status }) => status === 'queued')
    if (queued) this.#options.answerQuestions(renderChatMessage(queued.message))
  }
}
