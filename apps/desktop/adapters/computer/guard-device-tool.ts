import { toolFace, type ExecutableAgentTool, VIDEO_REVIEW_CONTENT } from '#contracts/agent/tool-definition'
import { failure } from '#contracts/errors'
import type { DeviceTool, DeviceToolResult } from './device-tool.ts'

export type DeviceToolGuard = {
  /** Asked at every call. */
  isGranted(): boolean
  /** Ends every call of the tool. */
  signal: AbortSignal
  /** Every call that was let in goes through this. */
  run(call: () => Promise<DeviceToolResult>): Promise<DeviceToolResult>
}

const SUMMARY_CHARACTERS = 4000

/** Makes an agent's tool of a device tool: it runs only while it is allowed to, and ends when it no longer is. */
export function guardDeviceTool(tool: DeviceTool, guard: DeviceToolGuard): ExecutableAgentTool {
  return {
    ...toolFace(tool),
    async execute(args, context = {}) {
      if (!guard.isGranted())
        throw failure('此设备操作尚未开启或授权已撤销。请在设置 → 此设备操作中开启后重试。', 403)
      const signal = context.signal ? AbortSignal.any([guard.signal, context.signal]) : guard.signal
      signal.throwIfAborted()

      function report(partial: DeviceToolResult) {
        const result = textOf(partial).slice(0, SUMMARY_CHARACTERS)
        if (result) context.emit?.({ status: 'running', result })
      }
      const result = await guard
        .run(() => tool.execute(context.toolCallId ?? '', args, signal, report))
        .finally(() => signal.throwIfAborted())
      if (result.isError) throw failure(textOf(result) || '操作未完成')
      const content = (result.userSummary || textOf(result)).slice(0, SUMMARY_CHARACTERS)
      return { summary: { tool: tool.name, content }, [VIDEO_REVIEW_CONTENT]: result.content }
    },
  }
}

const textOf = ({ content }: DeviceToolResult) =>
  content.flatMap(part => (part.type === 'text' ? [part.text] : [])).join('\n')
