/*
 * Binds one tool call that asks the user something to a draft of the answer, and carries that
 * draft to the agent. The draft is kept in an injected map under the tool's id, so where a map is
 * provided it outlasts the component that shows it. Submitting first offers the answer to the
 * server under the running question's id; if the question has ended, the words go out through the
 * injected reply as a message. The outcome is written into the draft, from which the computed
 * values follow.
 */
import { computed, inject, reactive, shallowRef, watch } from 'vue'
import type { AgentToolCall } from '#contracts/agent/chat-message'
import type { QuestionAnswer } from '#contracts/agent/question'
import { statusOf } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { createAgentClient, isDurableQuestion, reasonOf } from '#renderer/agent-chat/server/agent-client'
import { readToolCall } from '#renderer/agent-chat/tools/read-tool-call'
import { translateUi } from '#renderer/i18n'
import {
  agentQuestionDrafts,
  agentQuestionReply,
  wentUnanswered,
  type QuestionDraft,
} from './question-drafts.ts'
import {
  enteredText,
  failureText,
  fieldValues,
  freeAnswer,
  isComplete,
  readQuestion,
  recordedText,
} from './read-question.ts'

/** A question of the agent from waiting to answered, also where the answer comes after the agent has gone on. */
export function useQuestion(tool: () => AgentToolCall, directory = '') {
  const client = createAgentClient(directory)
  const drafts = inject(agentQuestionDrafts, new Map())
  const reply = inject(agentQuestionReply, undefined)

  const question = computed(() => readQuestion(tool()))
  // Empty unless the tool is running with a question, so an empty id means that there is nothing
  // to answer directly.
  const callId = computed(() => (tool().status === 'running' && tool().question?.callId) || '')
  const draft = shallowRef(bind())
  watch([() => tool().id, callId], () => (draft.value = bind()))

  function bind(): QuestionDraft {
    const kept = drafts.get(tool().id)
    // A call that has stopped running has an empty id and keeps its draft, so typed text survives
    // the end of the question. A different id under the same tool is a new question and starts
    // afresh.
    if (kept && (!callId.value || callId.value === kept.callId)) return kept
    const fresh = reactive({ selected: '', text: '', values: {}, callId: callId.value })
    // A draft that can't be answered any more is not kept; it merely gives the computed values
    // something to read.
    if (callId.value || wentUnanswered(tool())) drafts.set(tool().id, fresh)
    return fresh
  }

  const result = computed(() => (tool().status === 'success' ? readToolCall(tool()).result : {}))
  const skipped = computed(() => draft.value.skipped || result.value.skipped === true)
  const isOpen = computed(() => draft.value.answered === undefined && !skipped.value)
  const awaiting = computed(() => isOpen.value && callId.value !== '')
  const late = computed(() => isOpen.value && reply !== undefined && wentUnanswered(tool()))
  const maySend = computed(
    () => Boolean(directory) && draft.value.reply !== 'queued' && isComplete(question.value, draft.value),
  )

  const answerText = computed(() => {
    if (skipped.value) return ''
    if (draft.value.answered !== undefined) return draft.value.answered
    if (tool().status === 'running' || result.value.unanswered) return ''
    return recordedText(question.value, result.value) ?? failureText(tool())
  })

  const tag = computed(() => {
    const { answered, reply } = draft.value
    // The first that applies wins, so the order matters: a successful call whose result says
    // unanswered reads '未回复', because that row stands before the one for success.
    const tags = [
      [skipped.value, '已跳过'],
      [answered !== undefined, '已回答'],
      [reply === 'queued', '已加入队列，本轮完成后处理'],
      [reply === 'cancelled', '已停止'],
      [result.value.unanswered === true, '未回复'],
      [wentUnanswered(tool()), '已停止'],
      [tool().status === 'success', '已回答'],
      [awaiting.value, '等待回答'],
    ] as const
    return tags.find(([applies]) => applies)?.[1] ?? '提问记录'
  })

  /** Whatever comes back goes to the draft that it was sent from. */
  async function submit(skip = false) {
    // Held on to because the draft may be bound anew while the request is under way.
    const sent = draft.value
    if (sent.submitting || (!skip && !maySend.value)) return
    Object.assign(sent, { submitting: true, error: '' })
    try {
      // A late answer skips the server's question and goes straight out as a message. A skip has
      // no words, so it is never sent as one.
      const taken = !late.value && (await answer(sent, skip))
      if (!taken && !skip) await sendAsMessage(sent)
    } catch (error) {
      sent.error = reasonOf(error, '提交回答失败')
    }
    sent.submitting = false
  }

  /** False when the question had ended. */
  async function answer(sent: QuestionDraft, skip: boolean) {
    const { fields } = question.value
    const entered = fields.length
      ? { values: fieldValues(fields, sent.values) }
      : { answer: freeAnswer(sent) }
    const given: QuestionAnswer = skip ? { skipped: true } : entered
    const recorded = await client.answer(sent.callId, given).catch(error => {
      // Only for a question that isn't durable does 404 or 409 mean that it has ended, and only
      // where a reply can carry the answer instead. Other failures go on to submit, which keeps
      // their words in the draft.
      const gone = !isDurableQuestion(sent.callId) && [404, 409].includes(statusOf(error)!)
      if (!gone || !reply) throw error
      return { closed: true, skipped: false }
    })
    // Skipping a question that had already closed still counts as skipped; an answer to one stays
    // open for the message that follows.
    sent.skipped = recorded.closed ? skip : recorded.skipped === true
    if (!recorded.closed) sent.answered = recordedText(question.value, recorded) ?? ''
    return !recorded.closed
  }

  async function sendAsMessage(sent: QuestionDraft) {
    if (!reply) return
    const words = enteredText(question.value, sent)
    const outcome = await reply(`${translateUi(msg`关于「${question.value.title}」的回答：`)}\n${words}`)
    // A queued message blocks further sending through maySend, while a cancelled one leaves the
    // draft open for another try.
    sent.reply = outcome === 'applied' ? undefined : outcome
    if (outcome === 'applied') sent.answered = words
    if (outcome === 'cancelled') sent.error = '这条消息没有被处理，可以移回输入框重新发送'
  }

  return { question, draft, awaiting, late, maySend, answerText, tag, submit }
}
