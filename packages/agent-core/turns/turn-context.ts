import type { ImageContent } from '@earendil-works/pi-ai'
import type { AgentCall } from '#agent-core/agent-call'
import type { ModelChoice, ResolvedModel } from '#agent-core/agent-services'
import type { TurnOptions } from '#agent-core/session/run-agent-turn'
import type { ConversationFiles } from '#agent-core/single-file/conversation-files'
import type { AgentToolDefinition } from '#contracts/agent/tool-definition'
import type { AgentTurnEvent } from '#contracts/agent/turn-events'
import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import type { PendingReplies } from './pending-replies.ts'

/** What turns that live as long as their request are handed by the app. */
export type TurnServices = {
  conversationFiles: ConversationFiles
  resolveModel(choice: ModelChoice): Promise<ResolvedModel>
  prepareReferences(
    references: unknown,
    signal: AbortSignal,
  ): Promise<{ images: ImageContent[]; manifest: unknown; tools: AgentToolDefinition[] }>
  /** What a model gets of the page's answer to a call. */
  pageResultForModel(call: { name: string; args: JsonRecord }, result: unknown): unknown
}

/** One request for a turn, with its model found. The replies that it waits for are the bodies of later requests. */
export type TurnContext = TurnServices & {
  call: AgentCall
  body: JsonRecord
  model: ResolvedModel
  canvasCalls: PendingReplies<JsonRecord>
}

export type SendEvent = (event: AgentTurnEvent) => void

/** Has the page carry out a tool. */
export async function relayToPage(
  { canvasCalls, pageResultForModel }: TurnContext,
  asked: { name: string; args: JsonRecord },
  send: SendEvent,
  signal: AbortSignal,
) {
  const reply = await canvasCalls
    .wait({ signal }, callId => send({ type: 'canvasCall', callId, ...asked }))
    .catch(cause => Promise.reject(failure('对话已停止，画布操作已取消', 409, { cause })))
  if ('error' in reply) throw failure(String(reply.error || '画布操作失败'))
  return pageResultForModel(asked, reply.result ?? null)
}

/** The model of a turn, with the thinking that its settings carry. */
export function openTurnModel({ model: { settings, open }, conversationFiles }: TurnContext) {
  const { reasoningEffort: thinkingLevel = 'off' } = settings
  return {
    ...open({ thinking: thinkingLevel !== 'off' }),
    thinkingLevel,
    cwd: conversationFiles.sessionDirectory(),
  }
}

/** The session library holds up everything for a second when it loads: not before it is needed. */
export async function runTurn(options: TurnOptions) {
  const { runAgentTurn } = await import('#agent-core/session/run-agent-turn')
  options.signal.throwIfAborted()
  return runAgentTurn(options)
}
