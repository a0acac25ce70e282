/*
 * Derives one status, result and failure for a conversation from its live state, its metadata and
 * its newest tasks. Live work wins; next comes the job named in the metadata, else the newest
 * generation task. With neither, an imported failure or the stored status speaks. Small helpers
 * build the answer and put a failed outcome into words for the user.
 */
import type { ConversationId, EntryId, LiveState, TaskOutcome } from '@earendil-works/pi-durable'
import type { AgentFailure, AgentStatus } from '#contracts/agent/conversation-view'
import { isUnpaid, textModelFailureCopy, UNPAID } from '#contracts/models/text-model-errors'
import { type AgentMetadata, GENERATION_TASK } from './documents.ts'
import type { DurableAgentRuntime } from './durable-runtime.ts'
import { background, inputsIn, newestTask, openQuestion } from './reading.ts'

/** What a conversation is doing, or how its last work ended. */
export type AgentActivity = {
  status: AgentStatus
  result: string
  failure: AgentFailure | null
  /** Its last turn failed, and inputs still wait behind it. */
  needsResume?: true
  answerEntryId?: EntryId
}

export const CHILD_FAILED = '子任务未完成，请检查模型配置后重试。'

/** The one rule for the chat, the parent of a sub-agent and the archive. */
export async function readAgentActivity(
  host: DurableAgentRuntime,
  id: ConversationId,
  metadata: AgentMetadata,
  live: LiveState | undefined,
): Promise<AgentActivity> {
  const working = workingStatus(live)
  if (working) return state(working)

  const { jobTaskId, historyTaskId = 0, importedFailure, status = 'completed', result = '' } = metadata
  const job = jobTaskId ? await host.harness.getTask(jobTaskId, background) : undefined
  const turn = await newestTask(host.harness, id, GENERATION_TASK)
  const work = job ?? turn
  if (!work)
    return importedFailure ? failed(importedFailure.taskId, importedFailure.message) : state(status, result)
  // Work at or below the mark reads as completed with an empty result, whatever its outcome: with
  // `historyTaskId` 12, task 12 is passed over and task 13 is judged.
  if (work.id <= historyTaskId) return state('completed')

  // Until the job has an outcome or its checkpoint reaches the `wait` phase, a failed turn is not
  // held against the waiting inputs; the job's own state decides below.
  const delivered = !job || job.state.outcome || (job.state.checkpoint as { phase: string }).phase === 'wait'
  const turnEnd = turn?.state.outcome
  if (delivered && turnEnd && turnEnd.status !== 'completed' && inputsIn(await host.inbox(id)).length) {
    const message =
      reasonOf(turnEnd) === 'no_model'
        ? '当前模型不可用，后续补充仍保留在队列。修复模型设置后发送新消息即可继续，无需重复发送这些补充。'
        : '上一轮执行中断，后续补充仍保留在队列。处理失败原因后发送新消息即可继续，无需重复发送这些补充。'
    // The failure names the turn, even where a job is the work being judged.
    return { ...failed(turn.id, message), needsResume: true }
  }

  const { outcome } = work.state
  if (!outcome) return state('queued')
  if (outcome.status === 'aborted') return state('cancelled', result)
  if (outcome.status !== 'completed')
    return failed(work.id, job ? '子任务启动失败，请检查模型配置后重试。' : turnFailure(outcome, metadata))
  // The turn's outcome gives only the entry id. The status comes from the metadata, where the
  // yield hook may have stored `limited`.
  if (!job)
    return { ...state(status, result), answerEntryId: (outcome.result as { entryId: EntryId }).entryId }
  // A job can complete as a task and still carry `error` in its result; its own text then gives
  // way to the fixed one.
  const end = outcome.result as Pick<AgentActivity, 'status' | 'result'>
  return end.status === 'error' ? failed(job.id, CHILD_FAILED) : state(end.status, end.result)
}

/** A compaction in the background holds nobody up. */
export function workingStatus(live?: LiveState): AgentStatus | undefined {
  if (live?.run) return openQuestion(live) ? 'inputRequired' : 'running'
  if (live?.compactions?.some(({ blocking, trigger }) => blocking || trigger === 'manual')) return 'running'
}

export const currentActivity = async (host: DurableAgentRuntime, id: ConversationId) =>
  readAgentActivity(host, id, await host.metadata(id), await host.live(id))

const state = (status: AgentStatus, result = ''): AgentActivity => ({ status, result, failure: null })

const failed = (taskId: number, message: string): AgentActivity => ({
  status: 'error',
  result: message,
  failure: { taskId, message },
})

const reasonOf = ({ error }: TaskOutcome<unknown>) =>
  (error?.detail as { reason?: string } | undefined)?.reason

function turnFailure(outcome: TaskOutcome<unknown>, { providerId }: AgentMetadata) {
  const reason = reasonOf(outcome)
  if (reason === 'no_model') return '当前模型不可用，请检查模型设置后重新发送。'
  // Only `model_error` has its message interpreted. Another reason, or none, gets the general
  // text.
  if (reason !== 'model_error') return '任务执行中断，已完成的内容保留，请重新发送以继续。'
  return modelFailureText(providerId, outcome.error?.message)
}

export const modelFailureText = (providerId?: string, message = '') =>
  isUnpaid(providerId, message) ? UNPAID : textModelFailureCopy(message)
