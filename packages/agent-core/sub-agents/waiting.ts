/*
 * Holds the calling tool until its children have finished and shows each change of their status
 * meanwhile. Every child is waited for in parallel, in a race against an early end, which the
 * watches on the parent's inbox and on the children's documents can bring about. However the race
 * is won, the watches are cancelled and every child's result is read anew, so an early end still
 * reports all of them. `advice` then decides whether the model is told that work is still open.
 */
import { withCancel } from '@earendil-works/chord/context'
import {
  type ConversationDocToken,
  type ConversationId,
  InboxDoc,
  type JsonObject,
  LiveDoc,
} from '@earendil-works/pi-durable'
import { type AgentActivity, currentActivity, workingStatus } from '#agent-core/durable/activity'
import { AgentMetadata } from '#agent-core/durable/documents'
import type { DurableAgentRuntime } from '#agent-core/durable/durable-runtime'
import { background, inputsIn } from '#agent-core/durable/reading'
import { textOf } from '#agent-core/message-text'
import { WAIT_ADVICE } from '#agent-core/prompts/delegation-texts'
import { mapAsync } from '#contracts/sequential'
import { CHILD_RESULT_LENGTH, type ChildResult } from './child-jobs.ts'
import type { ChildReference, DelegatingCall } from './delegation.ts'

/**
 * Waits until all children are done, showing their progress on the calling tool. It ends early when one of them
 * needs help, or when the user steers the parent.
 */
export async function waitForChildren(
  call: DelegatingCall,
  children: ChildReference[],
  { steerable = true } = {},
) {
  const { host, api } = call
  const { context, cancel } = withCancel(call.context)
  // The first outcome counts; later calls to resolve or reject it change nothing.
  const early = Promise.withResolvers<'steered' | 'needsResume'>()
  // Entries are replaced in place by the child's index, and each publish sends the whole list.
  const progress: JsonObject[] = children.map(child => ({ ...describe(child), status: 'queued' }))
  const publish = () => api.details({ kind: 'subAgents', tasks: progress }, context)

  /** Looks at a document now and after each change, until the wait is cancelled. */
  async function follow<Value extends JsonObject>(
    document: ConversationDocToken<Value>,
    id: ConversationId,
    look: (value: Readonly<Value>) => unknown,
  ) {
    const watch = await api.watchDoc(document, id, context)
    if (!watch) return
    // The first look is awaited, so its error reaches the caller directly. Later looks run inside
    // the watch, where an error has to be passed to `early` to end the wait.
    await look(watch.value)
    watch.start(async change => {
      try {
        if (change.kind === 'value') await look(change.value)
      } catch (error) {
        // Once the wait is cancelled, a failing look is expected and no longer matters.
        if (!context.abortSignal?.aborted) early.reject(error)
      }
    })
  }

  async function waitFor(child: ChildReference, index: number) {
    const { childId, jobId } = child
    const look = async () => {
      const status = workingStatus(await host.live(childId))
      if (!status && (await currentActivity(host, childId)).needsResume) early.resolve('needsResume')
      // Two documents trigger the same look, so a status that has not changed is not published
      // again.
      if (!status || status === progress[index]!.status) return
      progress[index] = { ...describe(child), status }
      await publish()
    }
    await follow(LiveDoc, childId, look)
    await follow(AgentMetadata, childId, look)
    // The job ends with the answer to its own message, but the child may have more to do. Waiting
    // until it is idle covers that, and also children without a job.
    if (jobId) await api.waitForTask(jobId, context)
    await (await host.conversation(childId)).waitForIdle(context)
    progress[index] = await childResult(host, child)
    await publish()
  }

  let ending
  try {
    await publish()
    // The inbox is looked at right away, so a steering message that is already there ends the wait
    // at once.
    if (steerable)
      await follow(InboxDoc, api.conversationId, inbox => {
        if (inputsIn(inbox).some(({ mode }) => mode === 'steer')) early.resolve('steered')
      })
    ending = await Promise.race([early.promise, Promise.all(children.map(waitFor))])
  } finally {
    cancel() // ends the watches too
  }

  // Read through the host after the cancel, because the entries in `progress` may be stale or
  // still lack a result.
  const tasks = await mapAsync(children, child => childResult(host, child))
  const instruction = advice(ending === 'steered', tasks)
  return instruction ? { tasks, pending: true, instruction } : { tasks }
}

/**
 * Steering comes first, even if a child also needs help. When nothing is open there is no advice,
 * and the caller leaves out `pending`.
 */
function advice(steered: boolean, tasks: ChildResult[]) {
  if (steered) return WAIT_ADVICE.steered
  if (tasks.some(({ needsResume }) => needsResume)) return WAIT_ADVICE.needsResume
  if (tasks.some(({ status }) => ['running', 'queued', 'inputRequired'].includes(status)))
    return WAIT_ADVICE.open
}

const describe = ({ name, file, childId, task }: ChildReference) => ({
  name,
  file,
  conversationId: childId,
  task,
})

async function childResult(host: DurableAgentRuntime, child: ChildReference): Promise<ChildResult> {
  const { deleted, jobTaskId } = await host.metadata(child.childId)
  const named = describe(child)
  // Checked before the activity is read, so that an old answer of a deleted child is not passed
  // on.
  if (deleted) return { ...named, status: 'cancelled', result: '子任务已删除，不再将旧结果用于汇总。' }
  const activity = await currentActivity(host, child.childId)
  const { status, needsResume } = activity
  if (status === 'cancelled') return { ...named, status, result: '子任务已停止，已有内容保留在子对话中。' }
  // a job keeps the whole answer; the metadata only its beginning
  const answered = !jobTaskId && (status === 'completed' || status === 'limited')
  // If no answer text is found, the shorter result of the activity is used.
  const result = (answered && (await lastAnswer(host, child.childId, activity))) || activity.result
  return { ...named, status, result, ...(needsResume && { needsResume }) }
}

async function lastAnswer(host: DurableAgentRuntime, id: ConversationId, { answerEntryId }: AgentActivity) {
  // The recorded entry is preferred because it names the answer exactly; without it, the last
  // assistant message in the child's context is taken.
  const messages = answerEntryId
    ? (await host.commit(tx => tx.entry(answerEntryId)))?.model
    : (await (await host.conversation(id)).context(background)).messages
  return textOf(messages?.findLast(said => said.role === 'assistant')?.content).slice(0, CHILD_RESULT_LENGTH)
}
