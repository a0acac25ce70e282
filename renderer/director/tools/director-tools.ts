import { copyJson } from '#director-document/records'
import type { Assistant } from '#renderer/director/assistant/use-assistant'
import { directorToolDescriptions } from './descriptions.ts'
import { waits, type DirectorTool } from './director-tool.ts'
import { editingTools } from './editing-tools.ts'
import { readingTools } from './reading-tools.ts'
import { steeringTools } from './steering-tools.ts'

type ToolName = keyof typeof directorToolDescriptions

/** The functions that a stage's node offers to agents. */
export function directorTools(assistant: Assistant) {
  const { director } = assistant
  const tools: Record<ToolName, DirectorTool> = {
    ...editingTools(director),
    ...readingTools(director),
    ...steeringTools(assistant),
  }

  return Object.entries(directorToolDescriptions).map(([name, description]) => {
    const { waits: before, parameters, execute } = tools[name as ToolName]
    return {
      name,
      description,
      parameters,
      async execute(args: unknown, { signal }: { signal: AbortSignal }) {
        for (const wait of before) await waits[wait](director, signal)
        signal.throwIfAborted()
        return copyJson(await execute(args as never, signal)) // nobody gets the document's own records
      },
    }
  })
}
