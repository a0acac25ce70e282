/*
 * Translates a session's event stream into page events while adding up text, token counts and the
 * way the turn ended. The events go one by one through a table of handlers that share the outcome,
 * a counter of assistant replies and a map from tool calls to blocks. Order matters: a reply's
 * start must arrive before its parts, and a call's streamed part before its execution, or the
 * block ids won't match. The outcome is a live object that the caller may read during the turn.
 */
import type { AssistantMessage, AssistantMessageEvent, Usage } from '@earendil-works/pi-ai'
import type { AgentSessionEvent } from '@earendil-works/pi-coding-agent'
import { textOf } from '#agent-core/message-text'
import { addTokens, NO_TOKENS } from '#agent-core/token-counts'
import type { CompactionRecord, ContextUsage, TokenCounts } from '#contracts/agent/conversation-view'
import type { ToolOutput } from '#contracts/agent/tool-definition'
import type { AgentTurnEvent, ToolEvent } from '#contracts/agent/turn-events'

/** What a turn has come to so far. Its last reply decides the `reason`. */
export type TurnOutcome = {
  text: string
  stats: TokenCounts
  reason: 'done' | 'aborted' | 'error' | 'length'
  failureMessage?: string
  /**
   * Each finished compaction replaces the one before it.
   */
  lastCompaction?: CompactionRecord
}

type ReportOptions = {
  send(event: AgentTurnEvent): void
  signal: AbortSignal
  /**
   * A function, because the value is asked for anew when a compaction ends.
   */
  contextUsage(): ContextUsage | undefined
}

type Handlers = {
  [Type in AgentSessionEvent['type']]?: (event: Extract<AgentSessionEvent, { type: Type }>) => void
}

export const NOTHING_TO_COMPACT = /Already compacted|Nothing to compact/i

/** Of a tool's result in an event or a stored message. */
export const STEP_RESULT_LENGTH = 4000

