import type { JsonRecord } from '#contracts/json'

/** The JSON Schema of a tool's arguments: always an object, as a rule a closed one. */
export type ToolParameters = {
  type: 'object'
  properties?: JsonRecord
  required?: string[]
  additionalProperties?: boolean
  [keyword: string]: unknown
}

/** What a call of a tool may do, for those who queue, repeat or describe it. */
export type ToolTraits = {
  /** Outside agents are told that no call of it changes anything. */
  readOnly?: boolean
  /** A call that was interrupted may run again. */
  replay?: 'safe'
  /** An outside agent's call doesn't wait for those that write; or only with these values of its argument `action`. */
  overtakesWrites?: boolean | readonly string[]
  /** It leaves the canvases alone, and may take long: outside agents' later writes don't wait for it. */
  takesLong?: boolean
  /** It reaches beyond the current project. */
  crossesProjects?: boolean
  /** It works on the device, and yet changes the project. */
  bringsFiles?: boolean
  /** Outside agents may call it while several projects are open. */
  needsNoProject?: boolean
  /** An outside agent's call runs also when the user has opened another canvas since. */
  needsNoCanvas?: boolean
  /** It tells a price, and orders nothing. */
  quotes?: boolean
  /** What the catalogue for outside agents adds. */
  effects?: ToolEffects
}

export type ToolEffects = {
  /** Both, in words, for a tool that only reads with some arguments. */
  readWhen?: string
  writeWhen?: string
  mayCharge?: boolean
  chargeableNodeFunctions?: string[]
  modelCallingNodeFunctions?: string[]
  requiresConfirmation?: boolean
}

/**
 * One operation that an agent may call, whoever runs it. A catalogue whose calls are carried out elsewhere has no
 * `execute`.
 */
export type AgentToolDefinition = ToolTraits & {
  name: string
  /** What the model reads. */
  description: string
  parameters: ToolParameters
  /** One line for the list of tools in the agent's instructions. */
  promptSnippet?: string
  promptGuidelines?: string[]
  /** Handed unchanged to the agent loop, as `executionMode` is. */
  prepareArguments?: (args: unknown) => unknown
  executionMode?: 'sequential' | 'parallel'
  /** Checks the arguments that it reads, whatever its caller validated. See `toolOutput` for what it may answer. */
  execute?: (args: JsonRecord, context: AgentToolContext) => Promise<unknown>
}

export type ExecutableAgentTool = AgentToolDefinition & Required<Pick<AgentToolDefinition, 'execute'>>

/** The traits of a tool that only reads. */
export const READS = { readOnly: true, replay: 'safe' } as const

/** What agents and their loop know of a tool, without the way it is carried out. */
export const toolFace = ({
  name,
  description,
  parameters,
  promptSnippet,
  promptGuidelines,
  prepareArguments,
  executionMode,
  readOnly,
  replay,
  bringsFiles,
}: Omit<AgentToolDefinition, 'execute'>) => ({
  name,
  description,
  parameters,
  promptSnippet,
  promptGuidelines,
  prepareArguments,
  executionMode,
  readOnly,
  replay,
  bringsFiles,
})

/** A tool reads the fields that it needs; callers may add their own. */
export type AgentToolContext = {
  signal?: AbortSignal

  toolCallId?: string
  /** Takes a partial result while the call runs. */
  onUpdate?: (update: { content: ToolContentPart[] }) => void
  /** Takes progress; its `result` is shown as the step's summary meanwhile. */
  emit?: (progress: { status?: string; result?: unknown; [detail: string]: unknown }) => void
  /** Posts an event into the stream of the running turn. */
  send?: (event: JsonRecord) => void
  blockId?: string
  sessionId?: string
  [field: string]: unknown
}

export type ToolContentPart =
  { type: 'text'; text: string } | { type: 'image'; data: string; mimeType: string }

/** Under this key a result carries content parts that the model gets in place of the result's JSON. */
export const VIDEO_REVIEW_CONTENT = Symbol('quorvex.videoReviewContent')

/** Under this key a result hands the turn what the tool itself spent on models. */
const AGENT_TOOL_USAGE = Symbol('quorvex.agentToolUsage')

export type ToolOutput<Usage = unknown> = {
  content: ToolContentPart[]
  usage?: Usage
  /** `publicSummary` is the short text that the chat shows for the step. */
  details: { publicSummary?: string }
}

type MarkedResult<Usage> = {
  [VIDEO_REVIEW_CONTENT]?: ToolContentPart[]
  [AGENT_TOOL_USAGE]?: Usage
  summary?: unknown
}

/** What a model is told of a tool's result. */
export function toolOutput<Usage = unknown>(result: unknown): ToolOutput<Usage> {
  const marked: MarkedResult<Usage> = typeof result === 'object' && result !== null ? result : {}
  const { [VIDEO_REVIEW_CONTENT]: parts, [AGENT_TOOL_USAGE]: usage, summary } = marked
  return {
    content: parts ?? [{ type: 'text', text: asText(result) }],
    ...(usage !== undefined && { usage }),
    details: summary === undefined || summary === null ? {} : { publicSummary: asText(summary) },
  }
}

function asText(value: unknown) {
  return typeof value === 'string' ? value : JSON.stringify(value ?? null)
}
