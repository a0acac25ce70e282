/*
 * Makes children and queues messages for them, within a commit of the calling tool.
 * `startChildren` gives each task a conversation, metadata, tools and a first job; `messageChild`
 * adds one job behind the last one queued. Both first read a document that belongs to the tool's
 * task and return what it holds, so a repeated call creates nothing twice. Children that have no
 * job get their task submitted directly once the commit is through.
 */
import type { Context } from '@earendil-works/chord/context'
import {
  configure,
  type ConversationId,
  defineDoc,
  type TaskId,
  type ToolExecutionApi,
  type ToolTaskInput,
  type Tx,
} from '@earendil-works/pi-durable'
import { AgentMetadata, DOCUMENT, inheritedMetadata, plain } from '#agent-core/durable/documents'
import { beginMetadata, type DurableAgentRuntime, livingMetadata } from '#agent-core/durable/durable-runtime'
import { submitInput } from '#agent-core/durable/inputs'
import type { DelegatedTask, DelegationPlan } from '#agent-core/durable/runtime-options'
import { mapAsync } from '#contracts/sequential'
import type { ChildJobs } from './child-jobs.ts'

export type ChildReference = {
  childId: ConversationId
  jobId?: TaskId
  file: string
  name: string
  task: string
}

/** `legacy`: owned by the tool call itself, as children once were, and without a job. */
type StartedChild = ChildReference & { index?: number; legacy?: true }

/** By these two, a call that runs again finds what it made the first time. */
const Delegation = defineDoc<{ refs: StartedChild[] }>({
  ...DOCUMENT,
  kind: 'quorvex.delegation',
  scope: 'task',
  // An empty list means that nothing has been recorded yet.
  initial: () => ({ refs: [] }),
})
const ChildMessage = defineDoc<{ id: number }>({
  ...DOCUMENT,
  kind: 'quorvex.child-message',
  scope: 'task',
  // Zero stands for a message not yet queued.
  initial: () => ({ id: 0 }),
})

export type DelegatingCall = {
  host: DurableAgentRuntime
  jobs: ChildJobs
  api: ToolExecutionApi
  context: Context
}

/** Makes a child for each task and sets it to work. */
export async function startChildren(call: DelegatingCall, tasks: (DelegatedTask & DelegationPlan)[]) {
  const { host, jobs, api, context } = call
  const parentId = api.conversationId
  const parentTools = await host.toolNames(parentId)

  const children = await api.commit(async tx => {
    const parent = plain(await livingMetadata(tx, parentId))
    const delegation = await tx.doc(Delegation, api.taskId)
    // Children owned by the tool call itself may exist without a record here. They are looked up
    // and recorded before new ones are considered, or the same tasks would be started again.
    if (!delegation.refs.length) delegation.refs = await ownedChildren(tx, api.taskId)
    if (delegation.refs.length) return plain(delegation.refs)

    const order = (await tx.task(api.taskId))?.input as ToolTaskInput | undefined
    delegation.refs = await mapAsync(tasks, async ({ name, task, tools, instructions, metadata }, index) => {
      const childId = await jobs.createChild(tx, parentId)
      // Later entries win: a plan's metadata overrides what the parent hands down, and the fields
      // written out here override both.
      const { file } = await beginMetadata(tx, childId, {
        ...inheritedMetadata(parent),
        ...metadata,
        name,
        task,
        parentId,
        parentFile: parent.file,
        delegationIndex: index,
        ...(order?.kind === 'model' && { orderedIn: order.assistant }),
        status: 'queued',
      })
      // The parent's tools are used only when a task names none; an empty list counts as named and
      // leaves just `report`.
      await configure(tx, childId, {
        tools: host.toolsNamed([...(tools ?? parentTools), 'report']),
        ...(instructions && { instructions }),
      })
      const jobId = await jobs.createJob(tx, { childId, message: task, initial: true })
      return { childId, jobId, file, name, task }
    })
    return plain(delegation.refs)
  }, context)

  // No job carries the task of these children. The request id is made of the tool's task and the
  // child's index, such as `delegate:7:0`, so it is the same on each run.
  const adopted = children.filter(({ legacy }) => legacy)
  await Promise.all(
    adopted.map(async ({ childId, task, index }) => {
      const requestId = `delegate:${api.taskId}:${index}`
      await (await submitInput(host, childId, { requestId, content: task }, context)).wait(context)
    }),
  )
  return children
}

async function ownedChildren(tx: Tx, ownerTaskId: TaskId) {
  const { items } = await tx.scanConversations({ ownerTaskId }, 8)
  const children = await mapAsync(items, async ({ id }) => {
    const { file, name, task = '', delegationIndex: index = 0 } = await tx.doc(AgentMetadata, id)
    return { childId: id, file, name, task, index, legacy: true as const }
  })
  // Restores the order of the tasks, so that a child's place in the list is the same as in the
  // call.
  return children.sort((one, other) => one.index - other.index)
}

/** Messages reach a child in the order in which they were sent. Answers the job that carries this one. */
export function messageChild(
  { jobs, api, context }: DelegatingCall,
  childId: ConversationId,
  message: string,
) {
  return api.commit(async tx => {
    const parent = await livingMetadata(tx, api.conversationId)
    const child = await livingMetadata(tx, childId)
    const sent = await tx.doc(ChildMessage, api.taskId)
    if (sent.id) return sent.id

    // Only an explicit `false` in the parent turns memory off; an absent value counts as on.
    child.memoryEnabled = parent.memoryEnabled !== false
    if (child.initialJobId && !child.initialAdmitted) child.status = 'queued'
    // With jobs 5 and 8 queued, the new one waits for 8, which in turn waits for 5. The other two
    // fields serve children that have no `lastQueuedJobId`.
    const afterAdmission = child.lastQueuedJobId ?? child.jobTaskId ?? child.initialJobId
    sent.id = await jobs.createJob(tx, { childId, message, ...(afterAdmission && { afterAdmission }) })
    return sent.id
  }, context)
}
