import type { AgentToolDefinition, ToolContentPart } from '#contracts/agent/tool-definition'
import type { JsonRecord } from '#contracts/json'

export type DeviceToolResult = {
  content: ToolContentPart[]
  isError?: boolean
  /** What the chat shows in place of the content. */
  userSummary?: string
}

/** A tool in the shape of the ready-made file and shell tools. Agents get it only through `guardDeviceTool`. */
export type DeviceTool = Omit<AgentToolDefinition, 'execute'> & {
  execute(
    callId: string,
    args: JsonRecord,
    signal: AbortSignal,
    onUpdate?: (partial: DeviceToolResult) => void,
  ): Promise<DeviceToolResult>
}

export const jsonResult = (value: unknown): DeviceToolResult => ({
  content: [{ type: 'text', text: JSON.stringify(value) }],
})
