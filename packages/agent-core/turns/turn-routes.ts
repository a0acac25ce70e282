/*
 * Serves two routes that work as a pair: one begins a turn, the other brings the page's result of
 * a canvas call to the turn that waits for it. Both use one store of pending replies, through
 * which the later request settles a promise held by the earlier one, still open.
 */
import {
  type AgentCall,
  type AgentRoute,
  isEmptyMessage,
  MESSAGE_BYTES,
  readMessage,
  readModelChoice,
} from '#agent-core/agent-call'
import { nodeTurnApi } from '#contracts/api/agent'
import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import { runNodeTurn } from './node-turn.ts'
import { createPendingReplies } from './pending-replies.ts'
import type { TurnContext, TurnServices } from './turn-context.ts'

type AnswerOthers = (
  call: AgentCall,
  body: JsonRecord,
  canvasCalls: TurnContext['canvasCalls'],
) => Promise<void>

/** Turns that are streamed in the answer to their own request: those of nodes, and whatever `answerOthers` takes. */
export function createTurnRoutes(
  services: TurnServices,
  answerOthers: AnswerOthers,
): Record<string, AgentRoute> {
  // Made once for both routes: with a store for each request, no result would find its turn.
  const canvasCalls = createPendingReplies<JsonRecord>()
  return {
    async [`POST ${nodeTurnApi.begin.path}`](call) {
      const body = await call.body(MESSAGE_BYTES)
      if (!body.nodeTurn) return answerOthers(call, body, canvasCalls)
      if (isEmptyMessage(readMessage(body))) throw failure('请先输入内容')
      const model = await services.resolveModel(readModelChoice(body))
      await runNodeTurn({ ...services, call, body, model, canvasCalls })
    },

    async [`POST ${nodeTurnApi.toolResult.path}`]({ body, response, helpers }) {
      const result = await body()
      const fate = canvasCalls.deliver(result.callId, result)
      if (fate === 'foreign') throw failure('工具回执账号已变更，请重新生成', 403)
      // An id is forgotten when its wait ends, so a late result gets the 404.
      return fate === 'unknown'
        ? helpers.json(response, 404, { ok: false, message: '画布调用已结束' })
        : { ok: true }
    },
  }
}
