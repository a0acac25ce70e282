import type { AgentChatMessage } from '#contracts/agent/chat-message'
import type { AgentPendingInput } from '#renderer/agent-chat/drafts/conversation-draft'
import type { AgentFileReference } from '#renderer/agent-chat/files/file-references'
import { collectTurnFileReferences } from '#renderer/agent-chat/files/tool-call-files'
import { standsAside } from '#renderer/agent-chat/outgoing/input-ledger'
import { childTasks } from '#renderer/agent-chat/tools/tool-step'
import { perObject } from './per-object.ts'
import { isDialogue, partsOf, toolsOf, visibleParts } from './visible-parts.ts'

/** A row of the transcript: a message of the user, or all that the agent did about it. */
export type TranscriptGroup = {
  id: string
  /** The message that the row's actions are done to. */
  item: AgentChatMessage
  items: AgentChatMessage[]
  /** All messages that the row shows; `items` joins some. */
  entryIds: string[]
  streaming?: boolean
  /** The conversation hasn't taken it yet. */
  pending?: boolean
  /** What a finished reply has written. */
  files: AgentFileReference[]
}

/** A row whose messages are the same objects as before is itself the same object, and isn't drawn again. */
export function transcriptGroups(
  messages: readonly AgentChatMessage[],
  inputs: readonly AgentPendingInput[],
) {
  const spawned = new Set(messages.flatMap(spawnedFiles))
  const groups: TranscriptGroup[] = []
  let answered: string | undefined
  let reply: AgentChatMessage[] = []
  const endReply = () => reply.length && groups.push(replyGroup(`reply:${answered ?? reply[0]!.id}`, reply))

  for (const message of messages) {
    if (message.role === 'user') {
      endReply()
      groups.push(userGroup(message))
      answered = message.id
      reply = []
    } else if (
      message.report ? !spawned.has(message.report.file) : message.error || visibleParts(message).length
    )
      reply.push(message)
  }
  endReply()

  for (const { id, prompt: content, mentions, attachments } of inputs.filter(input => !standsAside(input)))
    if (!messages.some(message => message.id === id || message.entryId === id))
      groups.push({ ...userGroup({ id, role: 'user', content, mentions, attachments }), pending: true })
  return groups
}

/** The files of sub-agents that have a button in the row that started them, which stands for their reports. */
const spawnedFiles = perObject((message: AgentChatMessage) =>
  toolsOf(message).flatMap(tool =>
    tool.name === 'subagent' ? childTasks(tool).map(({ file }) => file) : [],
  ),
)

const userGroup = perObject((item: AgentChatMessage): TranscriptGroup => ({
  id: item.id,
  item,
  items: [item],
  entryIds: entryIdsOf([item]),
  files: [],
}))

const entryIdsOf = (messages: AgentChatMessage[]) => messages.map(({ id, entryId = id }) => entryId)

const replies = new WeakMap<AgentChatMessage, { messages: AgentChatMessage[]; group: TranscriptGroup }>()

function replyGroup(id: string, messages: AgentChatMessage[]) {
  const known = replies.get(messages[0]!)
  const same =
    known?.messages.length === messages.length && messages.every((each, at) => each === known.messages[at])
  if (same && known.group.id === id) return known.group

  const own = messages.filter(({ report }) => !report)
  const streaming = messages.some(message => message.streaming)
  const group = {
    id,
    item: own.findLast(({ content, error }) => content.trim() || error) ?? messages[0]!,
    items: joinToolRuns(messages),
    entryIds: entryIdsOf(own.length ? own : messages),
    streaming,
    files: streaming ? [] : collectTurnFileReferences(own.flatMap(toolsOf)),
  }
  replies.set(messages[0]!, { messages, group })
  return group
}

/** Models make one message for each step; steps with no words between them read as one run. */
function joinToolRuns(messages: AgentChatMessage[]) {
  const items: AgentChatMessage[] = []
  for (const message of messages) {
    const last = items.at(-1)
    if (last && !last.error && partsOf(last).at(-1)?.type === 'tool' && isOnlySteps(message))
      items[items.length - 1] = { ...last, parts: [...partsOf(last), ...partsOf(message)] }
    else items.push(message)
  }
  return items
}

const isOnlySteps = (message: AgentChatMessage) =>
  !message.report &&
  !message.error &&
  partsOf(message).every(part => (part.type === 'tool' ? !isDialogue(part.tool) : !/\S/.test(part.content)))

/** The agent's own words in a reply, without its steps and the reports of others. */
export const replyText = ({ items }: TranscriptGroup) =>
  items
    .filter(({ report, content }) => !report && content.trim())
    .map(({ content }) => content)
    .join('\n\n')
