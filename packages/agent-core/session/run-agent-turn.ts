import type { ImageContent } from '@earendil-works/pi-ai'
import type { AgentSession } from '@earendil-works/pi-coding-agent'
import { textOf } from '#agent-core/message-text'
import type { AgentChatMessage } from '#contracts/agent/chat-message'
import type { ContextUsage } from '#contracts/agent/conversation-view'
import type { AgentTurnEvent } from '#contracts/agent/turn-events'
import { failure } from '#contracts/errors'
import { dumpContext, logContextBudget, probeCompaction } from './context-probe.ts'
import { noteUserMessage, openSession, type SessionOptions } from './open-session.ts'
import { createTurnReport, type TurnOutcome } from './turn-report.ts'

/** How others reach a turn while it runs. */
export type TurnControl = {
  /** Tells the model what a sub-agent has done, once for each id, without asking it anything. */
  notify(update: { id: string; file: string; content: string }): Promise<void>
  /** Fails with 409 when the turn is over. */
  steer(message: AgentChatMessage, text: string): Promise<void>
}

export type TurnOptions = SessionOptions & {
  /** With `compactOnly`, the instructions for the summary. */
  prompt: string
  images?: ImageContent[]
  compactOnly?: boolean
  userMessage?: AgentChatMessage
  signal: AbortSignal
  send(event: AgentTurnEvent): void
  /** Before the prompt, and with nothing at the end. */
  onReady?(control?: TurnControl): unknown
  onSteeringApplied?(message: AgentChatMessage, textSoFar: string): void
  /** What is still to be done, if anything; the model gets one more pass for it. */
  completionCheck?(): string | undefined
}

export type TurnResult = TurnOutcome & { seeded: boolean; contextUsage?: ContextUsage; sessionFile?: string }

/** One turn of a model with its tools. A model that fails is a result, not a failure. */
export async function runAgentTurn(options: TurnOptions): Promise<TurnResult> {
  const { prompt, images, signal, send, userMessage, onReady } = options
  const { session, seeded } = await openSession(options)
  const abort = () => {
    console.log('[agent] abort → session.abort()')
    session.abort().catch(() => {}) // the turn's own end tells how it went
  }
  let started = false
  try {
    logContextBudget(session)
    const endProbe = probeCompaction(session)
    const { outcome, take } = createTurnReport({
      send,
      signal,
      contextUsage: () => session.getContextUsage(),
    })
    session.subscribe(take)
    signal.addEventListener('abort', abort)
    if (userMessage) noteUserMessage(session.sessionManager, userMessage)
    const isOver = () => signal.aborted || (started && session.isIdle)
    const applied = (message: AgentChatMessage) => options.onSteeringApplied?.(message, outcome.text)
    await onReady?.({ notify: createNotifier(session), steer: createSteering(session, isOver, applied) })

    const ask = async (text: string, pictures?: ImageContent[]) => {
      if (signal.aborted) throw new DOMException('已停止生成', 'AbortError')
      started = true
      // an abort finds nothing to stop until the run has begun
      const stopIfLate = session.subscribe(
        ({ type }) => void (type === 'agent_start' && signal.aborted && abort()),
      )
      const asking = options.compactOnly
        ? session.compact(text || undefined)
        : session.prompt(text, { images: pictures, expandPromptTemplates: false })
      await asking.finally(stopIfLate)
    }
    await ask(prompt, images)
    const unfinished = outcome.reason === 'done' && !signal.aborted && options.completionCheck?.()
    if (unfinished) {
      send({ type: 'status', message: '正在检查修改结果并补全草稿…' })
      await ask(unfinished)
    }

    // stopped in a tool or between two attempts, its last reply knows nothing of that
    const reason = signal.aborted ? 'aborted' : outcome.reason
    endProbe?.(reason)
    dumpContext(session)
    return {
      ...outcome,
      reason,
      seeded,
      contextUsage: session.getContextUsage(),
      sessionFile: session.sessionFile,
    }
  } finally {
    signal.removeEventListener('abort', abort)
    session.dispose()
    await onReady?.()
  }
}

const SUB_AGENT_UPDATE = 'quorvexSubAgentUpdate'

function createNotifier(session: AgentSession): TurnControl['notify'] {
  const told = new Set(
    session.sessionManager
      .getBranch()
      .flatMap(entry =>
        entry.type === 'custom_message' && entry.customType === SUB_AGENT_UPDATE
          ? (entry.details as { id: string }).id
          : [],
      ),
  )
  return async ({ id, file, content }) => {
    if (!id || told.has(id)) return
    told.add(id)
    try {
      const message = { customType: SUB_AGENT_UPDATE, content, display: true, details: { id, file } }
      await session.sendCustomMessage(message, { triggerTurn: false })
    } catch (error) {
      told.delete(id)
      throw error
    }
  }
}

/** The session takes only texts, so a message is known again by its text when the model receives it. */
function createSteering(
  session: AgentSession,
  isOver: () => boolean,
  onApplied: (message: AgentChatMessage) => void,
): TurnControl['steer'] {
  const waiting = new Map<AgentChatMessage, string>()
  let prompted = false
  session.subscribe(event => {
    if (event.type !== 'message_start' || event.message.role !== 'user') return
    // the prompt comes first, and may have the same words
    if (!prompted) return void (prompted = true)
    const received = textOf(event.message.content, '')
    const [message] = [...waiting].find(([, text]) => text === received) ?? []
    if (!message) return
    waiting.delete(message)
    noteUserMessage(session.sessionManager, message)
    onApplied(message)
  })
  return async (message, text) => {
    if (isOver()) throw failure('当前任务已结束，补充尚未发送', 409)
    waiting.set(message, text)
    await session.steer(text).catch(error => {
      waiting.delete(message)
      throw error
    })
  }
}
