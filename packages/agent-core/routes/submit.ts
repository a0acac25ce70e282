/*
 * Admits a user's message, or a request to compact the context, into a conversation. The body is
 * checked first, then the conversation is found or imported, and the rest runs under its lock: a
 * request seen before gets its earlier receipt, and a new one goes through `admit`. There the
 * tools, model and content are prepared before anything changes, then history is cut if a message
 * is being resent, the settings are stored, and the input or compaction is handed to the host
 * last.
 */
import type { CompactionInput, ConversationId } from '@earendil-works/pi-durable'
import {
  type AgentCall,
  isEmptyMessage,
  readCanvasId,
  readMemorySwitch,
  readMessage,
  readModelChoice,
  textIn,
  titleOf,
} from '#agent-core/agent-call'
import { type AgentMetadata, now } from '#agent-core/durable/documents'
import { inputReceipt, submitInput } from '#agent-core/durable/inputs'
import { compactionFor } from '#agent-core/durable/long-summaries'
import { allPages } from '#agent-core/durable/reading'
import { findOrImportConversation } from '#agent-core/scopes/find-conversation'
import { thinkingLevelOf } from '#agent-core/scopes/scope-models'
import type { ScopeRuntime } from '#agent-core/scopes/scope-runtime'
import { isUuidShaped, NEW_CONVERSATION_NAME } from '#contracts/agent/conversation-ids'
import type { CompactionReceipt, SubmitReceipt } from '#contracts/agent/conversation-requests'
import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import { resolveRequestLocale } from '#runtime-core/translation'
import { editHistory } from './edit-history.ts'
import { keepCourse } from './fork.ts'

type Submission = ReturnType<typeof readSubmission>

/** Takes a message, or a request to compact. Every step may be repeated under the same `inputId`. */
export async function submit(runtime: ScopeRuntime, call: AgentCall, body: JsonRecord, file: string) {
  // Checked before the lookup, so a malformed request imports nothing.
  const submission = readSubmission(body, file)
  const { id } = await findOrImportConversation(runtime, file)
  return runtime.lock(file, async () => {
    // Looked up inside the lock, so two copies of one request cannot both find nothing and be
    // admitted twice.
    const receipt =
      (await earlierReceipt(runtime, id, submission)) ?? (await admit(runtime, id, submission, call))
    return { ...receipt, file } satisfies SubmitReceipt | CompactionReceipt
  })
}

function readSubmission(body: JsonRecord, file: string) {
  const { inputId, observerId, whenBusy = 'steer' } = body
  const memoryEnabled = readMemorySwitch(body)
  if (!isUuidShaped(inputId)) throw failure('消息编号无效')
  if (!file) throw failure('请先创建对话')
  const compacts = body.action === 'compact'
  const message = readMessage(body)
  // A compaction needs no text of its own.
  if (isEmptyMessage(message) && !compacts) throw failure('请先输入内容')
  if (whenBusy !== 'steer' && whenBusy !== 'followUp') throw failure('消息处理方式无效')
  return {
    data: { id: inputId, ...message },
    observerId,
    whenBusy,
    memoryEnabled,
    choice: readModelChoice(body),
    canvasId: compacts ? '' : readCanvasId(body),
    resendFrom: textIn(body.resendFrom),
    resumeInputId: textIn(body.resumeInputId),
    // a compaction has no request id: it is found again by its instructions
    compaction:
      compacts &&
      `Follow the default context summarization rules. Internal operation receipt: ${inputId}. Do not include this receipt in the summary.`,
  } as const
}

async function earlierReceipt({ host }: ScopeRuntime, id: ConversationId, { data, compaction }: Submission) {
  const earlier = await host.commit(tx => tx.submissionByRequest(id, data.id))
  // The `inputId` served as request id when the message was submitted, which is how a repeat finds
  // it.
  if (earlier) return { submissionId: earlier.id, ...(await inputReceipt(host, id, { inputId: data.id })) }
  if (!compaction) return
  const query = { conversationId: id, kind: 'pi.compaction', order: 'descending' } as const
  // Reads through all compaction tasks, newest first, in pages of 100. The match is on the exact
  // instructions, so a change to their wording would leave earlier requests unrecognized.
  const tasks = await host.commit(tx => allPages(cursor => tx.scanTasks(query, 100, cursor)))
  const task = tasks.find(({ input }) => (input as CompactionInput).instructions === compaction)
  return task && { taskId: task.id }
}

