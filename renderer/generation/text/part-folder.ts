/*
 * Builds the parts of one reply by changing its message in place. Words wait in `unwritten` until
 * `flush` puts them into their parts, either when the timer fires or at once when a block ends or
 * thinking closes. The same flush keeps the time of the open thinking part. `finish` comes last
 * and settles the message as a whole.
 */
import type {
  AgentChatMessage,
  AgentMessagePart,
  AgentTextPart,
  AgentThinkingPart,
} from '#contracts/agent/chat-message'
import type { AskUserQuestion } from '#contracts/agent/question'
import type { TextEvent, ToolEvent } from '#contracts/agent/turn-events'
import { failure } from '#contracts/errors'

const FLUSH_MS = 50

type WrittenPart = AgentTextPart | AgentThinkingPart

/** Folds the events of one reply into its parts. Words are gathered, so that the page isn't drawn for each. */
export function createPartFolder(message: AgentChatMessage) {
  message.parts ??= []
  // Read back after the default is set, so that a reactive message gives its reactive list and not
  // the plain array.
  const { parts } = message
  const unwritten = new Map<WrittenPart, string>()
  let timer: ReturnType<typeof setTimeout> | undefined
  /** The one part of thinking that is being timed. */
  let thinking: { part: AgentThinkingPart; since: number; before: number } | undefined

  function flush() {
    clearTimeout(timer)
    timer = undefined
    for (const [part, content] of unwritten) part.content = content
    unwritten.clear()
    // Counted from the start each time, so extra flushes add nothing: 2 s before and 1500 ms since
    // give 3.5.
    if (thinking) thinking.part.duration = thinking.before + (Date.now() - thinking.since) / 1000
  }

  function closeThinking() {
    if (!thinking) return
    // Must run while `thinking` is still set, or the final duration would be lost.
    flush()
    thinking.part.collapsed = true
    thinking = undefined
  }

  /** As a reactive list has it. */
  const add = <Part extends AgentMessagePart>(part: Part) => parts[parts.push(part) - 1] as Part
  const toolParts = () => parts.filter(part => part.type === 'tool')

  return {
    write({ type, blockId: id, content, delta = '', done }: TextEvent) {
      const part =
        parts.find((known): known is WrittenPart => known.id === id) ??
        add<WrittenPart>({ id, type, content: '' })
      if (part.type === 'text') closeThinking()
      else if (!done && thinking?.part !== part) {
        closeThinking()
        thinking = { part, since: Date.now(), before: part.duration ?? 0 }
        part.collapsed = false
      }
      // Waiting words come before the part's own content, which lacks the deltas gathered since
      // the last flush.
      unwritten.set(part, content ?? (unwritten.get(part) ?? part.content) + delta)
      // A running timer isn't restarted, so a steady stream can't put off the flush.
      if (!done) return void (timer ??= setTimeout(flush, FLUSH_MS))
      if (thinking?.part === part) closeThinking()
      flush()
    },

    useTool({ blockId: id, tool }: ToolEvent) {
      const known = toolParts().find(part => part.id === id)
      if (known) return void Object.assign(known.tool, tool)
      closeThinking()
      add({ id, type: 'tool', tool: { ...tool } })
    },

    ask({ toolCallId, callId, title, question, options, fields }: AskUserQuestion) {
      const asking = toolParts().find(({ tool }) => tool.id === toolCallId)
      if (!asking) throw failure('提问缺少对应的工具调用')
      asking.tool.question = { callId, title, question, options, fields }
    },

    finish() {
      closeThinking()
      flush()
      message.content = parts.flatMap(part => (part.type === 'text' ? part.content : [])).join('\n\n')
      message.streaming = false
      for (const { tool } of toolParts()) if (tool.status === 'running') tool.status = 'interrupted'
    },
  }
}
