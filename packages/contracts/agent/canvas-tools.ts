import {
  canvasSchemas,
  isCanvasReadTool,
  isPanelTool,
  projectSchemas,
  type CanvasToolName,
} from './canvas-schemas.ts'
import { canvasToolTexts, projectToolTexts } from './canvas-tool-texts.ts'
import { READS, type AgentToolDefinition } from './tool-definition.ts'
import { toolParameters } from './tool-parameters.ts'

/** Everything that an agent may ask of the open page. The main process only hands it on; the page does it. */
export const CANVAS_TOOLS: readonly AgentToolDefinition[] = (
  Object.keys(canvasSchemas) as CanvasToolName[]
).map(name => {
  const [, description, traits] = canvasToolTexts[name]
  return {
    name,
    description,
    parameters: toolParameters(canvasSchemas[name]),
    needsNoCanvas: isCanvasReadTool(name) || isPanelTool(name),
    ...(isCanvasReadTool(name) && READS),
    ...traits,
  }
})

/** For outside agents only. */
export const PROJECT_TOOLS: readonly AgentToolDefinition[] = (['listProjects', 'switchProject'] as const).map(
  name => {
    const [, description, traits] = projectToolTexts[name]
    return { name, description, parameters: toolParameters(projectSchemas[name]), ...traits }
  },
)
