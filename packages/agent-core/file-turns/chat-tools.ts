import { readCanvasId, textIn } from '#agent-core/agent-call'
import { FILE_REPORT_TOOL } from '#agent-core/prompts/delegation-texts'
import { toSdkTools, type ToolRunner } from '#agent-core/session/session-tools'
import { CANVAS_TOOLS } from '#contracts/agent/canvas-tools'
import type { AgentToolCall } from '#contracts/agent/chat-message'
import { readQuestionAnswer, validateAskUserQuestion } from '#contracts/agent/question'
import type { AgentToolDefinition } from '#contracts/agent/tool-definition'
import { failure } from '#contracts/errors'
import type { FileTurnContext } from './file-turn-context.ts'
import type { ParentReporter } from './child-reports.ts'
import type { LiveAgentTurn } from './live-turn.ts'
import { relayToPage, type SendEvent } from '#agent-core/turns/turn-context'

type ChatPlace = {
  file: string
  turn: LiveAgentTurn
  toolLog: AgentToolCall[]
  parent?: ParentReporter
  send: SendEvent
  signal: AbortSignal
}

/** The tools of a single-file conversation's turn. Questions and canvas calls go down its own stream. */
export async function chatTools(
  context: FileTurnContext,
  { file, turn, toolLog, parent, send, signal }: ChatPlace,
) {
  const askUser: ToolRunner = async (_tool, args, { step, signal }) => {
    const content = validateAskUserQuestion(args)
    const reply = await context.questions
      .wait({ file, signal }, async callId => {
        step.question = { callId, toolCallId: step.id, ...content }
        send({ type: 'question', ...step.question })
        await turn.persist()
        turn.answerFromQueue()
      })
      .catch(error => Promise.reject(signal.aborted ? failure('对话已停止，提问未完成') : error))
    if (reply.cancelled === true) throw failure('用户取消了这次提问')
    const answer = readQuestionAnswer(reply)
    return 'skipped' in answer ? { ...answer, answer: '' } : answer
  }

  const tools = [
    ...(readCanvasId(context.body) ? CANVAS_TOOLS : []),
    ...(await context.createTools({ signal, sessionId: file })),
    ...(parent ? [reportTool(parent)] : []),
  ]
  const run: ToolRunner = (tool, args, call) => {
    if (tool.name === 'askUser') return askUser(tool, args, call)
    return tool.execute?.(args, call) ?? relayToPage(context, { name: tool.name, args }, send, call.signal)
  }
  return toSdkTools(tools, run, toolLog)
}

const reportTool = (parent: ParentReporter): AgentToolDefinition => ({
  ...FILE_REPORT_TOOL,
  async execute({ content }) {
    if (!textIn(content)) throw failure('上报内容不能为空')
    await parent.report(textIn(content))
    return { sent: true }
  },
})
