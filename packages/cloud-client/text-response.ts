/*
 * Takes the answer text out of a completion's body and judges whether the completion ended
 * properly. Both exports read the body in one shape after another until one gives text. Failure is
 * then judged by the protocol that was asked for, and incompleteness by the shape that was found.
 */
import { failure } from '#contracts/errors'
import { recordOf, recordsOf, type JsonRecord } from '#contracts/json'
import type { ProviderProtocol } from '#contracts/models/text-models'

/** The answer in a finished completion; empty where there is none. */
export const completionText = (body: JsonRecord, protocol: ProviderProtocol = 'openai-completions') =>
  answerIn(body, protocol).text

/** Fails unless the completion ended normally or at its output limit. The failure keeps what did arrive. */
export function assertCompletionTerminal(
  body: JsonRecord,
  protocol: ProviderProtocol = 'openai-completions',
  upstreamStatus = 200,
) {
  const { shape, text } = answerIn(body, protocol)
  const failed = failureOf(body, protocol)
  // A failure wins over incompleteness: a body with status 'failed' is reported as provider_error,
  // not as nonterminal_response.
  const reason = failed ?? incompletenessOf(body, shape)
  if (!reason) return
  throw failure(
    failed ? '文本模型报告生成未完成，未作为成功结果提交' : '文本响应尚未确认完整结束，未作为成功结果提交',
    502,
    {
      code: failed ? 'TEXT_COMPLETION_FAILED' : 'TEXT_COMPLETION_INCOMPLETE',
      upstreamStatus,
      usage: body.usage ?? body.usageMetadata ?? null,
      partialText: text,
      completionState: failed ? 'failed' : 'incomplete',
      completionReason: reason,
      completionProtocol: shape,
    },
  )
}

const firstOf = (list: unknown) => recordsOf(list)[0] ?? {}
const joined = (parts: unknown) =>
  recordsOf(parts)
    .map(({ text }) => (typeof text === 'string' ? text : ''))
    .join('')

/**
 * Each reader may get a body of another shape and must then give an empty string, not throw, so
 * that the next shape is tried.
 */
const readers = {
  'openai-completions'({ choices }: JsonRecord) {
    const { content } = recordOf(firstOf(choices).message)
    return typeof content === 'string' ? content : joined(content)
  },
  'openai-responses': ({ output_text: whole, output }: JsonRecord) =>
    typeof whole === 'string' && whole.trim()
      ? whole
      : joined(recordsOf(output).flatMap(({ content }) => recordsOf(content))),
  'anthropic-messages': ({ content }: JsonRecord) => joined(content),
  'google-generative-ai': ({ candidates }: JsonRecord) =>
    joined(recordsOf(recordOf(firstOf(candidates).content).parts).filter(({ thought }) => !thought)),
}
/**
 * 'openai-codex-responses' has no reader of its own, so its entry below names the shapes of
 * others.
 */
type Shape = keyof typeof readers

/** Gateways answer in another protocol than they were asked in. */
const shapesTried: Record<ProviderProtocol, Shape[]> = {
  'openai-completions': ['openai-completions', 'openai-responses', 'anthropic-messages'],
  'openai-codex-responses': ['openai-completions', 'openai-responses', 'anthropic-messages'],
  'openai-responses': ['openai-responses', 'openai-completions', 'anthropic-messages'],
  'anthropic-messages': ['anthropic-messages', 'openai-responses', 'openai-completions'],
  'google-generative-ai': ['google-generative-ai'],
}

function answerIn(body: JsonRecord, protocol: ProviderProtocol): { shape: ProviderProtocol; text: string } {
  const answers = shapesTried[protocol].map(shape => ({ shape, text: readers[shape](body).trim() }))
  // The order of shapesTried decides when several shapes give text. When none does, the protocol
  // asked for stands in as the shape, even one without a reader.
  return answers.find(({ text }) => text) ?? { shape: protocol, text: '' }
}

const FAILED = ['failed', 'error', 'cancelled', 'canceled']
/**
 * A finish or stop reason from this list becomes the failure's reason as it stands, while a status
 * in FAILED becomes provider_error.
 */
const REFUSED = ['content_filter', 'network_error', 'refusal', 'sensitive', ...FAILED]
/**
 * Reaching the output limit counts as a normal end: 'max_tokens' here, 'length' below.
 */
const ANTHROPIC_ENDS = ['end_turn', 'max_tokens', 'tool_use', 'pause_turn', 'stop_sequence']
const OTHER_ENDS = ['stop', 'end', 'length', 'function_call', 'tool_calls']

const endOf = (body: JsonRecord) => ({
  status: String(body.status ?? '').toLowerCase(),
  finish: String(firstOf(body.choices).finish_reason ?? ''),
  stop: String(body.stop_reason ?? ''),
  cutBy: recordOf(body.incomplete_details).reason,
})

function failureOf(body: JsonRecord, protocol: ProviderProtocol) {
  const { status, finish, stop, cutBy } = endOf(body)
  // A missing finishReason turns into the string 'undefined', which is not in the list, so a
  // Google answer without one counts as failed.
  const googleEnded = ['STOP', 'MAX_TOKENS'].includes(String(firstOf(body.candidates).finishReason))
  const blocked =
    protocol === 'google-generative-ai' && (recordOf(body.promptFeedback).blockReason || !googleEnded)
  if (blocked || body.error || body.type === 'error' || FAILED.includes(status)) return 'provider_error'
  // A Responses body that was cut by the filter is a failure, so it has to be caught here, before
  // incompletenessOf would call it incomplete_response.
  const filtered = status === 'incomplete' && cutBy === 'content_filter'
  return [finish, stop].find(reason => REFUSED.includes(reason)) ?? (filtered ? 'content_filter' : undefined)
}

function incompletenessOf(body: JsonRecord, shape: ProviderProtocol) {
  const { status, finish, stop, cutBy } = endOf(body)
  // An answer cut at max_output_tokens passes here, and 'incomplete' is therefore an accepted
  // status in the next check.
  if (status === 'incomplete' && cutBy !== 'max_output_tokens') return 'incomplete_response'
  if (shape === 'openai-responses')
    return ['', 'completed', 'incomplete'].includes(status) ? undefined : 'nonterminal_response'
  const [reason, known] = shape === 'anthropic-messages' ? [stop, ANTHROPIC_ENDS] : [finish, OTHER_ENDS]
  // An empty reason passes, so a body that names no end is not held to be incomplete.
  return reason && !known.includes(reason) ? 'unknown_stop_reason' : undefined
}
