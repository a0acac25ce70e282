/*
 * Wraps tool definitions so that a model session can call them, and keeps a log entry for each
 * call. A call enters the log as running, goes to the given runner with its abort signal and two
 * ways to report progress, and ends as success or error. The log holds the same object that the
 * runner gets as `step`, so whoever reads the array sees the state change in place.
 */
import type { Usage } from '@earendil-works/pi-ai'
import type { ToolDefinition } from '@earendil-works/pi-coding-agent'
import type { AgentToolCall } from '#contracts/agent/chat-message'
import {
  toolFace,
  toolOutput,
  type AgentToolContext,
  type AgentToolDefinition,
} from '#contracts/agent/tool-definition'
import { messageOf } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import { STEP_RESULT_LENGTH, stepResult } from './turn-report.ts'

/** Carries out one call. `step` is its record in the turn's log. */
export type ToolRunner = (
  tool: AgentToolDefinition,
  args: JsonRecord,
  context: AgentToolContext & { signal: AbortSignal; step: AgentToolCall },
) => Promise<unknown>

/** Our tools as a session takes them. Each call is entered into `toolLog`; one that fails is an error for the model. */
export function toSdkTools(
  tools: readonly AgentToolDefinition[],
  run: ToolRunner,
  toolLog: AgentToolCall[] = [],
) {
  return tools.map((tool): ToolDefinition => {
    const { name } = tool
    return {
      ...toolFace(tool),
      label: name,
      // Called without a signal, the tool gets one that never aborts, so runners can rely on
      // having it.
      async execute(toolCallId, given, signal = new AbortController().signal, tell) {
        const args = (given ?? {}) as JsonRecord
        const step: AgentToolCall = { id: toolCallId, name, args, status: 'running' }
        toolLog.push(step)
        const onUpdate: AgentToolContext['onUpdate'] = ({ content }) => tell?.({ content, details: {} })
        // An `emit` without a result is dropped; one with a result takes the same path as
        // `onUpdate`.
        const emit: AgentToolContext['emit'] = ({ result }) => result && onUpdate(toolOutput(result))
        try {
          const output = toolOutput<Usage>(
            await run(tool, args, { signal, toolCallId, step, onUpdate, emit }),
          )
          Object.assign(step, { status: 'success', result: stepResult(output) })
          return output
        } catch (error) {
          Object.assign(step, {
            status: 'error',
            result: (messageOf(error) || '工具执行失败').slice(0, STEP_RESULT_LENGTH),
          })
          // Thrown again after logging, since the session learns of the failure only from the
          // rejection.
          throw error
        }
      },
    }
  })
}
