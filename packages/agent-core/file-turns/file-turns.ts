// Chat turns of a conversation that is only its file. No screen starts one: the app's own conversations are durable.
// They answer whoever else posts to /api/agent, and this file is their only door.
import {
  type AgentCall,
  type AgentRoute,
  conversationKey,
  isEmptyMessage,
  MESSAGE_BYTES,
  readMemorySwitch,
  readMessage,
  readModelChoice,
  reply,
} from '#agent-core/agent-call'
import { createPendingReplies } from '#agent-core/turns/pending-replies'
import type { TurnContext } from '#agent-core/turns/turn-context'
import { agentConversationPath, isUuidShaped } from '#contracts/agent/conversation-ids'
import { readQuestionAnswer } from '#contracts/agent/question'
import { fileConversationsApi } from '#contracts/api/agent'
import { failure, statusOf } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import { replayed, runChatTurn } from './chat-turn.ts'
import { runCompaction } from './compaction-turn.ts'
import type { FileTurnServices } from './file-turn-context.ts'
import type { LiveAgentTurn, SupplementaryInput } from './live-turn.ts'
import { newUserMessage } from './turn-transcript.ts'

export type LiveFileTurns = Map<string, LiveAgentTurn>

/**
 * Counts every input the model hasn't taken in, those left by earlier turns included. With 19
 * waiting one more is accepted, with 20 it is refused.
 */
const MOST_WAITING_INPUTS = 20

export function createFileTurns(services: FileTurnServices) {
  const { conversationFiles, liveTurns } = services
  const questions = createPendingReplies<JsonRecord>()

  // Checks a posted request and hands it to a compaction or a chat turn. An empty `file` stands
  // for a new conversation.
  async function answer(call: AgentCall, body: JsonRecord, canvasCalls: TurnContext['canvasCalls']) {
    readMemorySwitch(body)
    const { sessionFile, inputId = '' } = body
    const file = sessionFile ? agentConversationPath(sessionFile) : ''
    if (inputId && !isUuidShaped(inputId)) throw failure('消息编号无效')
    const address = { file, inputId: String(inputId ?? '') }
    // Before the message and model checks, so that a repeated message gets its conversation back
    // without a model being resolved.
    if (await replayed({ ...services, call }, address)) return
    const compacts = body.action === 'compact'
    if (isEmptyMessage(readMessage(body)) && !compacts) throw failure('请先输入内容')

    // Resolved before the lock is taken and the stream opened, so a failure here is thrown to the
    // caller.
    const model = await services.resolveModel(readModelChoice(body))
    const context = { ...services, call, body, model, canvasCalls, questions }
    await (compacts ? runCompaction(context) : runChatTurn(context, address))
  }

  // A closed turn stays in the map until its last write is done, but can no longer be stopped or
  // given input.
  function openTurn(file: string) {
    const turn = liveTurns.get(conversationKey(file))
    return turn?.closed ? undefined : turn
  }

  // Adds a message to the running turn and returns how far it got; `idle` means that no turn could
  // take it. The same id can be posted again without being delivered twice.
  async function addInput(body: JsonRecord) {
    const file = agentConversationPath(body.sessionFile)
    const conversation = await conversationFiles.get(file)
    const { inputId: id } = body
    if (!isUuidShaped(id)) throw failure('补充消息编号无效')
    if (conversation.messages.some(({ role, entryId }) => role === 'user' && entryId === id))
      return { id, status: 'applied', conversation }
    const turn = openTurn(file)
    // An id the turn already knows gets its present status, so asking again also shows progress.
    if (!turn || turn.inputs.has(id)) return { id, status: turn?.inputs.get(id)?.status ?? 'idle' }
    const written = readMessage(body)
    if (isEmptyMessage(written)) throw failure('请提供有效的补充消息')
    if (turn.unapplied.length >= MOST_WAITING_INPUTS)
      throw failure('本轮补充较多，请等待当前步骤处理后继续', 429)

    const input: SupplementaryInput = { message: newUserMessage(id, written), status: 'pending' }
    // Nothing is awaited between the look-up above and this line, so two requests with one id
    // can't both add it.
    turn.inputs.set(id, input)
    try {
      // Stored before it is handed over, so that a turn that breaks off leaves it waiting for the
      // next one.
      await turn.persist()
      await turn.deliver(input)
      // Still `pending` if the model can't be reached yet; `onReady` of the chat turn delivers it
      // then.
      return { id, status: input.status }
    } catch (error) {
      // Taken back from the map and then from the file, or a later turn would pick up an input
      // whose sender was told that it failed.
      turn.inputs.delete(id)
      await turn.persist()
      // A conflict is answered as if no turn were running.
      if (statusOf(error) === 409) return { id, status: 'idle' }
      throw error
    }
  }

  const routes: Record<string, AgentRoute> = {
    async [`POST ${fileConversationsApi.answer.path}`]({ body }) {
      const answer = await body()
      const fate = questions.deliver(answer.callId, answer)
      // `deliver` tells an unknown question from one that belongs to somebody else, hence 404 and
      // 403.
      if (fate === 'unknown') throw failure('提问已结束或不存在', 404)
      if (fate === 'foreign') throw failure('提问账号已变更，请重新生成', 403)
      return reply(readQuestionAnswer(answer))
    },

    'POST /api/agent/input': async call => reply(await addInput(await call.body(MESSAGE_BYTES))),

    async [`POST ${fileConversationsApi.stop.path}`]({ body }) {
      const file = agentConversationPath((await body(64 * 1024)).sessionFile)
      await conversationFiles.read(file)
      const turn = openTurn(file)
      // Only signals the stop. The reply doesn't wait for the turn's last write.
      turn?.abort()
      return reply({ stopped: Boolean(turn) })
    },
  }

  return { answer, routes }
}
