// i18n-ignore-file: models read this
import type { AgentToolDefinition } from '#contracts/agent/tool-definition'
import { CUSTOMER_MODEL_DISPLAY_POLICY } from '#contracts/models/model-display'
import { BUILTIN_AGENT_PROMPT, CANVAS_RULES } from './builtin-prompt.ts'

/** What the user has written for the agent, and what the app adds; each may be empty. */
export type PromptTexts = {
  /** Replaces the built-in prompt. */
  system: string
  global: string
  project: string
  memory: string
  additional: string
}

/** The working folder on the device, and the instructions that lie in it and above it. */
export type DeviceContext = { directory: string; contextFiles: { path: string; content: string }[] }

const paragraphs = (...parts: unknown[]) => parts.filter(Boolean).join('\n\n')

function customInstructions({ global, project }: PromptTexts) {
  const text = paragraphs(global, global && project ? `本项目补充：\n${project}` : project)
  return text && `用户自定义说明：\n${text}`
}

/** For a turn of a conversation that is kept in one file. */
export function chatTurnPrompt(texts: PromptTexts, canvasId: string) {
  return paragraphs(
    texts.system || BUILTIN_AGENT_PROMPT,
    texts.additional,
    canvasId
      ? `当前画布 ID：${JSON.stringify(canvasId)}。可以直接调用画布工具读取当前内容。先使用用户已经给出的信息；提问聚焦尚未明确且会影响结果的选择，不要重复询问已知事项。`
      : '本次没有可用的浏览器画布上下文；不要调用或声称已经执行画布工具；只有任务需要画布操作时才要求打开画布。',
    customInstructions(texts),
    texts.memory && `已知用户偏好（本地记忆）：\n${texts.memory}`,
  )
}

const SEEING_MEDIA =
  '对话里附上或提到的截图和图片可以直接分析。用户说「画布上这张图」时，对当前选中的节点调用 inspectCanvasImages。整理、重命名或连接未命名素材时，先用 findCanvasNodes 定位，每批把返回的 1–4 个节点 ID 传给 inspectCanvasImages，并把画面与节点 ID 对应起来；其他项目图片用 inspectImage 读取。素材之间的关系和命名以实际看到的画面为准，只在分不清目标时提问。只是查看素材时使用项目读取工具。probeMedia 给出参数和音轨，analyzeAudioSilence 给出可用于口播粗剪的音量区间，两者都不转写对白。导演台用节点的 inspectScene 或 inspectDirectorTrajectory 核对，文档用 getDocument 核对。没能取得内容时如实说明。'

type DurablePlace = {
  canvasId?: string
  isChild: boolean
  tools: AgentToolDefinition[]
  device: DeviceContext
}

/** For a durable conversation: an agent on the user's device, for whom the canvas is one place to work among others. */
export function durablePrompt(texts: PromptTexts, { canvasId, isChild, tools, device }: DurablePlace) {
  const addendum = paragraphs(
    '用户提出可执行任务时，沿用已有要求和授权推进并核验结果；只在真正阻塞时提问。运行中的新消息补充当前任务，保留原目标和已完成的工作。',
    `【可选画布扩展】只有任务涉及画布时才应用下列画布规则；文件、网页、命令和普通对话不必访问画布。\n${CANVAS_RULES}`,
    CUSTOMER_MODEL_DISPLAY_POLICY,
    texts.additional,
    'When the user asks what a generation costs, get its actual quote. Use listGenerationModels and quoteGeneration for a new generation, node:getConfig with quote=true for a node, and estimateGroup for a group. Quoting does not start generation.',
    !isChild &&
      'Use subagent for independent work when it helps. Include the required context and constraints, keep each returned file, and wait for the results before relying on them.',
    SEEING_MEDIA,
    canvasId
      ? `当前任务绑定画布：${JSON.stringify(canvasId)}。画布调用属于本任务，切换聊天不会改变绑定。先读取现有信息，直接完成授权工作。`
      : '当前任务没有绑定画布；文件、网页和设备工具仍可使用。',
    customInstructions(texts),
    texts.memory && `已知用户偏好：\n${texts.memory}`,
  )
  return paragraphs(texts.system || deviceRole(tools), addendum, deviceSection(device))
}

function deviceRole(tools: AgentToolDefinition[]) {
  const list = (title: string, lines: string[]) =>
    lines.length && [title, ...lines.map(line => `- ${line}`)].join('\n')
  const snippets = tools.flatMap(({ name, promptSnippet }) =>
    promptSnippet ? `${name}: ${promptSnippet}` : [],
  )
  const guidelines = new Set(tools.flatMap(({ promptGuidelines = [] }) => promptGuidelines))
  return paragraphs(
    '你是 Quorvex 的创作助手，在用户的桌面工作室里工作：通过工具操作画布和项目文件、查阅网页，并在用户授权后处理此设备上的文件和命令。',
    list('部分工具的用途：', snippets),
    list('使用工具时：', [...guidelines]),
  )
}

function deviceSection({ directory, contextFiles }: DeviceContext) {
  return paragraphs(
    contextFiles.length && '工作目录里的项目说明：',
    ...contextFiles.map(({ path, content }) => `## ${path}\n\n${content}`),
    directory && `当前工作目录：${directory}`,
  )
}
