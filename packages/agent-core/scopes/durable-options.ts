import type { CreateTools, ModelChoice, ModelContent, ResolvedModel } from '#agent-core/agent-services'
import type { AgentCanvasControl } from '#agent-core/canvas/canvas-control'
import type { AgentMetadata } from '#agent-core/durable/documents'
import type {
  DelegatedTask,
  DelegationPlan,
  DurableRuntimeOptions,
} from '#agent-core/durable/runtime-options'
import type { ConversationFiles } from '#agent-core/single-file/conversation-files'
import type { AgentInputData } from '#contracts/agent/chat-message'
import type { AgentToolContext, AgentToolDefinition } from '#contracts/agent/tool-definition'
import type { JsonRecord } from '#contracts/json'

/** Sends one operation to the canvas page and answers its result. */
export type CanvasOperation = (name: string, args: JsonRecord) => Promise<unknown>

/** What durable conversations are handed by the app. */
export type DurableAgentOptions = {
  /** The folder of the stores. */
  directory: string
  /** The key of the signed-in account; empty for nobody. */
  identity(): string
  /** Whose files the page must believe to work on. */
  workspaceOwner(): string
  assertProject(project: string): unknown
  /** The conversations that exist as project files. */
  conversationFiles: ConversationFiles

  createTools: CreateTools
  /** The tools that need a canvas, the line to the page that shows it, and how a tool is carried out over that. */
  canvasTools: readonly AgentToolDefinition[]
  canvasControl: AgentCanvasControl
  runCanvasTool(
    call: { name: string; args: JsonRecord },
    onCanvas: CanvasOperation,
    context: AgentToolContext,
  ): Promise<unknown>

  resolveModel(choice: ModelChoice): Promise<ResolvedModel>
  /** Fails when the model may not be used now. */
  beforeModelRequest(choice: ModelChoice): unknown
  instructions(metadata: AgentMetadata, tools: AgentToolDefinition[]): Promise<string>
  /** Puts the pictures that a log names into the messages of one request. */
  withPictures: DurableRuntimeOptions['withPictures']
  /** A message as its log keeps it: it names its pictures. */
  contextualInput(message: AgentInputData, signal?: AbortSignal): Promise<ModelContent>

  delegation(
    task: DelegatedTask,
    parent: AgentMetadata,
    tools: { parent: string[]; available: string[] },
  ): Promise<DelegationPlan>
  /** What an imported conversation works with, if it belonged to a profile. */
  restoreConversation(
    metadata: Partial<AgentMetadata>,
    toolNames: string[],
  ): Promise<DelegationPlan | undefined>

  executionScope<Result>(
    work: () => Result | Promise<Result>,
    metadata?: Partial<AgentMetadata>,
  ): Result | Promise<Result>
  /** Ends what a deleted conversation had open outside its store. */
  conversationRemoved(metadata: AgentMetadata): Promise<void>
  conversationDefaults(parent?: AgentMetadata): Partial<AgentMetadata>
}
