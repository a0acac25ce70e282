/*
 * Builds the extension that equips a durable turn with tools, an instruction section and hooks
 * that record its status. Catalog tools go to the host's `executeTool`, while asking, delegating
 * and reporting have handlers of their own. The hooks follow a generation: `running` before a
 * request, `error` or `cancelled` after a broken response, `completed` or `limited` once an answer
 * is yielded. A yielded answer also goes to the parent, if there is one.
 */
import { hash } from 'node:crypto'
import {
  AgentDoc,
  type ConversationId,
  defineExtension,
  GenerationTask,
  hook,
  section,
} from '@earendil-works/pi-durable'
import { textOf } from '#agent-core/message-text'
import { REPORT_TOOL } from '#agent-core/prompts/delegation-texts'
import { createDurableSubagents } from '#agent-core/sub-agents/sub-agent-tools'
import type { AgentToolDefinition } from '#contracts/agent/tool-definition'
import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import { withBrokenReplies } from './broken-replies.ts'
import { type AgentMetadata, KEPT_TEXT_LENGTH, now } from './documents.ts'
import type { DurableAgentRuntime } from './durable-runtime.ts'
import { durableTool } from './durable-tool.ts'
import { isTooLong, SHORT_REST } from './long-summaries.ts'
import { askUser } from './questions.ts'
import { background } from './reading.ts'
import { reportToParent } from './reports.ts'

/** Everything that an agent finds in a durable turn: its tools, its instructions, and who keeps its status. */
export function createAgentExtension(host: DurableAgentRuntime, catalog: AgentToolDefinition[]) {
  const { executeTool, instructions } = host.options
  const subAgents = createDurableSubagents(host, catalog)

  // Metadata is read before the scope is entered, so `host.scope` can refuse a deleted
  // conversation before `work` starts, and `work` gets the same copy without a second read.
  async function inScope<Result>(id: ConversationId, work: (metadata: AgentMetadata) => Promise<Result>) {
    const metadata = await host.metadata(id)
    return host.scope(() => work(metadata), metadata)
  }

  const hostTools = catalog
    .filter(({ name }) => !['askUser', 'subAgent', 'report'].includes(name))
    .map(tool =>
      durableTool<JsonRecord>(host, tool, (args, api, context) =>
        inScope(api.conversationId, metadata => executeTool(tool.name, args, { api, context, metadata })),
      ),
    )
  // Replay is set here whatever the catalog says, because `durableTool` passes it on only when it
  // is `safe`. A catalog without `askUser`, such as the empty one of the first install, yields no
  // tool.
  const asking = catalog
    .filter(({ name }) => name === 'askUser')
    .map(tool =>
      durableTool<JsonRecord>(host, { ...tool, replay: 'safe' }, (...call) => askUser(host, ...call)),
    )
  const report = durableTool<{ content: string }>(host, REPORT_TOOL, async ({ content }, api) => {
    const { parentId } = await host.metadata(api.conversationId)
    if (!parentId) throw failure('当前对话没有父任务')
    // The id comes from the tool's task, so running that task again names the same report, while
    // another call gets its own.
    await reportToParent(host, api.conversationId, {
      requestId: `report:${api.taskId}`,
      status: 'running',
      content,
    })
    return { sent: true }
  })

  const statusKeeper = hook(GenerationTask, {
    async beforeRequest({ messages }, { conversationId: id, models }, { abortSignal: signal }) {
      await inScope(id, () => host.configure(id, { status: 'running' }))
      const { entries } = await (await host.conversation(id)).context(background)
      // Broken replies go in first, so that the picture steps work on the full list of messages
      // the model will read.
      const told = await host.pictures.fill(withBrokenReplies(messages, entries))
      const { provider = '', modelId = '' } =
        (await host.harness.snapshot(AgentDoc, id, background))?.model ?? {}
      // A model that the registry does not know counts as one that reads images.
      const supportsImages = models.getModel(provider, modelId)?.input.includes('image') ?? true
      return {
        messages: await inScope(id, () => host.options.withPictures(told, { supportsImages, signal })),
      }
    },
    async afterResponse(answer, { conversationId: id }) {
      const { stopReason } = answer
      // Other stop reasons leave the status alone here; `onYield` sets it when the answer is
      // final.
      if (stopReason !== 'error' && stopReason !== 'aborted') return
      const status = stopReason === 'error' ? 'error' : 'cancelled'
      // The compaction change for a too long answer is committed together with the status, so
      // neither is stored without the other.
      const agent = isTooLong(answer) ? { compaction: SHORT_REST } : undefined
      await inScope(id, () => host.configure(id, { status }, agent))
    },
    onYield: (answer, { conversationId: id, taskId }) =>
      inScope(id, async ({ parentId }) => {
        const status = answer.stopReason === 'length' ? 'limited' : 'completed'
        const content = textOf(answer.content)
        // The metadata keeps at most 4000 characters; the parent below gets the full text.
        await host.configure(id, { status, result: content.slice(0, KEPT_TEXT_LENGTH), updatedAt: now() })
        // The digest covers the uncut text. If task 7 yields two different answers, they get two
        // ids, `answer:7:` with different endings, while the same answer yielded again gets the
        // same id.
        const digest = hash('sha256', content).slice(0, 20)
        if (parentId && content)
          await reportToParent(host, id, { requestId: `answer:${taskId}:${digest}`, status, content })
        return undefined
      }),
  })

  const workspace = section(
    'workspace',
    ({ conversationId, agent }) => {
      // Tools outside the catalog are described by name and description alone, with a bare object
      // as their parameters.
      const described = agent.tools.map(
        ({ name, description }) =>
          catalog.find(tool => tool.name === name) ?? {
            name,
            description,
            parameters: { type: 'object' as const },
          },
      )
      return inScope(conversationId, metadata => instructions(metadata, described))
    },
    { tag: false },
  )

  return defineExtension({
    name: 'quorvex',
    tools: [...hostTools, ...asking, ...subAgents.tools, report],
    tasks: subAgents.tasks,
    hooks: [statusKeeper],
    sections: [workspace],
  })
}
