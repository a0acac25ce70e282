import type { Api, ImageContent, Model, MutableModels, TextContent } from '@earendil-works/pi-ai'
import type { AgentToolDefinition } from '#contracts/agent/tool-definition'

// What both kinds of conversation, and node turns, are handed by the app: this room knows neither models nor media.

/** A text model as a request or a conversation names it. */
export type ModelChoice = { providerId?: string; modelId?: string; thinkingLevel?: string }

export type OpenedModel = { runtime: MutableModels; model: Model<Api> }

/** A model that may be used. */
export type ResolvedModel = {
  /** Everything that decides where its requests go and how. */
  settings: { baseUrl: string; modelId: string; reasoningEffort?: string }
  open(options?: {
    thinking?: boolean
    modelRuntime?: MutableModels
    runtimeProviderId?: string
    beforeRequest?: (signal?: AbortSignal) => unknown
    beforeDispatch?: (signal?: AbortSignal) => unknown
  }): OpenedModel
}

export type TurnToolOptions = {
  /** Every tool that could ever be offered, to be described and not run. */
  catalogOnly?: boolean
  signal?: AbortSignal
  /** The conversation's file. */
  sessionId?: string
}

/** The tools that the main process carries out itself. */
export type CreateTools = (options: TurnToolOptions) => Promise<AgentToolDefinition[]>

export type ModelContent = string | (TextContent | ImageContent)[]
