/*
 * Turns a request's body into a conversation for the model and sends the answer to the page as
 * server-sent events. readTextRequest comes first and its result goes into streamText, so a
 * request without a user message fails before any header is sent. Text and reasoning go out piece
 * by piece, then one closing event, 'done' or 'error'. What is thrown, an abort included, goes to
 * the caller without a closing event.
 */
import type { ServerResponse } from 'node:http'
import { failure } from '#contracts/errors'
import { isRecord, type JsonRecord } from '#contracts/json'
import { textModelFailureCopy } from '#contracts/models/text-model-errors'
import type { AiGenerateEvent } from '#contracts/models/text-models'
import { translate } from '#runtime-core/translation'
import { type AgentModelOptions, type Context, createAgentModel } from './agent-model.ts'
import { promptWithReferences } from './model-prompts.ts'

const TOOL_CHOICES = ['auto', 'required', 'none']
const HEARTBEAT = 15_000

/** The conversation in a request for a generation. */
export function readTextRequest({ context: given, references }: JsonRecord) {
  const { messages, tools, systemPrompt, toolChoice, parallelToolCalls } = isRecord(given) ? given : {}
  const conversation = Array.isArray(messages) ? (messages as Context['messages']) : []
  // A missing or malformed context ends up here too, as an empty conversation. The messages are
  // otherwise only cast, not checked.
  if (!conversation.some(message => message?.role === 'user')) throw failure('缺少用户消息')
  const quoted = recordsOf(references)
    .filter(({ dataType }) => dataType === 'STRING')
    .map(({ value }) => String(value ?? '').trim())
  const context: Context = {
    messages: conversation,
    systemPrompt: promptWithReferences(
      typeof systemPrompt === 'string' ? systemPrompt : '',
      quoted.filter(Boolean),
    ),
    tools: recordsOf(tools).map(({ name, description, parameters }) => ({
      name: String(name ?? ''),
      description: String(description ?? ''),
      parameters: isRecord(parameters) ? parameters : { type: 'object', properties: {} },
    })),
  }
  // An unknown toolChoice becomes 'auto', and only an explicit false turns parallel calls off;
  // other values leave the setting open.
  return {
    context,
    toolChoice: TOOL_CHOICES.find(choice => choice === toolChoice) ?? 'auto',
    parallelToolCalls: parallelToolCalls === false ? false : undefined,
  }
}

const recordsOf = (list: unknown) => (Array.isArray(list) ? list.filter(isRecord) : [])

/** Streams a model's answer to the page as it comes. A failure of the model is the stream's last event. */
export async function streamText(
  response: ServerResponse,
  settings: AgentModelOptions,
  { context, toolChoice, parallelToolCalls }: ReturnType<typeof readTextRequest>,
  signal: AbortSignal,
) {
  // Created before the headers go out, so that a throw here still leaves the status open.
  const { runtime, model } = createAgentModel({ ...settings, parallelToolCalls })
  response.writeHead(200, {
    'content-type': 'text/event-stream; charset=utf-8',
    'cache-control': 'no-cache',
    'x-accel-buffering': 'no',
  })
  response.flushHeaders()
  // A line that starts with a colon is a comment to an event stream's reader, so it keeps a quiet
  // connection busy without reaching the page as an event. The timer alone doesn't keep the
  // process running.
  const heartbeat = setInterval(() => response.write(': heartbeat\n\n'), HEARTBEAT).unref()
  // JSON escapes line breaks, so an event fits on one data line; the blank line ends it.
  const send = (event: AiGenerateEvent) => response.write(`data: ${JSON.stringify(event)}\n\n`)
  try {
    // A tool choice goes along only when there are tools to choose from.
    const options = {
      signal,
      maxRetries: 0,
      ...(context.tools?.length && { toolChoice: toolChoice as 'auto' }),
    }
    const stream = runtime.streamSimple(model, context, options)
    for await (const event of stream) {
      if (event.type === 'text_delta') send({ type: 'text', delta: event.delta })
      if (event.type === 'thinking_delta') send({ type: 'reasoning', delta: event.delta })
    }
    const message = await stream.result()
    // After the caller's abort neither 'done' nor 'error' is sent.
    signal.throwIfAborted()
    const failed = message.stopReason === 'error' || message.stopReason === 'aborted'
    if (failed) send({ type: 'error', message: translate(textModelFailureCopy(message.errorMessage)) })
    else send({ type: 'done', message })
    response.end()
  } finally {
    // Also runs after a throw, or the timer would go on writing to the response.
    clearInterval(heartbeat)
  }
}
