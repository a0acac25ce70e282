import type { Context } from '@earendil-works/chord/context'
import type { Message, Models } from '@earendil-works/pi-ai'
import type { ConversationId, Report, ToolExecutionApi } from '@earendil-works/pi-durable'
import type { AgentToolDefinition } from '#contracts/agent/tool-definition'
import type { JsonRecord } from '#contracts/json'
import type { AgentMetadata } from './documents.ts'

/** Runs work for a conversation: in its project and language, and only while its account is the present one. */
export type Scope = <Result>(
  work: () => Result | Promise<Result>,
  metadata?: Partial<AgentMetadata>,
) => Promise<Result>

export type ToolCallPlace = { api: ToolExecutionApi; context: Context; metadata: AgentMetadata }

/** One piece of work that an agent hands on. */
export type DelegatedTask = { name: string; task: string; agent?: string; team?: string }

/** What a sub-agent works with; without `tools` it has its parent's. */
export type DelegationPlan = { tools?: string[]; instructions?: string; metadata?: Partial<AgentMetadata> }

export type DurableRuntimeOptions = {
  /** The database file. */
  path: string
  models: Models
  /** The app's tools; their calls go to `executeTool`. */
  catalog(): Promise<AgentToolDefinition[]>
  executeTool(name: string, args: JsonRecord, place: ToolCallPlace): Promise<unknown>
  /** Puts the pictures that a log names into the messages of one request, or says why its model gets none. */
  withPictures(
    messages: readonly Message[],
    request: { supportsImages: boolean; signal?: AbortSignal },
  ): Promise<Message[]>
  instructions(metadata: AgentMetadata, tools: AgentToolDefinition[]): Promise<string>
  scope: Scope
  delegation?(task: DelegatedTask, parent: AgentMetadata, parentTools: string[]): Promise<DelegationPlan>
  /** Binds a sub-agent's model before each of its jobs. */
  prepareConversation(metadata: AgentMetadata, id: ConversationId): Promise<unknown>
  /** The children with these files, else the first hundred. */
  resolveChildren(
    parentId: ConversationId,
    files: string[] | undefined,
    context: Context,
  ): Promise<{ id: ConversationId }[]>
  onReport(report: Report): void
}
