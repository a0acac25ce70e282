/*
 * Carries a parent's message to a child as a durable task of two phases: `admit` waits for its
 * turn and submits the message, `wait` stays until that submission is answered and completes with
 * a `ChildResult`. The order of messages is kept in the child's `AgentMetadata`: `createJob`
 * records what was queued, `admit` records what was delivered, and later jobs watch those marks.
 * `createChild` and `createJob` work in the caller's transaction, so a child, its job and the
 * caller's own records are committed together.
 */
import type { Context } from '@earendil-works/chord/context'
import {
  type ConversationId,
  defineTask,
  type NextTaskState,
  type SubmissionId,
  type TaskId,
  type Tx,
} from '@earendil-works/pi-durable'
import { CHILD_FAILED } from '#agent-core/durable/activity'
import { AgentMetadata, CHILD_JOB_TASK } from '#agent-core/durable/documents'
import type { DurableAgentRuntime } from '#agent-core/durable/durable-runtime'
import { submitInput } from '#agent-core/durable/inputs'
import { textOf } from '#agent-core/message-text'
import { parentMessageText } from '#agent-core/prompts/delegation-texts'
import type { AgentStatus } from '#contracts/agent/conversation-view'
import { failure } from '#contracts/errors'

/**
 * Counted in UTF-16 units; a longer answer loses its end.
 */
export const CHILD_RESULT_LENGTH = 50_000

/** What a parent's model is told of one child. */
export type ChildResult = {
  name: string
  file: string
  conversationId: ConversationId
  task: string
  status: AgentStatus
  result: string
  needsResume?: true
}

/** The first job of a child brings its task; each later one waits until the one before it has delivered. */
type JobInput = { childId: ConversationId; message: string; initial?: true; afterAdmission?: TaskId }
/**
 * `wait` means that the message has been submitted. The submission id sits in the checkpoint, so
 * this phase can be taken up again without sending anything.
 */
type JobPhase = { phase: 'admit' } | { phase: 'wait'; submissionId: SubmissionId }

export type ChildJobs = ReturnType<typeof createChildJobs>

const ABORTED = { status: 'terminal', outcome: { status: 'aborted' } } as const
const completed = <Result>(result: Result) =>
  ({ status: 'terminal', outcome: { status: 'completed', result } }) satisfies NextTaskState<never, Result>

