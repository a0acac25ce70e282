/*
 * Turns a message's parts into what a row draws, and words the lines for tool activity and
 * thinking. Parts with nothing to show are dropped first, then neighbouring reads and searches
 * gather in one group, which `activitySummary` puts into a single line.
 */
import type { AgentChatMessage, AgentMessagePart, AgentToolCall } from '#contracts/agent/chat-message'
import { msg } from '#contracts/i18n/message'
import { readToolCall } from '#renderer/agent-chat/tools/read-tool-call'
import { toolActivityLabel, toolCallKind, toolCallTarget } from '#renderer/agent-chat/tools/tool-call-texts'
import { isSubAgentCall } from '#renderer/agent-chat/tools/tool-step'
import { translateUi } from '#renderer/i18n'
import { perObject } from './per-object.ts'

/** Reads and searches in a row, which change nothing and are told in one line. */
export type ToolActivityGroup = { id: string; type: 'tools'; tools: AgentToolCall[] }

export type VisiblePart = AgentMessagePart | ToolActivityGroup

/** Older conversations have replies that are only a text. */
export const partsOf = ({ id, content, parts }: AgentChatMessage): AgentMessagePart[] =>
  parts?.length ? parts : content ? [{ id, type: 'text', content }] : []

export const toolsOf = (message: AgentChatMessage) =>
  partsOf(message).flatMap(part => (part.type === 'tool' ? part.tool : []))

/** It involves somebody else: the user, or a sub-agent. */
export const isDialogue = (tool: AgentToolCall) =>
  tool.name === 'askUser' || isSubAgentCall(tool) || Boolean(tool.question?.callId)

/**
 * The result is kept for each message object, so a message that changed in place would go on
 * showing its old parts; a change has to come as a new object.
 */
export const visibleParts = perObject((message: AgentChatMessage) => {
  const shown: VisiblePart[] = []
  // Filtering comes before folding: a blank text or a hidden `wait` between two reads doesn't
  // split their group.
  for (const part of partsOf(message).filter(isShown)) {
    const last = shown.at(-1)
    if (part.type !== 'tool' || !folds(part.tool)) shown.push(part)
    else if (last?.type === 'tools') last.tools.push(part.tool)
    else shown.push({ id: part.tool.id, type: 'tools', tools: [part.tool] })
  }
  return shown
})

/**
 * A sub-agent's `wait` or `status` call is hidden only once it has succeeded; one that runs or has
 * failed stays in sight.
 */
function isShown(part: AgentMessagePart) {
  if (part.type !== 'tool') return /\S/.test(part.content)
  const { name, status } = part.tool
  return (
    name !== 'subagent' ||
    status !== 'success' ||
    !['wait', 'status'].includes(String(readToolCall(part.tool).args.action))
  )
}

const folds = (tool: AgentToolCall) => !isDialogue(tool) && ['read', 'search'].includes(toolCallKind(tool))

export function activitySummary(tools: AgentToolCall[]) {
  const running = tools.findLast(({ status }) => status === 'running')
  if (running)
    return [translateUi(toolActivityLabel(running)), toolCallTarget(running)].filter(Boolean).join(' ')
  const reads = tools.filter(tool => toolCallKind(tool) === 'read').length
  // Whatever isn't a read counts as a search, so this holds only for tools that `folds` has let
  // through.
  const searches = tools.length - reads
  // A count of 0 is falsy and drops out with its half of the line.
  return [reads && translateUi(msg`读取 ${reads} 项`), searches && translateUi(msg`搜索 ${searches} 次`)]
    .filter(Boolean)
    .join(translateUi('，'))
    .replace(/^\p{Ll}/u, letter => letter.toUpperCase())
}

export function thinkingLabel(live: boolean, duration?: number) {
  if (live || duration === undefined) return translateUi(live ? '正在思考' : '已完成思考')
  // Rounding comes before the split into minutes: 59.6 becomes 60 and reads as 1 minute 0 seconds,
  // never as 60 seconds.
  const seconds = Math.max(1, Math.round(duration))
  const time = seconds < 60 ? msg`${seconds} 秒` : msg`${Math.floor(seconds / 60)} 分 ${seconds % 60} 秒`
  return translateUi(msg`已思考 ${translateUi(time)}`)
}

/** Whether the end of the transcript itself shows that the agent is at work. */
export function showsActivity(messages: readonly AgentChatMessage[]) {
  // Reports are skipped, as they say nothing about whether the agent itself is at work.
  const last = messages.findLast(({ report }) => !report)
  const part = last?.role === 'assistant' ? partsOf(last).at(-1) : undefined
  if (!part) return false
  return part.type === 'tool'
    ? part.tool.status === 'running'
    : Boolean(last!.streaming) && /\S/.test(part.content)
}
