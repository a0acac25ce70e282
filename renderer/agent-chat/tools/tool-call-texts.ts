/*
 * Sorts tool calls into kinds and finds the words for their rows: what a call does, what it works
 * on and what is wrong with it. Sets of tool names do the sorting; for nodeTools the function
 * named in the arguments counts as well. A label is sought from the particular to the general,
 * first by arguments, then by node function, then by tool name, and last comes a generic word.
 * Labels and issues are message keys that the caller translates, while a target is drawn from the
 * arguments.
 */
import type { AgentToolCall } from '#contracts/agent/chat-message'
import { isRecord, trimmed, type JsonRecord } from '#contracts/json'
import { asRecord, readToolCall } from './read-tool-call.ts'
import { nodeFunctionLabels, toolLabels } from './tool-labels.ts'

export type ToolCallKind = 'command' | 'search' | 'read' | 'action'

const names = (text: string) => new Set(text.trim().split(/\s+/))

const COMMANDS = names('bash powershell ffmpeg ffprobe')
const SEARCHES = names('grep find webSearch searchInspirationLibrary findCanvasNodes')
const READS = names(`
  read ls webFetch readDocument getDocument readSkill listSkills readWorkspaceFile listWorkspaceFiles getCanvas
  getCanvasNodes getCanvasEdges getAppState getNodeTools listProjects inspectImage inspectCanvasImages inspectVideo
  inspectReference probeMedia analyzeAudioSilence teamResources readCameras readStage getStageLibrary getSubAgents
  localToolInfo locateLocalFiles getInspirationLibraryCatalog getDirectorGuide inspectTrajectory inspectDocument
  listWorkspaceProjects listProjectCanvases readProjectCanvas`)
/**
 * Matched against the function name without its prefix, so 'node:getText' is found here as
 * getText.
 */
const READING_FUNCTIONS = names(`
  getClip getStoryboard listStoryboards exportStoryboard getConfig getText getGenerationStatus listImagePresets
  getDirectorAssets readDirector getDirectorGuide inspectScene inspectDirectorTrajectory`)
/**
 * This set and the next hold names that are also in READS. They choose the wording of a row, not
 * its kind.
 */
const FILE_READS = names('read readWorkspaceFile')
const CANVAS_VIEWS = names('getCanvas getCanvasNodes getCanvasEdges')
const WITH_PATH = names(`
  read readWorkspaceFile write edit ls writeWorkspaceFile importLocalFile exportWorkspaceFile revealLocalFile`)

/**
 * In characters; it also bounds the failure line in tool-step.
 */
export const LONGEST_LINE = 180

export function toolCallKind(tool: AgentToolCall): ToolCallKind {
  // Whatever none of the sets knows ends as an action, so a new tool that merely reads must be
  // added to READS to be shown as reading.
  if (COMMANDS.has(tool.name)) return 'command'
  if (SEARCHES.has(tool.name)) return 'search'
  return READS.has(tool.name) || READING_FUNCTIONS.has(nodeFunction(tool)) ? 'read' : 'action'
}

export const commandText = (tool: AgentToolCall) =>
  COMMANDS.has(tool.name) ? trimmed(readToolCall(tool).args.command) : ''

/** The function that a call asks of a node, without its `node:`. */
export const nodeFunction = (tool: AgentToolCall) =>
  (tool.name === 'nodeTools' && /^node:(.+)/.exec(trimmed(readToolCall(tool).args.name))?.[1]) || ''

/** What the call does; a message key. */
export function toolCallLabel(tool: AgentToolCall) {
  const { args } = readToolCall(tool)
  const called = nodeFunction(tool)
  // The function's own arguments are nested one level down in args.args, which may be a record or
  // its JSON text.
  if (called === 'updateDirectorAsset') return stageAssetLabel(asRecord(args.args))
  return (
    labelsByArguments.get(tool.name)?.(args) ??
    nodeFunctionLabels.get(called) ??
    toolLabels.get(tool.name) ??
    '操作工具'
  )
}

