/*
 * Turns the untyped body of a generation request into the context and tool settings for a model
 * call. Fields of the wrong type mostly fall back to defaults, while a conversation without a user
 * message is refused. Referenced strings are added to the system prompt, not to the messages.
 */
import type { Context } from '#cloud-client/agent-model'
import { promptWithReferences } from '#cloud-client/model-prompts'
import { failure } from '#contracts/errors'
import { isRecord, recordOf, recordsOf, type JsonRecord } from '#contracts/json'

const TOOL_CHOICES = ['auto', 'required', 'none']

/** The conversation in a request for a generation. */
export function readTextRequest({ context: given, references }: JsonRecord) {
  const { messages, tools, systemPrompt, toolChoice, parallelToolCalls } = recordOf(given)
  const conversation = Array.isArray(messages) ? (messages as Context['messages']) : []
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
  // An unknown `toolChoice`, such as an object, becomes 'auto'. Only an explicit false survives
  // for `parallelToolCalls`; true becomes undefined like a missing value.
  return {
    context,
    toolChoice: TOOL_CHOICES.find(choice => choice === toolChoice) ?? 'auto',
    parallelToolCalls: parallelToolCalls === false ? false : undefined,
  }
}
