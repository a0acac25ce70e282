import type { DurableAgentRuntime } from '#agent-core/durable/durable-runtime'
import type { ToolCallPlace } from '#agent-core/durable/runtime-options'
import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import type { CanvasOperation, DurableAgentOptions } from './durable-options.ts'
import type { ScopeName } from './scope-runtime.ts'

/** Every tool that a conversation of this user could be given. */
export async function toolCatalog({ canvasTools, createTools }: DurableAgentOptions) {
  return [...canvasTools, ...(await createTools({ catalogOnly: true }))]
}

/** Carries out a call, on the canvas page or here. What is allowed is asked anew each time. */
export async function executeTool(
  options: DurableAgentOptions,
  { key, accountVersion, host }: ScopeName & { host: DurableAgentRuntime },
  call: { name: string; args: JsonRecord },
  { api, context, metadata }: ToolCallPlace,
) {
  const signal = context.abortSignal ?? new AbortController().signal
  const { callId: toolCallId, conversationId } = api
  // progress that comes too late to be shown is no failure of the tool
  const progress = (details: { publicSummary: string }) => api.details(details, context).catch(() => {})

  const onCanvas: CanvasOperation = async (name, args) => {
    const asked = { name, args, metadata, accountVersion, signal, progress }
    const { result, canvasId } = await options.canvasControl.call(key, asked)
    if (canvasId && canvasId !== metadata.canvasId) await host.configure(conversationId, { canvasId })
    return result
  }
  if (options.canvasTools.some(({ name }) => name === call.name))
    return options.runCanvasTool(call, onCanvas, { signal, toolCallId })

  const tools = await options.createTools({ signal, sessionId: metadata.file })
  const execute = tools.find(({ name }) => name === call.name)?.execute
  if (!execute) throw failure('当前工具未获授权或已关闭，请检查设备访问设置', 403)
  return execute(call.args, {
    signal,
    toolCallId,
    emit: update =>
      void progress({
        publicSummary: typeof update.result === 'string' ? update.result : JSON.stringify(update),
      }),
  })
}