/**
 * Only own keys count, since the key comes from the call's arguments and a word such as
 * 'constructor' would otherwise find an inherited member.
 */
const among = (labels: Record<string, string>, key: unknown) =>
  typeof key === 'string' && Object.hasOwn(labels, key) ? labels[key] : undefined

const stageAssetLabel = ({ action }: JsonRecord) =>
  among({ copy: '复制整体道具', remove: '删除整体道具', ungroup: '拆开道具' }, action) ?? '调整整体道具'

const labelsByArguments = new Map(
  Object.entries<(args: JsonRecord) => string | undefined>({
    // Other actions give undefined, which lets toolCallLabel go on to the more general labels. The
    // entries for stage assets have a default of their own and so end the search.
    subagent: ({ action }) => among({ wait: '等待子任务' }, action),
    updateStageAsset: stageAssetLabel,
    addStageAsset: ({ kind }) => among({ actor: '添加人偶', set: '搭建场景' }, kind) ?? '添加道具',
    readDocument: ({ section }) =>
      among(
        { scene: '读取场景', plan: '读取动画方案', history: '读取历史方案', schema: '读取可编辑参数' },
        section,
      ),
    editDocument({ operations }) {
      // An operation that is no record becomes false: it matches neither section, but it keeps the
      // list from being scene only.
      const sections = Array.isArray(operations) ? operations.map(each => isRecord(each) && each.section) : []
      if (!sections.includes('scene') && !sections.includes('plan')) return undefined
      // Scene alone is a change to the scene; scene with plan, or with anything else, is named as
      // a change to the animation.
      return sections.every(section => section === 'scene') ? '修改场景草稿' : '修改动画草稿'
    },
  }),
)

/**
 * The first match wins. commandText stands in as a test, so a command tool with a blank command is
 * passed over and shows its plain label.
 */
const activities: [applies: (tool: AgentToolCall) => unknown, running: string, done: string][] = [
  [commandText, '正在运行', '已运行'],
  [({ name }) => FILE_READS.has(name), '正在读取文件', '已读取文件'],
  [({ name }) => CANVAS_VIEWS.has(name), '正在查看画布', '已查看画布'],
  [({ name }) => SEARCHES.has(name), '正在搜索', '已搜索'],
]

/** The short label of a row, which tells doing from done; a message key. */
export function toolActivityLabel(tool: AgentToolCall) {
  // No match leaves both words undefined. Then, as for a call that failed or was interrupted, the
  // full label is used.
  const [, running, success] = activities.find(([applies]) => applies(tool)) ?? []
  return (
    (tool.status === 'running' && running) || (tool.status === 'success' && success) || toolCallLabel(tool)
  )
}

/** What the call works on: a command, a path, a query or an address. */
export const toolCallTarget = (tool: AgentToolCall) => wholeTarget(tool).slice(0, LONGEST_LINE)

function wholeTarget(tool: AgentToolCall) {
  const { args } = readToolCall(tool)
  if (WITH_PATH.has(tool.name)) return trimmed(args.path)
  if (tool.name === 'listWorkspaceFiles') return trimmed(args.pathPrefix)
  if (SEARCHES.has(tool.name)) return trimmed(args.query) || trimmed(args.pattern)
  // URL.parse gives null for an invalid address, and the target then ends up empty. Of a valid one
  // only host and path are shown, without query or fragment.
  const url = tool.name === 'webFetch' && URL.parse(trimmed(args.url))
  // Runs of white space become one space, so ' ls\n -l ' reads 'ls -l' on a single line.
  return url ? url.host + url.pathname : commandText(tool).replace(/\s+/g, ' ')
}

/** What is wrong with these calls, the gravest first; a message key, or empty. */
export function toolCallIssue(...tools: AgentToolCall[]) {
  // Stands before the statuses because a call may have both: one that failed with an unknown
  // outcome is reported as unconfirmed.
  if (tools.some(tool => tool.outcomeUnknown)) return '结果待确认'
  if (tools.some(tool => tool.status === 'error')) return '失败'
  return tools.some(tool => tool.status === 'interrupted') ? '已中断' : ''
}
