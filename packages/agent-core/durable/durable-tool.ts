import type { Context } from '@earendil-works/chord/context'
import type { Usage } from '@earendil-works/pi-ai'
import type { ToolExecutionApi, ToolRegistration } from '@earendil-works/pi-durable'
import { toolFailureText } from '#agent-core/tool-failure'
import { type AgentToolDefinition, toolOutput } from '#contracts/agent/tool-definition'
import { runWithLocale } from '#runtime-core/translation'
import type { DurableAgentRuntime } from './durable-runtime.ts'

export type ToolWork<Args> = (args: Args, api: ToolExecutionApi, context: Context) => Promise<unknown>

/** Tools bound what they answer themselves; the library would cut it at 50 KB. */
const WHOLE = { maxBytes: Number.MAX_SAFE_INTEGER, maxLines: Number.MAX_SAFE_INTEGER }

/** A tool as a durable turn runs it. Its arguments have been checked against its parameters. */
export function durableTool<Args>(
  host: DurableAgentRuntime,
  definition: AgentToolDefinition,
  work: ToolWork<Args>,
): ToolRegistration {
  const { name, description, parameters, replay, executionMode, prepareArguments } = definition
  return {
    name,
    description,
    parameters,
    outputLimits: WHOLE,
    ...(replay === 'safe' && { replay }),
    ...(executionMode && { executionMode }),
    ...(prepareArguments && { prepareArguments }),
    async execute(args, api, context) {
      try {
        const { content, ...rest } = toolOutput<Usage>(await work(args as Args, api, context))
        return { output: await host.pictures.keep(content), ...rest }
      } catch (error) {
        if (context.abortSignal?.aborted) throw error
        // in its own words: thrown on, it would come wrapped in the library's, under the last progress
        const { locale } = await host.metadata(api.conversationId)
        const text = runWithLocale(locale, () => toolFailureText(error))
        return { isError: true, output: [{ type: 'text', text }], details: {} }
      }
    },
  }
}