/** The durable tasks that carry a parent's words to its children, and outlive the tool call that began them. */
export function createChildJobs(host: DurableAgentRuntime) {
  /** Owns a child in the background, so that the parent's turn can end while the child works. */
  const anchor = defineTask<null, { phase: 'done' }, null>({
    name: 'quorvex.child-anchor',
    version: 1,
    // There is no work to do: the task exists to be the owner of a child conversation.
    initial: () => ({ phase: 'done' }),
    phases: { done: (_task, runtime, context) => runtime.commit(() => completed(null), context) },
    abort: (_task, runtime, context) => runtime.commit(() => ABORTED, context),
  })

  const job = defineTask<JobInput, JobPhase, ChildResult>({
    name: CHILD_JOB_TASK,
    version: 1,
    initial: () => ({ phase: 'admit' }),
    phases: {
      async admit({ id, input }, runtime, context) {
        await waitForTurn(input, context)
        const submissionId = await deliver(id, input, context)
        // The marks and the checkpoint share one commit, so a job in phase `wait` has already left
        // its marks on the child.
        await runtime.commit(async tx => {
          const child = await tx.doc(AgentMetadata, input.childId)
          if (input.initial) child.initialAdmitted = true
          // The mark never goes back: if 12 is recorded, job 9 leaves it at 12.
          child.admittedJobId = Math.max(child.admittedJobId ?? 0, id)
          return { status: 'running', checkpoint: { phase: 'wait', submissionId } }
        }, context)
      },
      async wait({ input: { childId }, state }, runtime, context) {
        const end = await answerTo(state.checkpoint.submissionId, context)
        const { name, file, task = '' } = await host.metadata(childId)
        await runtime.commit(() => completed({ name, file, conversationId: childId, task, ...end }), context)
      },
    },
    abort: (_task, runtime, context) => runtime.commit(() => ABORTED, context),
  })

  async function waitForTurn({ childId, initial, afterAdmission }: JobInput, context: Context) {
    if (afterAdmission)
      await admitted(
        childId,
        afterAdmission,
        ({ admittedJobId = 0 }) => admittedJobId >= afterAdmission,
        context,
      )
    // Read after the wait above, so that it shows what happened meanwhile. The initial job itself
    // has nothing to wait for here, nor has a child without one.
    const { initialJobId, initialAdmitted } = await host.metadata(childId)
    if (initial || !initialJobId || initialAdmitted) return
    await admitted(childId, initialJobId, child => Boolean(child.initialAdmitted), context)
    // `admitted` also returns when the earlier job ended without delivering, so the mark is read
    // again. A later message may pass over such a job, but not over the initial one, without which
    // the child would lack its task.
    if (!(await host.metadata(childId)).initialAdmitted)
      throw failure('初始子任务未能启动，请查看子任务状态后处理')
  }

  /** Until an earlier job has delivered its message, or never will. */
  async function admitted(
    childId: ConversationId,
    earlier: TaskId,
    holds: (child: AgentMetadata) => boolean,
    context: Context,
  ) {
    const watch = await host.harness.watchDoc(AgentMetadata, childId, context)
    if (!watch) throw failure('子任务状态不存在')
    try {
      const state = (await host.harness.getTask(earlier, context))?.state
      // The watched value may be older than the task's state. If the delivery was committed in
      // between, the checkpoint already says `wait`, which is enough to go on.
      if (holds(watch.value) || !state || state.outcome || (state.checkpoint as JobPhase).phase === 'wait')
        return
      const { promise: held, resolve } = Promise.withResolvers<void>()
      watch.start(async call => void (call.kind === 'value' && holds(call.value) && resolve()))
      // Waiting for the mark alone would hang if the earlier job failed or was aborted, so its end
      // releases this one too.
      await Promise.race([held, host.harness.waitForTask(earlier, context)])
    } finally {
      await watch.stop()
    }
  }

  async function deliver(id: TaskId, { childId, message, initial }: JobInput, context: Context) {
    const child = await host.metadata(childId)
    // The first message is the task and goes in as it is. A later one is worded for the model by
    // `parentMessageText`, while `data` keeps the parent's plain words.
    const said = initial
      ? { content: message }
      : {
          content: parentMessageText(message),
          data: { id: `parent:${id}`, content: message, source: 'parent' as const },
        }
    return host.scope(async () => {
      await host.options.prepareConversation(child, childId)
      // An abort during the preparation ends the delivery here, before anything is submitted.
      context.abortSignal?.throwIfAborted()
      // The request id comes from the task id, as in `child-job:41`, so a repeated `admit` submits
      // under the same id.
      return (await submitInput(host, childId, { requestId: `child-job:${id}`, ...said }, context)).id
    }, child)
  }

  async function answerTo(
    id: SubmissionId,
    context: Context,
  ): Promise<Pick<ChildResult, 'status' | 'result'>> {
    const submission = await host.harness.submission(id, context)
    if (!submission) throw failure('子任务提交记录不存在')
    const { status, answer, reason } = await submission.wait(context)
    // A submission that ended without an answer becomes a result, not an exception, so the job
    // still completes and the parent can be told.
    if (status !== 'done')
      return reason === 'aborted'
        ? { status: 'cancelled', result: '子任务已停止' }
        : { status: 'error', result: CHILD_FAILED }
    const reply = (await host.commit(tx => tx.entry(answer!)))?.model?.[0]
    if (reply?.role !== 'assistant') throw failure('子任务回答记录不存在，请重新读取任务状态')
    // An answer cut off at the model's length limit is still returned, marked as `limited`.
    return {
      status: reply.stopReason === 'length' ? 'limited' : 'completed',
      result: textOf(reply.content).slice(0, CHILD_RESULT_LENGTH),
    }
  }

  const inBackground = (conversationId: ConversationId) =>
    ({ ownership: { kind: 'conversation' }, conversationId, background: true }) as const

  return {
    tasks: [anchor, job],
    async createChild(tx: Tx, parentId: ConversationId) {
      const taskId = await tx.createTask(anchor, null, inBackground(parentId))
      return (await tx.createConversation({ ownership: { kind: 'task', taskId } })).id
    },
    /** Makes it the child's latest job. */
    async createJob(tx: Tx, input: JobInput) {
      // The predecessor has to be read before this call, because the new job takes its place in
      // `lastQueuedJobId`.
      const jobId = await tx.createTask(job, input, inBackground(input.childId))
      const child = await tx.doc(AgentMetadata, input.childId)
      child.jobTaskId = child.lastQueuedJobId = jobId
      if (input.initial) child.initialJobId = jobId
      return jobId
    },
  }
}