async function admit(
  runtime: ScopeRuntime,
  id: ConversationId,
  submission: Submission,
  { request, signal }: AgentCall,
) {
  const { host, options } = runtime
  const { data, choice, compaction, canvasId, memoryEnabled, resendFrom, resumeInputId, whenBusy } =
    submission
  /** The sender must still be there to see what comes of it. */
  async function step<Result>(work: Promise<Result>) {
    // The check comes after the work, so a finished step stays done even if the sender has left. A
    // repeat under the same `inputId` goes through the steps again.
    const result = await work
    signal.throwIfAborted()
    runtime.observers.assertWatching(id, submission.observerId)
    return result
  }

  await step(host.loadTools())
  const { ref, contextWindow } = await runtime.models.resolve(choice)
  const metadata = await host.metadata(id)
  // Runs in the conversation's scope with the metadata just read, which also decides which set of
  // tools applies.
  const tools = await host.scope(() => allowedTools(runtime, id, metadata, canvasId), metadata)
  const content = await step(
    host.scope(() => (compaction ? '' : options.contextualInput(data, signal)), metadata),
  )
  // Refused before the edit and the configuration below, so a paused message that has already been
  // taken up changes nothing.
  if (resumeInputId && !metadata.pausedInputs?.some(paused => paused.id === resumeInputId))
    throw failure('这条消息已接入任务，无法再调整', 409)
  // The edit is made under the message's own id: a repeat after a later failure finds it done and
  // does not cut again.
  if (resendFrom)
    await step(
      editHistory(runtime, id, {
        messageIds: [resendFrom],
        cut: true,
        requestId: data.id,
        // Called only if further messages of the user would be lost with the one resent; the copy
        // is then forked before the cut is written.
        beforeLoss: () => keepCourse(runtime, id),
      }),
    )

  const thinkingLevel = thinkingLevelOf(choice)
  // A function of the metadata, so name and parent come from what `configure` passes in. The title
  // is taken from the message only while the default name stands, and a name the user chose is
  // kept.
  const chosen = ({ name, parentId }: AgentMetadata): Partial<AgentMetadata> => ({
    ...choice,
    thinkingLevel,
    contextWindow,
    memoryEnabled,
    locale: resolveRequestLocale(request.headers['accept-language']) || 'zh-CN',
    updatedAt: now(),
    ...(canvasId && { canvasId }),
    ...(name === NEW_CONVERSATION_NAME && { name: titleOf(data, 80) || name }),
    ...(parentId && !compaction && { jobTaskId: null }),
  })
  const agent = { model: ref, thinkingLevel, tools: host.toolsNamed(tools) }
  // Derived from the live state and the context window of the model now chosen, so a switch of
  // model also changes when or how the context is compacted.
  const summarizing = compactionFor(await host.live(id), contextWindow)
  await step(host.configure(id, chosen, { ...agent, compaction: summarizing }))
  // A compaction ends here: it submits no input and is answered with its task instead of a
  // submission.
  if (compaction) return { taskId: await host.compact(id, compaction) }

  const { id: submissionId } = await submitInput(host, id, { requestId: data.id, content, data, whenBusy })
  // Dropped from the paused ones only after the new input is in, so a failed submission leaves the
  // paused message where it was.
  if (resumeInputId)
    await host.configure(id, ({ pausedInputs = [] }) => ({
      pausedInputs: pausedInputs.filter(paused => paused.id !== resumeInputId),
    }))
  return { submissionId, ...(await inputReceipt(host, id, { inputId: data.id })) }
}

/** A sub-agent keeps what it was given; a main conversation has what the user allows now. */
async function allowedTools(
  { host, options }: ScopeRuntime,
  id: ConversationId,
  metadata: AgentMetadata,
  canvasId: string,
) {
  // A team member or a conversation with an agent profile also keeps its present tools.
  if (metadata.parentId || metadata.teamName || metadata.agentProfile) return host.toolNames(id)
  // Canvas tools are offered if this request names a canvas or the conversation already has one.
  const onCanvas = canvasId || metadata.canvasId ? options.canvasTools : []
  return ['subagent', ...[...(await options.createTools({})), ...onCanvas].map(({ name }) => name)]
}
