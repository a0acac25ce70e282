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
export const canvasOperations = (Object.keys(canvasSchemas) as CanvasToolName[]).map(name => {
  const [label, description, reads] = canvasToolTexts[name]
  const traits = isCanvasReadTool(name) ? READS : { readOnly: reads === 'reads' }
  return { name, label, description, parameters: canvasSchemas[name], ...traits }
})

export const CANVAS_TOOLS: readonly AgentToolDefinition[] = canvasOperations.map(
  ({ label: _label, parameters, ...tool }) => ({ ...tool, parameters: toolParameters(parameters) }),
)

export const PANEL_TOOLS = CANVAS_TOOLS.filter(tool => isPanelTool(tool.name))

/** For outside agents only. */
export const PROJECT_TOOLS: readonly AgentToolDefinition[] = (['listProjects', 'switchProject'] as const).map(
  name => {
    const [label, description] = projectToolTexts[name]
    const traits = name === 'listProjects' && { readOnly: true, overtakesWrites: true }
    return { name, label, description, parameters: toolParameters(projectSchemas[name]), ...traits }
  },
)
