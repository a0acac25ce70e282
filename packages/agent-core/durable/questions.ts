import type { Context } from '@earendil-works/chord/context'
import {
  type ConversationId,
  type EntryId,
  InboxDoc,
  type TaskId,
  type ToolExecutionApi,
  type ToolTaskInput,
  type Tx,
} from '@earendil-works/pi-durable'
import { textOf } from '#agent-core/message-text'
import { QUESTION_WAIT_MS } from '#agent-core/agent-settings'
import { unansweredQuestion } from '#agent-core/prompts/ask-user'
import { type AnswerResult, type QuestionAnswer, validateAskUserQuestion } from '#contracts/agent/question'
import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import { AgentMetadata, AgentQuestion, plain, type StoredAnswer } from './documents.ts'
import { type DurableAgentRuntime, livingMetadata } from './durable-runtime.ts'
import { type InboxInput, inputData, inputsIn, inputText } from './reading.ts'

const LONGEST_ANSWER_BYTES = 64_000

/** A question is the task of the tool call that asks it. */
export type QuestionPlace = { conversationId: ConversationId; taskId: TaskId }

/** The tool: shows the question and waits for the card's answer, for a steering message, or until time is up. */
export async function askUser(
  host: DurableAgentRuntime,
  args: JsonRecord,
  api: ToolExecutionApi,
  context: Context,
) {
  const { conversationId, taskId } = api
  const question = validateAskUserQuestion(args)
  let answer = await api.commit(async tx => {
    const stored = await tx.doc(AgentQuestion, taskId)
    stored.question ??= question
    ;(await livingMetadata(tx, conversationId)).status = 'inputRequired'
    return plain(stored.answer)
  }, context)

  if (!answer) {
    await api.details({ kind: 'question', callId: taskId, ...question }, context)
    const steering = inputsIn(await host.inbox(conversationId)).filter(({ mode }) => mode === 'steer')
    for (const input of [...steering.slice(-1), ...steering.slice(0, -1)])
      await answerWithInput(host, api, input)
    answer = await waitForAnswer(api, context)
  }
  await host.configure(conversationId, { status: 'running' })
  return answer ?? unansweredQuestion(QUESTION_WAIT_MS)
}

async function waitForAnswer(api: ToolExecutionApi, context: Context) {
  const watch = await api.watchDoc(AgentQuestion, api.taskId, context)
  if (!watch) throw failure('提问状态不存在')
  const { promise, resolve, reject } = Promise.withResolvers<StoredAnswer | null>()
  const expire = () =>
    api.commit(async tx => {
      const stored = await tx.doc(AgentQuestion, api.taskId)
      if (!stored.answer) stored.status = 'expired'
      return plain(stored.answer)
    }, context)
  const timer = setTimeout(() => expire().then(resolve, reject), QUESTION_WAIT_MS)
  try {
    if (watch.value.answer) return watch.value.answer
    watch.start(async call => void (call.kind === 'value' && call.value.answer && resolve(call.value.answer)))
    void watch.closed.then(end => reject('error' in end ? end.error : failure('提问等待已停止')))
    return await promise
  } finally {
    promise.catch(() => {}) // stopping the watch closes it too
    clearTimeout(timer)
    await watch.stop()
  }
}

/** The answer from a question's card. The first one counts; whoever comes later is told what it was. */
export function answerQuestion(host: DurableAgentRuntime, place: QuestionPlace, answer: QuestionAnswer) {
  return host.admit(() =>
    host.commit(async (tx): Promise<AnswerResult> => {
      const { state } = await questionTask(tx, place)
      if (state.outcome) return finishedAnswer(tx, state.outcome.result)
      const stored = await tx.doc(AgentQuestion, place.taskId)
      if (stored.status === 'expired') return { closed: true }
      if (!stored.question) throw failure('提问尚未就绪', 409)
      if (!stored.answer) await keepAnswer(tx, place, answer as StoredAnswer)
      return plain(stored.answer!)
    }),
  )
}

/** A steering message answers the open question; one that comes too late for it is taken out of the queue. */
export function answerWithInput(host: DurableAgentRuntime, place: QuestionPlace, { id }: InboxInput) {
  return host.admit(() =>
    host.commit(async tx => {
      const inbox = await tx.doc(InboxDoc, place.conversationId)
      const input = inputsIn(inbox).find(item => item.id === id && item.mode === 'steer')
      const { answeredSubmissionIds } = await tx.doc(AgentMetadata, place.conversationId)
      if (!input || answeredSubmissionIds?.includes(id)) return
      const takeOut = (reason: string) => {
        inbox.items.splice(
          inbox.items.findIndex(item => item.id === id),
          1,
        )
        tx.settleSubmission(id, { status: 'unanswered', reason })
      }

      const task = await tx.task(place.taskId)
      if (!task || task.state.outcome) return takeOut('question_finished')
      await questionTask(tx, place)
      const stored = await tx.doc(AgentQuestion, place.taskId)
      if (stored.status === 'expired') return takeOut('question_expired')
      if (stored.answer) return takeOut('question_already_answered')
      if (stored.question) await keepAnswer(tx, place, { answer: inputText(input) }, input)
    }),
  )
}

async function questionTask(tx: Tx, { conversationId, taskId }: QuestionPlace) {
  const task = await tx.task(taskId)
  const input = task?.kind === 'pi.tool' ? (task.input as ToolTaskInput) : undefined
  if (task?.conversationId !== conversationId || input?.kind !== 'model')
    throw failure('提问不属于当前对话', 404)
  const reply = (await tx.entry(input.assistant))?.model?.[0]
  const asks =
    reply?.role === 'assistant' &&
    reply.content.some(
      part => part.type === 'toolCall' && part.id === input.callId && part.name === 'askUser',
    )
  if (!asks) throw failure('提问不存在', 404)
  return task
}

/** A finished question's document is gone; the tool's result still tells. */
async function finishedAnswer(tx: Tx, outcome: unknown): Promise<AnswerResult> {
  const { entryId } = (outcome ?? {}) as { entryId?: EntryId }
  const result = entryId && (await tx.entry(entryId))?.model?.[0]
  if (!result || result.role !== 'toolResult' || result.isError) return { closed: true }
  const answer = JSON.parse(textOf(result.content))
  return answer.unanswered ? { closed: true } : answer
}

async function keepAnswer(tx: Tx, place: QuestionPlace, answer: StoredAnswer, input?: InboxInput) {
  if (Buffer.byteLength(JSON.stringify(answer)) > LONGEST_ANSWER_BYTES)
    throw failure('回答过长，请缩短后提交')
  const stored = await tx.doc(AgentQuestion, place.taskId)
  const metadata = await tx.doc(AgentMetadata, place.conversationId)
  stored.status = 'answered'
  stored.answer = plain(answer)

  // only inputs that are still queued need the mark: the others are in the log
  metadata.answeredSubmissionIds = inputsIn(await tx.doc(InboxDoc, place.conversationId))
    .filter(item => item.id === input?.id || servedAsAnswer(metadata, item.id, inputData(item)?.id))
    .map(item => item.id)
  const { title, question, fields } = stored.question!
  metadata.lastUserAnswer = plain({
    title,
    question,
    fields: fields.map(({ id, label, type }) => ({ id, label, type })),
    answer,
    inputId: input && inputData(input)?.id,
  })
}

export function servedAsAnswer(
  { answeredSubmissionIds, lastUserAnswer }: AgentMetadata,
  submissionId: number,
  inputId?: string,
) {
  return Boolean(
    answeredSubmissionIds?.includes(submissionId) || (inputId && inputId === lastUserAnswer?.inputId),
  )
}
