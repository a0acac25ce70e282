import type { AgentToolCall } from '#contracts/agent/chat-message'
import { isRecord, parseJson, recordOf, trimmed, type JsonRecord } from '#contracts/json'

export type ToolCallContents = {
  args: JsonRecord
  result: JsonRecord
  /** The result, or the summary that it wraps. */
  payload: JsonRecord
  /** The result as a person reads it. */
  text: string
  /** What a tool on the device said, word for word; absent for all others. */
  told?: string
}

const known = new WeakMap<AgentToolCall, ToolCallContents>()

/** What a call was given and gave back. A call that changes is a new object, so each is parsed once. */
export function readToolCall(tool: AgentToolCall) {
  let contents = known.get(tool)
  if (!contents) {
    const whole = typeof tool.result === 'string' ? withoutHarness(tool.result) : ''
    const wrapper = asRecord(whole || tool.result)
    const told =
      wrapper.tool === tool.name && typeof wrapper.content === 'string' ? wrapper.content : undefined
    const text = told ?? whole
    const result = told === undefined ? wrapper : asRecord(told)
    const summary = isRecord(result.summary) && result.summary.content
    const payload = typeof summary === 'string' ? asRecord(summary) : result
    known.set(tool, (contents = { args: asRecord(tool.args), result, payload, text, told }))
  }
  return contents
}

/** The runtime tells the model why a call failed in a pair of tags at the end. */
const withoutHarness = (text: string) =>
  text.replace(/<harness>\s*(?:\[error\])?([^]*)<\/harness>\s*$/i, (_, inner: string) => inner.trim())

/** The record that a text holds; an empty one for plain words, or for a result that was cut short. */
export const asRecord = (given: unknown) => recordOf(typeof given === 'string' ? parseJson(given) : given)

/** Why a call failed, where its result says so in words. */
export function failureWords(tool: AgentToolCall) {
  const { result, text } = readToolCall(tool)
  return trimmed(result.message) || trimmed(result.error) || plainWords(text).trim()
}

export const plainWords = (text: string) => (/^\s*[[{]/.test(text) ? '' : text)
