/*
 * Takes inputs into a conversation, tells what became of them, and changes or withdraws those that
 * wait. Submitting and withdrawing run under `host.admit`, one at a time. `findInput` works inside
 * a commit, so the submission, its use as an answer and its place in the queue are seen together.
 * Once a steering input is queued, `answerQueuedInput` settles whether it answers a question,
 * keeps waiting or is aborted.
 */
import type { Context } from '@earendil-works/chord/context'
import { type ConversationId, InboxDoc, type SubmissionId, type Tx } from '@earendil-works/pi-durable'
import type { ModelContent } from '#agent-core/agent-services'
import type { AgentInputData } from '#contracts/agent/chat-message'
import type { InputReceipt, InputUpdate } from '#contracts/agent/conversation-requests'
import type { InputMode } from '#contracts/agent/conversation-view'
import { failure } from '#contracts/errors'
import { AgentMetadata, plain } from './documents.ts'
import type { DurableAgentRuntime } from './durable-runtime.ts'
import { answerWithInput, servedAsAnswer } from './questions.ts'
import { background, inputsIn, isBusy, openQuestion } from './reading.ts'

export type NewInput = {
  /** However often it is submitted, it is one input. */
  requestId: string
  /** What the model reads. */
  content: ModelContent
  /** What the chat shows. */
  data?: AgentInputData
  whenBusy?: InputMode
}

/** An input is found by its submission, else by its own id. */
export type InputName = { inputId: string; submissionId?: number }

/** Starts a turn, joins the running one, or waits for its end. */
export async function submitInput(
  host: DurableAgentRuntime,
  id: ConversationId,
  { requestId, content, data, whenBusy = 'steer' }: NewInput,
  context: Context = background,
) {
  const entry = data && { entry: { kind: 'quorvex.user', data: plain(data) } }
  // The check that the conversation still exists shares the admission with the submission, so no
  // other admitted change comes between them.
  const submission = await host.admit(async () =>
    (await host.available(id)).submit({ type: 'input', requestId, content, whenBusy, ...entry }, context),
  )
  // Comes after the admission has ended, and does nothing unless the input still sits in the inbox
  // as `steer`.
  await answerQueuedInput(host, id, submission.id)
  return submission
}

/** A steering message is the answer to an open question. With nothing left to steer, it would wait for ever. */
async function answerQueuedInput(host: DurableAgentRuntime, id: ConversationId, submissionId: SubmissionId) {
  const input = inputsIn(await host.inbox(id)).find(item => item.id === submissionId && item.mode === 'steer')
  if (!input) return
  const live = await host.live(id)
  // Three cases: an open question takes the input as its answer, a busy conversation without one
  // leaves it queued, and a resting one has it aborted.
  const taskId = openQuestion(live)?.taskId
  if (taskId) await answerWithInput(host, { conversationId: id, taskId }, input)
  else if (!isBusy(live)) await host.harness.abortSubmission(submissionId, background, id)
}

export function inputReceipt(host: DurableAgentRuntime, id: ConversationId, name: InputName) {
  return host.commit(async (tx): Promise<InputReceipt> => {
    const { submission, answered, queued } = await findInput(tx, id, name)
    // Having an entry outranks the submission's status: an input already in the log is `applied`,
    // even if no reply followed.
    if (answered || submission.entry !== undefined) return { status: 'applied' }
    if (submission.status === 'queued') return { status: 'queued', mode: queued?.mode ?? 'steer' }
    return { status: 'unanswered' }
  })
}

/** Lets a waiting input steer or follow, or takes it back. */
export async function updateInput(
  host: DurableAgentRuntime,
  id: ConversationId,
  name: InputName,
  action: unknown,
): Promise<InputUpdate> {
  if (action === 'withdraw') return host.admit(async () => ({ status: await withdraw(host, id, name) }))
  if (action !== 'steer' && action !== 'followUp') throw failure('消息操作无效')

  const { status, submissionId } = await host.commit(async tx => {
    const { submission, answered, queued } = await findInput(tx, id, name)
    const become = (status: string) => ({ status, submissionId: submission.id })
    if (answered) return become('already_placed')
    if (submission.status !== 'queued') return become(submission.status)
    // The item belongs to the inbox document opened in this transaction, so the assignment is
    // stored by the commit.
    if (queued) queued.mode = action
    // A submission that is still `queued` but has no inbox item can no longer change its mode, and
    // is reported as `placed`.
    return become(queued ? 'queued' : 'placed')
  })
  if (status !== 'queued') return { status }
  // A follow-up waits for the end of the turn, so it is not offered to an open question.
  if (action === 'followUp') return { status, mode: action }
  await answerQueuedInput(host, id, submissionId)
  // Read anew, because the step before may have used the input as an answer or aborted it.
  return inputReceipt(host, id, name)
}

async function withdraw(host: DurableAgentRuntime, id: ConversationId, name: InputName) {
  const { submission, answered } = await host.commit(tx => findInput(tx, id, name))
  if (answered) return 'already_placed'
  // Only an unanswered input without an entry is dealt with in the metadata; for others the
  // harness decides, and its status is returned.
  if (submission.status !== 'unanswered' || submission.entry !== undefined)
    return host.harness.abortSubmission(submission.id, background, id)
  // The patch is a function so that the list is read within the commit that changes it. With
  // submissions 3 and 5 paused, withdrawing 5 leaves 3.
  await host.configure(id, ({ pausedInputs = [] }) => ({
    pausedInputs: pausedInputs.filter(({ submissionId }) => submissionId !== submission.id),
  }))
  return 'aborted'
}

async function findInput(tx: Tx, id: ConversationId, { inputId, submissionId }: InputName) {
  // A missing or zero `submissionId` falls back to `inputId`, which is matched as the request id.
  const submission = await (submissionId
    ? tx.submission(submissionId as SubmissionId)
    : tx.submissionByRequest(id, inputId))
  // The lookup by submission id is not bound to a conversation, so this comparison keeps out
  // inputs of other conversations. A submission that was not found fails it too.
  if (submission?.conversationId !== id || submission.type !== 'input') throw failure('补充消息不存在', 404)
  return {
    submission,
    answered: servedAsAnswer(await tx.doc(AgentMetadata, id), submission.id, submission.requestId),
    queued: inputsIn(await tx.doc(InboxDoc, id)).find(item => item.id === submission.id),
  }
}
