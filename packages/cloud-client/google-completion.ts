/*
 * Asks a generateContent endpoint for one whole reply, without streaming. The request goes out
 * through the caller's fetch, the size-limited body is parsed, and a refusal is turned into a
 * failure before anything looks at the content. What comes back is the reply's text with its
 * usage, or null where the reply states none.
 */
import { failure } from '#contracts/errors'
import { isRecord, recordOf, type JsonRecord } from '#contracts/json'
import { textModelFailureCopy } from '#contracts/models/text-model-errors'
import { readLimitedResponseText } from '#runtime-core/http/response-body'
import type { AgentModelOptions } from './agent-model.ts'
import { assertCompletionTerminal, completionText } from './text-response.ts'

const REPLY_CHARACTERS = 5 * 1024 * 1024

/** One text in, one text out, from a model of Google's that is reached with an API key. */
export async function completeWithGoogle(
  { baseUrl, modelId, apiKey, fetchImpl }: AgentModelOptions,
  { prompt, systemPrompt, maxTokens }: { prompt: string; systemPrompt?: string; maxTokens?: number },
  signal: AbortSignal,
) {
  // Encoding keeps an id within one path segment: `a/b` becomes `a%2Fb`. An empty system prompt or
  // a limit of 0 is falsy, so its field is left out altogether.
  const response = await fetchImpl(`${baseUrl}/models/${encodeURIComponent(modelId)}:generateContent`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', 'x-goog-api-key': apiKey },
    body: JSON.stringify({
      contents: [{ role: 'user', parts: [{ text: prompt }] }],
      ...(systemPrompt && { systemInstruction: { parts: [{ text: systemPrompt }] } }),
      ...(maxTokens && { generationConfig: { maxOutputTokens: maxTokens } }),
    }),
    signal,
  }).catch(cause => {
    // A caller's abort also rejects the fetch; it has to surface as the signal's own reason, not
    // as a 502 of the model.
    signal.throwIfAborted()
    throw failure(textModelFailureCopy(cause), 502, { cause })
  })
  const body = await readReply(response, signal)
  assertCompletionTerminal(body, 'google-generative-ai', response.status)
  return { text: completionText(body, 'google-generative-ai'), usage: body.usageMetadata ?? null }
}

async function readReply(response: Response, signal: AbortSignal): Promise<JsonRecord> {
  const { ok, status } = response
  const tooLarge = () => failure('文本模型响应过大，未接收完整结果', 502)
  const text = await readLimitedResponseText(response, { maxLength: REPLY_CHARACTERS, signal, tooLarge })
  let body: unknown
  try {
    body = JSON.parse(text)
  } catch (cause) {
    // Text that isn't JSON fails even under a 200, and then only the status can choose the words.
    throw failure(textModelFailureCopy({ status }), 502, { cause })
  }
  const reply = recordOf(body)
  if (ok) return reply
  // An `error` that is no object leaves message and code undefined, so the HTTP status alone
  // describes the refusal.
  const { message, status: code } = isRecord(reply.error) ? reply.error : {}
  throw failure(textModelFailureCopy({ message, code, status }))
}
