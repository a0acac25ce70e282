/*
 * Answers a request for a node with a stream of events that ends in stats and `done`, or in an
 * error. The request is read before the stream opens, so a malformed one is thrown to the caller
 * instead of being streamed. `answer` then opens the model, loads the references and runs the
 * turn. A completion check hears the tool results on the way and can ask the model for more
 * through its follow-up.
 */
import { DIRECTOR_STAGE_TOOLS } from '#contracts/agent/director-tools'
import { textIn } from '#agent-core/agent-call'
import { openLineStream } from '#agent-core/line-stream'
import { toSdkTools, type ToolRunner } from '#agent-core/session/session-tools'
import type { AgentToolDefinition } from '#contracts/agent/tool-definition'
import type { AgentTurnEvent } from '#contracts/agent/turn-events'
import { failure } from '#contracts/errors'
import { isRecord, recordOf } from '#contracts/json'
import { isUnpaid, TEXT_MODEL_FAILURES, UNPAID } from '#contracts/models/text-model-errors'
import { createCompletionCheck } from './completion-check.ts'
import { openTurnModel, relayToPage, runTurn, type SendEvent, type TurnContext } from './turn-context.ts'
import { modelErrorText } from './turn-errors.ts'

/** One turn for a node of the canvas, of which nothing is kept. It ends with its request. */
export async function runNodeTurn(context: TurnContext) {
  const { response, signal } = context.call
  const request = readNodeTurn(context.body.nodeTurn)
  using stream = openLineStream<AgentTurnEvent>(response)
  stream.send({ type: 'accepted' })
  try {
    stream.send({ type: 'stats', stats: await answer(context, request, stream.send) })
    stream.send({ type: 'done' })
  } catch (error) {
    const fallback = request.tools.length ? '操作失败，请重试' : '文本生成中断，已收到的内容会保留'
    // The abort wins over whatever error it set off, so a stop is not told as a failure.
    const message = signal.aborted ? '已停止生成，已收到的内容会保留' : modelErrorText(error, fallback)
    stream.send({ type: 'error', message })
  }
}

function readNodeTurn(given: unknown) {
  const { mode, systemPrompt, tools, references = [] } = recordOf(given)
  if (!textIn(systemPrompt)) throw failure('请提供完整的节点指令')
  // Text mode and an empty tool list must go together: `text` with one tool is refused, and so is
  // another mode with none.
  const sound =
    Array.isArray(tools) &&
    (mode === 'text') === (tools.length === 0) &&
    tools.every(isStageTool) &&
    new Set(tools.map(({ name }) => name)).size === tools.length
  if (!sound) throw failure('节点工具定义有误，请重新打开节点')
  // Copied field by field, so extra keys such as an `execute` don't get through and `run` relays
  // these tools to the page.
  return {
    systemPrompt: textIn(systemPrompt),
    tools: tools.map(({ name, description, parameters }): AgentToolDefinition => ({
      name,
      description,
      parameters,
    })),
    references,
  }
}

const isStageTool = (tool: unknown): tool is AgentToolDefinition =>
  isRecord(tool) &&
  DIRECTOR_STAGE_TOOLS.some(name => name === tool.name) &&
  typeof tool.description === 'string' &&
  isRecord(tool.parameters) &&
  tool.parameters.type === 'object'

async function answer(
  context: TurnContext,
  { systemPrompt, tools, references }: ReturnType<typeof readNodeTurn>,
  send: SendEvent,
) {
  const { signal } = context.call
  const opened = openTurnModel(context)
  send({ type: 'status', message: '正在读取参考素材与视频采样画面…' })
  const { images, manifest, tools: ownTools } = await context.prepareReferences(references, signal)
  if (images.length && !opened.model.input.includes('image'))
    throw failure('所选模型不支持查看参考画面，请选择支持图片的模型')

  // Without `inspectDocument` among the tools, a valid read alone completes the check.
  const check = createCompletionCheck({ canInspect: tools.some(({ name }) => name === 'inspectDocument') })
  // A tool with an `execute` runs here, the others on the page. A promise is never nullish itself,
  // so an `execute` that resolves to undefined is not relayed as well.
  const run: ToolRunner = async ({ name, execute }, args, call) => {
    const result = await (execute?.(args, call) ?? relayToPage(context, { name, args }, send, call.signal))
    // Reached only by calls that succeeded; one that throws leaves the check as it was.
    check.note(name, args, result)
    return result
  }
  const { reason, stats, failureMessage } = await runTurn({
    ...opened,
    systemPrompt,
    tools: toSdkTools([...tools, ...ownTools], run),
    prompt: `${textIn(context.body.prompt)}\nreferenceManifest=${JSON.stringify(manifest)}`,
    images,
    completionCheck: check.followUp,
    signal,
    send,
  })
  // These two causes are told apart first, or the general sentence below would hide them.
  if (reason === 'error' && isUnpaid(context.body.providerId, failureMessage)) throw failure(UNPAID, 402)
  if (failureMessage?.includes(TEXT_MODEL_FAILURES.unheard)) throw failure(TEXT_MODEL_FAILURES.unheard, 424)
  if (reason !== 'done')
    throw failure(reason === 'length' ? '模型输出被截断，请精简指令后重试' : '这次生成未完成，请稍后重试')
  // A model may end its turn with the follow-up still open. That counts as a failure, so neither
  // stats nor `done` are sent.
  if (check.followUp()) throw failure('操作未完成，请重试。')
  return stats
}
