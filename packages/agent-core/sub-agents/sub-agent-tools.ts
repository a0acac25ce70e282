/*
 * Offers models the tools to start, message, wait for, stop and inspect children. The single
 * `subagent` tool picks an entry of `actions`, which checks the fields it needs; the separate
 * tools call the same `send`, `wait`, `stop` and `status` directly. `send`, `wait` and `stop` turn
 * a file path into a child through `findChild`, which accepts only children of the calling
 * conversation. Starting and waiting are left to `startChildren` and `waitForChildren`.
 */
import { currentActivity } from '#agent-core/durable/activity'
import type { DurableAgentRuntime } from '#agent-core/durable/durable-runtime'
import { durableTool } from '#agent-core/durable/durable-tool'
import type { DelegatedTask } from '#agent-core/durable/runtime-options'
import { stopConversation } from '#agent-core/durable/stopping'
import {
  MORE_CHILDREN,
  SUB_AGENT_TOOLS,
  UNINHERITED_TOOLS,
  workerInstructions,
} from '#agent-core/prompts/delegation-texts'
import type { AgentToolDefinition } from '#contracts/agent/tool-definition'
import { failure } from '#contracts/errors'
import { mapAsync } from '#contracts/sequential'
import { createChildJobs } from './child-jobs.ts'
import { type ChildReference, type DelegatingCall, messageChild, startChildren } from './delegation.ts'
import { waitForChildren } from './waiting.ts'

/**
 * A list of this length is taken as cut.
 */
export const MOST_LISTED_CHILDREN = 100

/**
 * One shape serves all actions, so everything but the action is optional and each action checks
 * its own fields.
 */
type WorkerRequest = {
  action: keyof typeof actions
  name?: string
  message?: string
  file?: string
  files?: string[]
}

/** The main conversation gets the one tool `subagent`; a profile that may delegate gets the five others. */
export function createDurableSubagents(host: DurableAgentRuntime, catalog: AgentToolDefinition[]) {
  // The tools and the returned `tasks` share this object, so the tools queue tasks of exactly the
  // definitions handed to the caller.
  const jobs = createChildJobs(host)
  // Joins what lasts, the host and the jobs, with the `api` and `context` of a single call.
  const tool = <Args>(
    definition: AgentToolDefinition,
    work: (call: DelegatingCall, args: Args) => Promise<unknown>,
  ) => durableTool<Args>(host, definition, (args, api, context) => work({ host, jobs, api, context }, args))
  const { subagent, subAgent, messageSubAgent, waitSubAgents, stopSubAgent, getSubAgents } = SUB_AGENT_TOOLS
  // A catalog entry replaces only the description; the rest of the definition stays the built-in
  // one.
  const { description = subAgent.description } = catalog.find(({ name }) => name === 'subAgent') ?? {}

  return {
    tasks: jobs.tasks,
    tools: [
      tool<WorkerRequest>(subagent, manageWorkers),
      tool<{ tasks: DelegatedTask[] }>({ ...subAgent, description }, (call, { tasks }) =>
        delegate(call, tasks),
      ),
      tool<{ file: string; prompt: string }>(messageSubAgent, (call, { file, prompt }) =>
        send(call, file, prompt),
      ),
      tool<{ files: string[] }>(waitSubAgents, (call, { files }) => wait(call, files)),
      tool<{ file: string }>(stopSubAgent, (call, { file }) => stop(call, file)),
      tool<{ files?: string[] }>(getSubAgents, (call, { files }) => status(call, files)),
    ],
  }
}

const actions = {
  spawn(call: DelegatingCall, { name, message }: Omit<WorkerRequest, 'action'>) {
    // A name or message of spaces alone counts as missing.
    if (!name?.trim() || !message?.trim()) throw failure('启动子任务需要任务名和说明')
    return spawn(call, name.trim(), message.trim())
  },
  send(call: DelegatingCall, { file, message }: { file?: string; message?: string }) {
    // Trimming is only for the test: the message is sent with its own spacing.
    if (!file || !message?.trim()) throw failure('请提供子任务路径和补充说明')
    return send(call, file, message)
  },
  stop(call: DelegatingCall, { file }: { file?: string }) {
    if (!file) throw failure('请提供子任务路径')
    return stop(call, file)
  },
  // The one action that works without arguments: no files means the conversation's children in
  // general.
  status: (call: DelegatingCall, { files }: { files?: string[] }) => status(call, files),
  wait(call: DelegatingCall, { files }: { files?: string[] }) {
    // With an empty list there would be nothing to wait for, and the call would end at once with
    // no results.
    if (!files?.length) throw failure('请提供要等待的子任务路径')
    return wait(call, files)
  },
}

