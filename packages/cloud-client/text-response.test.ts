/*
 * Runs each row's body through both functions: the text must come out as 'hi', and the check must
 * pass or fail with the row's state and reason. Some rows pair a protocol with a body of another
 * shape, which covers the fallback between shapes.
 */
import { expect, test } from 'vitest'
import type { JsonRecord } from '#contracts/json'
import type { ProviderProtocol } from '#contracts/models/text-models'
import { assertCompletionTerminal, completionText } from './text-response.ts'

const chat = (finish_reason: string) => ({ choices: [{ message: { content: ' hi ' }, finish_reason }] })
const responses = (status: string, reason?: string) => ({
  status,
  incomplete_details: { reason },
  output: [{ content: [{ text: 'h' }, { text: 'i' }] }],
})
/**
 * The thought part 'hm' has to be dropped for the text to be 'hi'.
 */
const google = (finishReason?: string) => ({
  candidates: [{ finishReason, content: { parts: [{ text: 'hm', thought: true }, { text: 'hi' }] } }],
})

// A verdict is state and reason with a space between; without one, the check must pass.
// chat('tired') gives no text as a Responses body, so it is read as a chat completion, where
// 'tired' is no known end.
test.each<[ProviderProtocol, JsonRecord, string?]>([
  ['openai-completions', chat('length')],
  ['openai-completions', chat('content_filter'), 'failed content_filter'],
  ['openai-responses', chat('tired'), 'incomplete unknown_stop_reason'],
  ['openai-responses', responses('incomplete', 'max_output_tokens')],
  ['openai-responses', responses('incomplete', 'content_filter'), 'failed content_filter'],
  ['openai-responses', responses('incomplete', 'other'), 'incomplete incomplete_response'],
  ['anthropic-messages', responses('in_progress'), 'incomplete nonterminal_response'],
  ['anthropic-messages', { content: [{ text: 'hi' }], stop_reason: 'max_tokens' }],
  ['google-generative-ai', google('MAX_TOKENS')],
  ['google-generative-ai', google(), 'failed provider_error'],
])('%s %j', (protocol, body, verdict) => {
  expect(completionText(body, protocol)).toBe('hi')
  const [completionState, completionReason] = verdict?.split(' ') ?? []
  const check = expect(() => assertCompletionTerminal(body, protocol))
  if (verdict)
    check.toThrow(expect.objectContaining({ completionState, completionReason, partialText: 'hi' }))
  else check.not.toThrow()
})
