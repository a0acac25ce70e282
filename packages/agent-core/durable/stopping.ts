import {
  AssistantEntry,
  type ConversationId,
  type EntryDraft,
  InboxDoc,
  LiveDoc,
  type SubmissionId,
  type TaskInspection,
  type Tx,
} from '@earendil-works/pi-durable'
import { noUsage } from '#agent-core/token-counts'
import { filterAsync } from '#contracts/sequential'
import { failuresOf } from '#runtime-core/settle'
import { AgentMetadata, CHILD_JOB_TASK, now, plain } from './documents.ts'
import type { DurableAgentRuntime } from './durable-runtime.ts'
import { servedAsAnswer } from './questions.ts'
import { background, conversationIds, inputData, inputsIn, isSpoken } from './reading.ts'

/** Stops a conversation and all its sub-agents. Inputs that were waiting stay, as paused ones. */
export async function stopConversation(host: DurableAgentRuntime, id: ConversationId) {
  const { run } = (await host.live(id)) ?? {}
  await host.commit(tx => pauseInputs(tx, id))
  const failures = await failuresOf([abort(host, id), stopSubtree(host, id)])
  if (failures.length) throw failures[0]
  if (run) await host.commit(tx => markStop(tx, id))
  await host.commit(async tx => {
    await keepUndelivered(tx, id)
    await placeWaitingEntries(tx, id)
  })
}

/**
 * For after a turn that was stopped. What had been said of its reply is in the log, as stopped; without a word there is
 * nothing, and the chat would show a request that nobody took up.
 */
export async function markStop(tx: Tx, id: ConversationId) {
  const { items } = await tx.scanEntries({ conversationId: id, order: 'descending' }, 20)
  const last = items.flatMap(({ model }) => model?.findLast(isSpoken) ?? [])[0]
  if (!last || last.role === 'assistant' || (last.role === 'toolResult' && last.isError)) return
  const nobody = { api: '', provider: '', model: '', usage: noUsage(), timestamp: Date.now() }
  await tx.appendEntry(AssistantEntry, id, {
    model: [{ role: 'assistant', content: [], stopReason: 'aborted', ...nobody }],
  })
}

/** Marks a conversation and its descendants as deleted, for good, and stops them. */
export async function removeConversation(host: DurableAgentRuntime, id: ConversationId) {
  const removed = await host.admit(async () => {
    const children = new Map<ConversationId | undefined, ConversationId[]>()
    for (const other of await host.commit(conversationIds)) {
      const { parentId } = await host.metadata(other)
      if (parentId) children.set(parentId, [...(children.get(parentId) ?? []), other])
    }
    const family = new Set([id])
    for (const member of family) for (const child of children.get(member) ?? []) family.add(child)
    return host.commit(async tx => {
      const marked = []
      for (const member of family) {
        const metadata = await tx.doc(AgentMetadata, member)
        metadata.deleted = true
        marked.push(plain<AgentMetadata>(metadata))
      }
      return marked
    })
  })
  await stopConversation(host, id)
  return removed
}

/** The conversation, then its parent, and so on up to one that has none. */
export async function lineage(host: DurableAgentRuntime, id: ConversationId) {
  const line = new Set([id])
  for (const member of line) {
    const { parentId } = await host.metadata(member)
    if (parentId) line.add(parentId)
  }
  return [...line]
}

const abort = async (host: DurableAgentRuntime, id: ConversationId) =>
  (await host.conversation(id)).abort(background, { background: true })

const childOf = ({ record }: TaskInspection) =>
  record.kind === CHILD_JOB_TASK ? (record.input as { childId: ConversationId }).childId : undefined

async function stopSubtree(host: DurableAgentRuntime, root: ConversationId) {
  const { tasks, submissions } = await host.harness.inspect(background)
  const working = new Set([
    ...tasks.flatMap(task => [task.record.conversationId, childOf(task) ?? []].flat()),
    ...submissions.map(({ conversationId }) => conversationId),
  ])
  const subtree = new Set([root])
  for (const id of working) {
    const line = await lineage(host, id)
    for (const member of line.slice(0, line.indexOf(root) + 1)) subtree.add(member)
  }
  const jobs = tasks.filter(task => subtree.has(childOf(task)!)).map(({ record }) => record.id)
  const descendants = [...subtree].slice(1)
  const failures = await failuresOf([
    ...jobs.map(async job => {
      await host.harness.abortTask(job, background)
      await host.harness.waitForTask(job, background)
    }),
    ...descendants.map(id => abort(host, id)),
  ])
  if (failures.length) throw failures[0]
  for (const id of descendants) await host.commit(tx => placeWaitingEntries(tx, id))
}

/** What the user had queued stays with the conversation, until it is sent again or taken back. */
export async function pauseInputs(tx: Tx, id: ConversationId) {
  const metadata = await tx.doc(AgentMetadata, id)
  const paused = new Map(metadata.pausedInputs?.map(input => [input.id, input]))
  for (const item of inputsIn(await tx.doc(InboxDoc, id))) {
    const data = inputData(item)
    if (data?.id && !servedAsAnswer(metadata, item.id, data.id))
      paused.set(data.id, { ...data, submissionId: item.id, mode: item.mode })
  }
  metadata.pausedInputs = plain([...paused.values()])
}

/** The turn may have taken an input in at the last moment. */
async function keepUndelivered(tx: Tx, id: ConversationId) {
  const metadata = await tx.doc(AgentMetadata, id)
  metadata.stoppedAt = now()
  metadata.pausedInputs = await filterAsync(plain(metadata.pausedInputs ?? []), async input => {
    const submission = await tx.submission(input.submissionId as SubmissionId)
    const undelivered = submission?.status === 'unanswered' && submission.entry === undefined
    return undelivered && !servedAsAnswer(metadata, input.submissionId, input.id)
  })
}

/**
 * A sub-agent's report waits for the turn's next step, which a stopped turn never takes. Left in the inbox, it would
 * keep the conversation from being edited or archived.
 */
async function placeWaitingEntries(tx: Tx, id: ConversationId) {
  const inbox = await tx.doc(InboxDoc, id)
  if ((await tx.doc(LiveDoc, id)).run || inputsIn(inbox).length) return
  const reports = plain(inbox.items).filter(({ entry }) => entry?.kind === 'quorvex.child-context')
  if (!reports.length) return
  inbox.items = plain(inbox.items).filter(item => !reports.some(report => report.id === item.id))
  for (const report of reports)
    tx.placeSubmission(report.id, (await tx.appendEntry(id, report.entry as EntryDraft)).id)
}