/** Turns what a session tells into the few events that a page knows, and keeps the turn's outcome. */
export function createTurnReport({ send, signal, contextUsage }: ReportOptions) {
  const outcome: TurnOutcome = { text: '', stats: NO_TOKENS, reason: 'done' }
  // From a tool call's id to the block it was streamed in. Execution events carry only the call
  // id, and through this map they update the block already on the page.
  const blocksOfCalls = new Map<string, string>()
  let replies = 0

  // Content indexes start again at 0 in each reply, so the reply number keeps blocks apart: the
  // third part of the second reply is `2:2`.
  const blockAt = (index: number) => `${replies}:${index}`
  const spend = (usage?: Usage) => void (outcome.stats = addTokens(outcome.stats, usage))
  // A call that was never streamed has no entry, and its own id serves as the block id.
  const tellTool = (tool: ToolEvent['tool']) =>
    send({ type: 'tool', blockId: blocksOfCalls.get(tool.id) ?? tool.id, tool })
  const retrying =
    (source: 'model' | 'compaction') =>
    ({ attempt, maxAttempts, delayMs }: { attempt: number; maxAttempts: number; delayMs: number }) =>
      send({ type: 'retry', active: true, source, attempt, maxAttempts, delayMs })

  function tellGrowth(event: AssistantMessageEvent) {
    // Events about the reply as a whole have no index and belong to no block.
    if (!('contentIndex' in event)) return
    const blockId = blockAt(event.contentIndex)
    const part = event.partial.content[event.contentIndex]
    // Growing arguments aren't sent; the page gets them at the start and the end of the call.
    if (event.type === 'toolcall_delta') return
    if (event.type === 'toolcall_start' || event.type === 'toolcall_end') {
      if (part?.type !== 'toolCall') return
      blocksOfCalls.set(part.id, blockId)
      return tellTool({ id: part.id, name: part.name, args: part.arguments, status: 'running' })
    }
    // What is left are text and thinking events. One with a `delta` adds to the block, one with
    // `content` closes it with the full text, and one with neither opens it. Redacted thinking
    // shows its placeholder text at the opening.
    const type = event.type.startsWith('text') ? 'text' : 'thinking'
    if ('delta' in event) send({ type, blockId, delta: event.delta })
    else if ('content' in event) send({ type, blockId, content: event.content, done: true })
    else send({ type, blockId, content: part?.type === 'thinking' && part.redacted ? part.thinking : '' })
  }

  // Sends the finished text and thinking blocks once more in full, under the ids used while
  // streaming, so the page ends up with the final content even if deltas were missed.
  function endReply({ content, usage, stopReason, errorMessage }: AssistantMessage) {
    spend(usage)
    for (const [index, part] of content.entries()) {
      // Skipped inside the loop, not filtered out before it, so that `index` still counts tool
      // calls and the block ids stay the same as in `tellGrowth`.
      if (part.type === 'toolCall') continue
      // Text of all replies is joined without a separator: "a" and then "b" gives "ab".
      if (part.type === 'text') outcome.text += part.text
      send({
        type: part.type,
        blockId: blockAt(index),
        content: part.type === 'text' ? part.text : part.thinking,
        done: true,
      })
    }
    const failed = stopReason === 'error' || stopReason === 'aborted'
    // Set anew by each reply, so a retry that succeeds clears the message of the failed attempt,
    // just as it resets the reason.
    outcome.failureMessage = failed ? errorMessage?.slice(0, 500) : undefined
    if (outcome.failureMessage) console.warn(`[agent] 模型调用失败: ${outcome.failureMessage}`)
    // only our own signal stops a turn; whatever else breaks it off is a failure
    if (failed) outcome.reason = signal.aborted ? 'aborted' : 'error'
    else outcome.reason = stopReason === 'length' ? 'length' : 'done'
  }

  const handlers: Handlers = {
    // Counted before any part arrives, so the first reply has number 1.
    message_start: ({ message }) => void (message.role === 'assistant' && replies++),
    message_update: ({ assistantMessageEvent }) => tellGrowth(assistantMessageEvent),
    message_end({ message }) {
      if (message.role === 'assistant') endReply(message)
      // A tool may have spent tokens of its own, and they count towards the turn.
      if (message.role === 'toolResult') spend(message.usage)
    },
    tool_execution_start: ({ toolCallId: id, toolName: name, args }) =>
      tellTool({ id, name, args, status: 'running' }),
    tool_execution_update: ({ toolCallId: id, toolName: name, partialResult }) =>
      tellTool({ id, name, status: 'running', result: stepResult(partialResult) }),
    tool_execution_end: ({ toolCallId: id, toolName: name, result, isError }) =>
      tellTool({ id, name, status: isError ? 'error' : 'success', result: stepResult(result) }),
    compaction_start: ({ reason }) => send({ type: 'compaction', active: true, reason }),
    compaction_end({ reason, result, aborted, willRetry, errorMessage = '' }) {
      spend(result?.usage)
      // Having nothing to compact is reported as an error message but isn't treated as a failure:
      // no warning, and status `skipped`.
      const skipped = NOTHING_TO_COMPACT.test(errorMessage)
      if (errorMessage && !skipped) console.warn(`[agent] 上下文压缩失败: ${errorMessage.slice(0, 500)}`)
      // The first match decides the status. A result means `completed`; without one, `skipped`
      // goes before `stopped`, and `failed` is what remains. An abort with no error message thus
      // gives `stopped`.
      outcome.lastCompaction = {
        status: result ? 'completed' : skipped ? 'skipped' : aborted ? 'stopped' : 'failed',
        reason,
        tokensBefore: result?.tokensBefore,
        tokensAfter: result?.estimatedTokensAfter,
        createdAt: new Date().toISOString(),
      }
      send({
        type: 'compaction',
        active: false,
        ...outcome.lastCompaction,
        willRetry,
        contextUsage: contextUsage(),
      })
    },
    auto_retry_start: retrying('model'),
    auto_retry_end: () => send({ type: 'retry', active: false, source: 'model' }),
    summarization_retry_scheduled: retrying('compaction'),
    summarization_retry_finished: () => send({ type: 'retry', active: false, source: 'compaction' }),
  }

  // Event types without a handler are ignored. The cast is needed because TypeScript can't tell
  // that the handler found by `event.type` takes this very event.
  return { outcome, take: (event: AgentSessionEvent) => handlers[event.type]?.(event as never) }
}

/** What the chat shows of a tool's result. */
export function stepResult({ content = [], details }: Partial<ToolOutput> = {}) {
  // A summary goes before the content, even an empty one, since `??` passes over only null and
  // undefined.
  const text = details?.publicSummary ?? textOf(content, '\n')
  return text.slice(0, STEP_RESULT_LENGTH)
}
