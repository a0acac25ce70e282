import type { IncomingMessage, ServerResponse } from 'node:http'
import type { AgentAttachment, AgentMention } from '#contracts/agent/chat-message'
import { failure } from '#contracts/errors'
import { listOf, trimmed, type JsonRecord } from '#contracts/json'
import { OFFICIAL_PROVIDER_ID } from '#contracts/models/text-models'
import { projectNow } from '#runtime-core/http/request-project'
import type { RouteHelpers } from '#runtime-core/http/routes'

/** One request to the agent. */
export type AgentCall = {
  request: IncomingMessage
  response: ServerResponse

  url: URL
  helpers: RouteHelpers
  /** Ends when the client leaves or the service closes. */
  signal: AbortSignal
  /** Read once, whoever asks: a request may be declined after a look at its body. */
  body(limit?: number): Promise<JsonRecord>
}

/** Answers with the JSON body that it returns, or writes the response itself. */
export type AgentRoute = (call: AgentCall) => Promise<unknown>

/** Of a body that holds a message. */
export const MESSAGE_BYTES = 4 * 1024 * 1024

/** A conversation's file names it only within its project. */
export const conversationKey = (file: string) => `${projectNow()}:${file}`

/** How the agent's routes answer. */
export const reply = <Data>(data: Data) => ({ code: 200, data })

export const textIn = (value: unknown) => String(value ?? '').trim()

/** What the user wrote, out of a request's body. */
export function readMessage({ prompt, mentions, attachments }: JsonRecord) {
  return {
    content: textIn(prompt),
    mentions: listOf(mentions) as AgentMention[],
    attachments: listOf(attachments) as AgentAttachment[],
  }
}

export const isEmptyMessage = ({ content, mentions, attachments }: ReturnType<typeof readMessage>) =>
  !content && !mentions.length && !attachments.length

export function readMemorySwitch({ memoryEnabled }: JsonRecord) {
  if (memoryEnabled !== undefined && typeof memoryEnabled !== 'boolean') throw failure('记忆开关必须为布尔值')
  return memoryEnabled
}

export function readCanvasId({ canvas }: JsonRecord) {
  const id = (canvas as { id?: unknown } | undefined)?.id
  return trimmed(id)
}

export const readModelChoice = ({ providerId, modelId, thinkingLevel }: JsonRecord) => ({
  providerId: textIn(providerId) || OFFICIAL_PROVIDER_ID,
  modelId: textIn(modelId),
  thinkingLevel: textIn(thinkingLevel),
})

/** A message's words as a title, its mentions by their names; without words, the name of its file. */
export function titleOf({ content, mentions, attachments }: ReturnType<typeof readMessage>, length: number) {
  const named = content.replace(/\{\{mention:([^}]+)\}\}/g, (_token, id) =>
    textIn(mentions.find(mention => mention?.id === id)?.label),
  )
  return (named.trim() || textIn(attachments[0]?.name)).slice(0, length).toWellFormed()
}