async function manageWorkers(call: DelegatingCall, request: WorkerRequest) {
  // A conversation with a parent is itself a child, so it can't use this tool to start or manage
  // others.
  const { parentId } = await call.host.metadata(call.api.conversationId)
  if (parentId) throw failure('子任务只能由主对话管理')
  return actions[request.action](call, request)
}

/** A worker has its parent's tools, but can neither ask nor hand work on. */
async function spawn(call: DelegatingCall, name: string, task: string) {
  const names = await call.host.toolNames(call.api.conversationId)
  const tools = names.filter(tool => !UNINHERITED_TOOLS.includes(tool))
  const children = await startChildren(call, [{ name, task, tools, instructions: workerInstructions(name) }])
  // The child's answer is not part of this result. The status is the fixed starting one; `status`
  // or `wait` tells how the child gets on.
  return { tasks: children.map(({ file }) => ({ name, file, task, status: 'queued' })) }
}

async function delegate(call: DelegatingCall, tasks: DelegatedTask[]) {
  const { host, api } = call
  const { delegation } = host.options
  // Checked before any child exists, so a refused call leaves nothing behind.
  if (!delegation && tasks.some(({ agent, team }) => agent || team)) throw failure('当前运行器未配置子代理')
  const parent = await host.metadata(api.conversationId)
  const parentTools = await host.toolNames(api.conversationId)
  // Without a configured delegation the spread adds nothing, and the child falls back to its
  // parent's tools in `startChildren`. A plan is spread last, so its fields win over those of the
  // task.
  const planned = await mapAsync(tasks, async ({ name, task, agent, team }) => ({
    name,
    task,
    ...(await host.scope(() => delegation?.({ name, task, agent, team }, parent, parentTools), parent)),
  }))
  const children = await startChildren(call, planned)
  // If any child was adopted without a job, new input from the user does not end the wait early.
  return waitForChildren(call, children, { steerable: !children.some(({ legacy }) => legacy) })
}

async function send(call: DelegatingCall, file: string, message: string) {
  const { childId } = await findChild(call, file)
  return { accepted: true, jobId: await messageChild(call, childId, message), file }
}

async function wait(call: DelegatingCall, files: string[]) {
  // Each path is resolved before the wait begins, so one that is not a child of this conversation
  // fails the whole call.
  return waitForChildren(call, await mapAsync(files, file => findChild(call, file)))
}

async function stop(call: DelegatingCall, file: string) {
  await stopConversation(call.host, (await findChild(call, file)).childId)
  return { stopped: true, file }
}

async function status({ host, api, context }: DelegatingCall, files?: string[]) {
  const children = await host.options.resolveChildren(api.conversationId, files, context)
  const tasks = await mapAsync(children, async ({ id }) => {
    const { name, file, task = '' } = await host.metadata(id)
    const { status, result, needsResume } = await currentActivity(host, id)
    return { name, file, task, status, result, needsResume }
  })
  // Exactly 100 children can't be told from a longer list that was cut, so the note is added then
  // too. A request for named files never gets it.
  const cut = !files && tasks.length >= MOST_LISTED_CHILDREN
  return { tasks, ...(cut && { truncated: true, instruction: MORE_CHILDREN }) }
}

async function findChild({ host, api, context }: DelegatingCall, file: string): Promise<ChildReference> {
  const [found] = await host.options.resolveChildren(api.conversationId, [file], context)
  const child = found && (await host.metadata(found.id))
  // A path that led to no child fails here as well: its parent id is undefined and differs from
  // the conversation's.
  if (child?.parentId !== api.conversationId || child.deleted) throw failure('子任务不属于当前对话或已删除')
  return {
    childId: found!.id,
    jobId: child.jobTaskId ?? undefined,
    file,
    name: child.name,
    task: child.task ?? '',
  }
}
