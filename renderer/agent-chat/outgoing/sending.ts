import { until } from '@vueuse/core'
import { computed, shallowReactive, type Ref } from 'vue'
import { NEW_CONVERSATION_NAME } from '#contracts/agent/conversation-ids'
import type { AgentSubmitRequest } from '#contracts/agent/conversation-requests'
import { failure, statusOf } from '#contracts/errors'
import { createQueue } from '#contracts/in-turn'
import { reasonOf, type AgentClient } from '#renderer/agent-chat/server/agent-client'
import { createInput, type AgentPendingInput } from '#renderer/agent-chat/drafts/conversation-draft'
import { inputPreview } from '#renderer/agent-chat/mentions/mention-texts'
import { showErrorToast } from '#renderer/kit'
import type { InputLedger } from './input-ledger.ts'
import { isServerNumber, readReceipt } from './read-receipt.ts'

type TurnSettings = Pick<
  AgentSubmitRequest,
  'providerId' | 'modelId' | 'thinkingLevel' | 'memoryEnabled' | 'canvas'
>

export type SendingOptions = {
  client: Pick<AgentClient, 'create' | 'submit'>
  ledger: InputLedger
  /** Empty until the first message has created the conversation. */
  file: Ref<string>
  locked: Readonly<Ref<boolean>>
  /** Nothing without a model. */
  settings: () => TurnSettings | undefined
  upload: (input: AgentPendingInput, signal: AbortSignal) => Promise<void>
  waitForObserver: (signal: AbortSignal) => Promise<string>
  onCreated: (file: string) => void
  onSent: (text: string, inputId: string) => void
  /** Nobody is signed in to send this. */
  onSignedOut: (input: AgentPendingInput) => void
  onFailed: (input: AgentPendingInput) => void
}

export type Sending = ReturnType<typeof createSending>

/** How long a message that was taken keeps its place, for the stream to show it there. */
const HANDOVER = 1000

/** Brings inputs to the server, one after another. An input outlasts every failure, and is sent again as itself. */
export function createSending({ client, ledger, file, locked, settings, ...steps }: SendingOptions) {
  const sends = shallowReactive(new Set<AbortController>())
  const inTurn = createQueue()

  async function submitInput(input: AgentPendingInput, action?: 'compact') {
    if (locked.value || input.status === 'sending' || input.status === 'cancelled') return
    const chosen = settings()
    if (!chosen) return void Object.assign(input, { status: 'failed', error: '请先选择模型' })
    Object.assign(input, { status: 'sending', error: undefined })
    const send = new AbortController()
    sends.add(send)
    await inTurn(() =>
      admit(input, { ...chosen, action }, send.signal)
        .catch(error => keep(input, send.signal.aborted ? send.signal.reason : error))
        .finally(() => sends.delete(send)),
    )
  }

  async function admit(
    input: AgentPendingInput,
    turn: TurnSettings & { action?: 'compact' },
    signal: AbortSignal,
  ) {
    signal.throwIfAborted()
    const observerId = await prepare(input, signal).catch(cause => {
      throw statusOf(cause) ? cause : failure('没有发出去，可以重试', 502, { cause })
    })
    const {
      id: inputId,
      prompt,
      mentions,
      attachments,
      resendFrom,
      resumeInputId,
      mode: whenBusy = 'steer',
    } = input
    const message = { inputId, prompt, mentions, attachments, resendFrom, resumeInputId, whenBusy }
    const receipt = await client.submit({ sessionFile: file.value, observerId, ...message, ...turn }, signal)

    const number = receipt.file === file.value && (turn.action ? receipt.taskId : receipt.submissionId)
    if (turn.action) {
      if (!isServerNumber(number)) throw failure('未收到有效的压缩回执，请查看任务状态', 502)
      return
    }
    const told = readReceipt(receipt)
    if (!told || !isServerNumber(number))
      throw failure('未收到有效的发送回执，结果待确认，可用原消息重试', 502)
    input.submissionId = number
    if (told.news === 'applied') await until(() => ledger.has(input)).toBe(false, { timeout: HANDOVER })
    if (ledger.settle(input, told.news, told.mode) !== 'cancelled') sent(input)
  }

  /** Nothing is sent by it. */
  async function prepare(input: AgentPendingInput, signal: AbortSignal) {
    // first, so that it is found there while its files are on their way, and if they don't arrive
    if (!file.value) await create(signal)
    await steps.upload(input, signal)
    return steps.waitForObserver(signal)
  }

  async function create(signal: AbortSignal) {
    const created = await client.create({ failed: '创建对话失败', signal, patient: true })
    if (typeof created.file !== 'string' || !created.file.trim())
      throw failure('未收到有效的对话回执，消息已保留，请重试', 502)
    steps.onCreated((file.value = created.file))
  }

  const sent = (input: AgentPendingInput) =>
    steps.onSent(inputPreview(input) || NEW_CONVERSATION_NAME, input.id)

  /** The stream may know more than the request that failed. */
  function keep(input: AgentPendingInput, error: unknown) {
    const known = ledger.settlementOf(input)
    const reason = reasonOf(error, '发送结果待确认，可用同一条消息重试')
    if (statusOf(error) === 401 && ledger.has(input)) steps.onSignedOut(input)
    if (!known) {
      Object.assign(input, { status: 'failed', error: reason })
      if (ledger.has(input)) steps.onFailed(input)
    } else if (ledger.settle(input, known) !== 'cancelled') sent(input)
  }

  return {
    admitting: computed(() => sends.size > 0),
    submitInput,
    send: (fields: Partial<AgentPendingInput>) => submitInput(ledger.add(fields)),

    /** Resolves once nothing is on its way any more. */
    settled: inTurn.idle,
    /** Resolves once the last of them has ended. */
    async cancelSends(reason: Error) {
      for (const send of sends) send.abort(reason)
      await inTurn.idle()
    },

    async requestCompaction() {
      const request = createInput({})
      await submitInput(request, 'compact')
      if (request.error) showErrorToast(failure(request.error), request.error)
    },

    /** For the answer to a question that has ended. Sent again after a failure, it is the same input. */
    async replyWith(prompt: string) {
      if (locked.value) throw failure('提交回答失败', 409)
      if (!settings()) throw failure('请先选择模型')
      const failed = ledger.all().find(each => each.status === 'failed' && each.prompt === prompt)
      const input = failed ?? ledger.add({ prompt })
      await submitInput(input)
      if (input.status === 'failed') throw failure(input.error ?? '提交回答失败', 502)
      return ledger.settlementOf(input) ?? 'cancelled'
    },
  }
}
