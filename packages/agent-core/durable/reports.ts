import type { ConversationId } from '@earendil-works/pi-durable'
import { textOf } from '#agent-core/message-text'
import { childReportText } from '#agent-core/prompts/delegation-texts'
import type { AgentInputData } from '#contracts/agent/chat-message'
import type { AgentStatus } from '#contracts/agent/conversation-view'
import { KEPT_TEXT_LENGTH, now } from './documents.ts'
import type { DurableAgentRuntime } from './durable-runtime.ts'
import { background, keptEntries } from './reading.ts'

export type ChildReport = { requestId: string; status: AgentStatus; content: string }

/** The user sees a sub-agent's words at once; the parent's model reads them at its next step, and starts none. */
export async function reportToParent(
  host: DurableAgentRuntime,
  childId: ConversationId,
  { requestId, status, content }: ChildReport,
) {
  const { parentId, file, name, task = '', lastUserAnswer = null } = await host.metadata(childId)
  if (!parentId) return
  const latestUserRequest = await latestInput(host, childId)
  const text = childReportText({
    source: { name, file },
    status,
    task,
    latestUserRequest,
    lastUserAnswer,
    content,
  })

  await host.write(parentId, {
    requestId: `${requestId}:display`,
    entries: [{ kind: 'quorvex.report', data: { file, name, content, status } }],
  })
  await host.configure(parentId, { updatedAt: now() })
  await host.write(parentId, {
    requestId,
    entries: [
      {
        kind: 'quorvex.child-context',
        data: { file, name, status },
        model: [{ role: 'user', content: [{ type: 'text', text }], timestamp: Date.now() }],
      },
    ],
  })
}

/** What a conversation was last asked for. */
async function latestInput(host: DurableAgentRuntime, id: ConversationId) {
  const { entries, messages } = await (await host.conversation(id)).context(background)
  const entry = keptEntries(entries).findLast(({ kind }) => kind === 'quorvex.user' || kind === 'pi.user')
  const message = (entry?.model ?? messages).findLast(said => said.role === 'user')
  const written = (entry?.data as AgentInputData | undefined)?.content
  return (written ?? textOf(message?.content)).slice(0, KEPT_TEXT_LENGTH)
}
