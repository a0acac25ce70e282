// i18n-ignore-file: written for models
import type { AgentToolDefinition } from '#contracts/agent/tool-definition'

/**
 * These rules are written by hand, while the behaviour behind several lies elsewhere: `named` in
 * tool-calls.ts adds the closing part with project and canvas, `execute` there turns down a change
 * in a project that the agent doesn't know to be open, and `laneOf` decides what waits for writes.
 * Whoever changes one of these, or renames a tool, has to change the sentence too, as nothing ties
 * them together.
 */
export const MCP_INSTRUCTIONS = [
  '这些是Quorvex画布工具。先调用 listProjects，再用 switchProject 选择项目，然后用 getCanvas（include: ["canvases"]）和 switchCanvas 找到目标画布。',
  '固定地址跟随当前项目；带 ?project= 的旧地址始终绑定它指定的项目。',
  '先调用 getAppState 确认项目和连接，再用 getCanvas 读取真实的节点类型。',
  '每个回答的最后一段注明这次调用所在的项目和画布。用户可能已打开别的项目或画布：这时的第一次修改不会执行，并会说明现在打开的是什么。',
  '画布内容只能通过画布工具读取和修改；不要通过 workspaceFiles、命令或用户的数据目录查找、读取或编辑画布 JSON。',
  '节点能力先用 getNodeTools 查询，再用 nodeTools 调用；文件用 workspaceFiles，图片用 inspectImage，视频画面用 inspectVideo。',
  '超过 45 秒的调用先返回 {status:"running", callId} 并继续执行；用 getCallResult 取回结果。',
  '连接断开或取消调用不会撤销已经保存的操作；结果待确认时，先读回画布、节点或任务状态，不要直接重复调用。',
  '只读工具（getAppState、getToolCatalog、workspaceFiles 的列出和读取、询价、跨项目读取工具）不排在画布写操作之后，也不需要打开画布页面；顺序重要时，等写操作返回后再读取。',
  '耗时的工具（ffmpeg、inspectVideo、网页搜索、此设备的命令等）在你先前发出的写操作之后开始，之后的写操作不等它们；要用到它们的结果，等它们返回再继续。',
  '只有用户明确要求时才运行模型生成。',
  '图片或视频模型的模式、比例、分辨率、时长、数量和参考上限，以节点 node:getConfig 的返回为准（视频看 modeGuide：每种模式需要连接什么，现有素材是否满足）；模型没有列出的能力就是不支持，不要用其他模式模仿。',
  '用户询问价格时调用真实的询价工具：没有节点时用 listGenerationModels 和 quoteGeneration（工具列表提供时）；已有生成节点先用 quoteCanvasNode；分组用 estimateGroup。询价不会启动生成。整组生成前先请用户确认。',
  '重做片段：在源视频节点上调用 prepareSegmentRemake，再在新节点上调用 setSegments；对重做草稿调用 generateVideo 会立即开始并按报价扣费，没有确认弹窗；用 cancelGeneration 停止；取消工具调用不会停止已经返回的任务。',
  '擦除和标记需要蒙版；只打开对话框并没有完成这些操作。',
  '元素替换、主体移除、字幕移除、背景编辑、人物编辑和视频编辑，在源视频节点上使用 prepareVideoEdit，它只做准备，不会生成；延长视频使用 addNode、connectNodes 和 setConfig 的 extend。',
].join('\n')

/**
 * The spreads below replace `properties` but keep `additionalProperties: false`, so an argument
 * that isn't listed doesn't fit the schema.
 */
const nothing = { type: 'object', properties: {}, additionalProperties: false } as const

/**
 * Has no `overtakesWrites` of its own because the catalogue derives it from `readOnly`, as for the
 * other canvas tools. `quotes` puts the name into the catalogue's `quoteOnly` list.
 */
export const QUOTE_NODE_TOOL: AgentToolDefinition = {
  name: 'quoteCanvasNode',
  readOnly: true,
  quotes: true,
  description:
    '按当前图片或视频节点的真实配置和连线询价，返回实时积分预扣。只读取状态与报价。用于查询一个已有的生成节点。',
  parameters: {
    ...nothing,
    properties: { nodeId: { type: 'string', minLength: 1, maxLength: 128 } },
    required: ['nodeId'],
  },
}

/**
 * `overtakesWrites` gives these the lane 'read', so that `getCallResult` needn't queue behind the
 * very write it asks about. `needsNoProject` lets them through when pages of several projects are
 * open.
 */
export const SELF_TOOLS: AgentToolDefinition[] = [
  {
    name: 'getToolCatalog',
    readOnly: true,
    overtakesWrites: true,
    needsNoProject: true,
    description:
      '只读返回当前 MCP、画布、节点、媒体、素材库、工作区和此设备扩展工具的分组、权限边界与副作用级别。不会调用任何工具或修改内容；先用它决定本轮只需要哪些工具。',
    parameters: nothing,
  },
  {
    name: 'getAppState',
    readOnly: true,
    overtakesWrites: true,
    needsNoProject: true,
    description:
      '列出当前账号已连接的Quorvex页面（画布、面板、可用画布工具）与工作区状态。连接 ready=false 时等待状态同步后重读。画布、面板与文档工具需要页面保持打开；同时打开多个页面时先关掉多余的。',
    parameters: nothing,
  },
  {
    name: 'getCallResult',
    readOnly: true,
    overtakesWrites: true,
    needsNoProject: true,
    description:
      '取回耗时较长的调用的结果。任何工具返回 {status:"running", callId} 时，操作仍在继续，不要重复调用：用这个 callId 查询，未完成时再次返回 running，完成后返回原调用的结果。stop=true 停止该操作。',
    parameters: {
      ...nothing,
      properties: { callId: { type: 'string', minLength: 1, maxLength: 64 }, stop: { type: 'boolean' } },
      required: ['callId'],
    },
  },
]

/**
 * The keys have to match those of `groups` in the catalogue's `describe`, which lists the groups
 * in this order.
 */
export const GROUP_LABELS = {
  canvas: '画布结构、分组、连线和视图',
  projects: '跨项目导航（仅外部 MCP）',
  server: '工作区、网页、素材库和媒体',
  host: '当前桌面主机授权扩展',
}

/**
 * The catalogue hands these on as text. Some carry remarks in brackets, so they can't be compared
 * with tool names.
 */
export const NEED_CONFIRMATION = [
  'nodeTools（chargeableNodeFunctions 与 modelCallingNodeFunctions 里的函数）',
  'writeDocument',
  'workspaceFiles（writeText、writeBinary、remove、rename）',
]

/**
 * Applied in this order, each to the outcome of the one before, so a replacement mustn't contain a
 * later key. For example, "readWorkspaceFile 聊天附件" becomes "workspaceFiles（action: readText）
 * 工作区文件".
 */
const OUTSIDE_WORDS = Object.entries({
  readWorkspaceFile: 'workspaceFiles（action: readText）',
  listWorkspaceFiles: 'workspaceFiles（action: list）',
  writeWorkspaceFile: 'workspaceFiles（action: writeText）',
  聊天附件: '工作区文件',
  本对话绑定画布: '当前连接的画布',
  本次对话所属: 'MCP 当前项目所属',
})

/** Descriptions are written for the chat, which has a conversation and file tools of other names. */
export const forOutsideAgents = ({ description, ...tool }: AgentToolDefinition): AgentToolDefinition => ({
  ...tool,
  description: OUTSIDE_WORDS.reduce((text, [chat, outside]) => text.replaceAll(chat, outside), description),
})
