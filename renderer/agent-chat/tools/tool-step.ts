/*
 * Works out what a step shows beyond its label: a line on the outcome, a list of details, the
 * output of a command and the sub-agents it concerns. The facts come from readToolCall, and a
 * host's presentation can replace outcome and details. For a failed call detailLines includes the
 * line of outcomeText, so both places use the same words. Sentences made here are already
 * translated, whereas output and the names of sub-agents pass through as they are.
 */
import type { AgentToolCall } from '#contracts/agent/chat-message'
import type { SubAgentSummary } from '#contracts/agent/conversation-view'
import { msg, type Message } from '#contracts/i18n/message'
import { isRecord, trimmed } from '#contracts/json'
import { translateUi } from '#renderer/i18n'
import { failureWords, plainWords, readToolCall } from './read-tool-call.ts'
import { LONGEST_LINE, toolCallTarget } from './tool-call-texts.ts'

/** The texts of a step, from a host that has worked them out itself. They are shown as they are. */
export type ToolStepPresentation = {
  label?: string
  target?: string
  details?: string[]
  outcome?: string
  durationMs?: number
}

export type ChildTask = { file: string; name: string; status: string }

const MOST_DETAILS = 8
const LONGEST_OUTPUT = 6000

/** One line on how the call ended; empty where there is nothing to tell. */
export function outcomeText(tool: AgentToolCall, presentation?: ToolStepPresentation) {
  // Comes even before the host's own outcome, so that the warning to check first can't be hidden.
  if (tool.outcomeUnknown) return translateUi('操作可能已经完成或部分执行，请先核对文件、画布或任务状态。')
  if (presentation?.outcome !== undefined) return presentation.outcome
  if (tool.status === 'error')
    return translateUi(failureWords(tool) || '操作未完成，展开查看原因').slice(0, LONGEST_LINE)
  if (tool.status !== 'success') return ''
  if (tool.name === 'importLocalFile') return translateUi('素材已导入项目，待放入画布')
  // Read from the payload, so results inside a wrapped summary are found too. With two results and
  // complete false, the line says two found and adds that part of the range wasn't searched.
  const { results, complete } = readToolCall(tool).payload
  if (!Array.isArray(results)) return ''
  const found = translateUi(msg`找到 ${results.length} 项`)
  return complete === false ? `${found} · ${translateUi('部分范围未搜索')}` : found
}

/** What an opened row lists. */
export function detailLines(tool: AgentToolCall, presentation?: ToolStepPresentation) {
  const line = (key: string, value: string) => translateUi(msg`${translateUi(key)}：${value}`)
  const target = presentation?.target ?? toolCallTarget(tool)
  // The host's details replace the counted lines entirely and aren't cut to MOST_DETAILS.
  if (presentation?.details) return [...(target ? [line('目标', target)] : []), ...presentation.details]

  // Gives false for anything but a list, or where words declines the count, and the filter at the
  // end drops it. An empty list is still counted as 0.
  const counted = (key: string, list: unknown, words: (count: number) => Message | string | false) => {
    const value = Array.isArray(list) && words(list.length)
    return value && line(key, translateUi(value))
  }
  const { args, result } = readToolCall(tool)
  // What a failed or unfinished call returned isn't counted as done; the lines about its arguments
  // remain.
  const gave = tool.status === 'success' ? result : {}
  // A missing count becomes NaN, which the finite check below leaves out.
  const removed = Number(gave.removedEdgeCount)
  const lines = [
    counted('节点', args.nodeIds, count => msg`${count} 个`),
    counted('节点', args.nodeIds, count => !count && '已清空选择'),
    counted('移动', args.moves, count => msg`${count} 个节点`),
    counted('重命名', args.renames, count => msg`${count} 个节点`),
    counted('连线', args.connections, count => msg`${count} 条`),
    counted('结果', gave.results, count => msg`找到 ${count} 项`),
    counted('结果', gave.items, count => msg`返回 ${count} 项`),
    counted('结果', gave.nodes, count => msg`处理 ${count} 个节点`),
    Number.isFinite(removed) && line('连线', translateUi(msg`移除 ${removed} 条`)),
    tool.status === 'error' && outcomeText(tool, presentation),
    tool.outcomeUnknown && translateUi('已下发的操作需要重新读取状态确认'),
  ]
  // Repeats are removed before the cut, so they don't use up the eight places.
  return [...new Set(lines.filter((each): each is string => Boolean(each)))].slice(0, MOST_DETAILS)
}

/** What a command has printed, and how it ended. */
export function terminalView(tool: AgentToolCall) {
  const { result, text, told } = readToolCall(tool)
  // The first string wins: the device's own words, then stdout, then message. If none is there,
  // plain text is shown, but raw JSON is not.
  const given = [told, result.stdout, result.message].find(each => typeof each === 'string')
  const body = (text && (given ?? plainWords(text))).trimEnd()
  // Counts only at the very end of the output, which is why the body is trimmed first. The
  // sentence is then cut off, as the footer tells the code.
  const trailer = /Command exited with code (\d+)$/.exec(body)
  const stated = Number.isFinite(result.exitCode) ? (result.exitCode as number) : undefined
  // The code in the text outranks the one in the result's field.
  const code = trailer ? Number(trailer[1]) : stated
  const printed = body.slice(0, trailer?.index).trimEnd()
  // Neither a code of 0 nor a missing one spoils a success, but a successful call with exitCode 1
  // still gets a footer.
  const ok = tool.status === 'success' && !code
  const ending = code === undefined ? '失败' : msg`退出码 ${String(code)}`
  return {
    output: printed.length > LONGEST_OUTPUT ? `${printed.slice(0, LONGEST_OUTPUT)}\n…` : printed,
    /** Only for one that has ended badly. */
    footer:
      ok || tool.status === 'running' ? '' : translateUi(tool.status === 'interrupted' ? '已中断' : ending),
  }
}

/** The sub-agents that a call has started or asked about, each as it is doing now. */
export function childTasks(tool: AgentToolCall, subAgents: readonly SubAgentSummary[] = []): ChildTask[] {
  const { args, result } = readToolCall(tool)
  // The two spellings are different tools: subagent takes an action and has children to list only
  // for 'spawn', while for subAgent the name suffices.
  const hasChildren =
    tool.name === 'subagent'
      ? args.action === 'spawn'
      : ['subAgent', 'delegate', 'waitSubAgents', 'getSubAgents'].includes(tool.name)
  if (!hasChildren || !Array.isArray(result.tasks)) return []
  return result.tasks.filter(isRecord).flatMap(({ file, name, status }) => {
    // Without a file a task can't be matched to its sub-agent, so it is left out.
    if (typeof file !== 'string') return []
    // The present status outranks the one recorded in the result, which may be long out of date;
    // with neither, the task is taken to be running.
    const now = subAgents.find(agent => agent.file === file)?.status
    return { file, name: trimmed(name) || 'Agent', status: now ?? (trimmed(status) || 'running') }
  })
}

export const isSubAgentCall = ({ name }: AgentToolCall) => name === 'subAgent' || name === 'subagent'
