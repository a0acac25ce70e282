import type { PageLine } from '#agent-core/page-line/page-line'
import type { AgentToolDefinition, ExecutableAgentTool } from '#contracts/agent/tool-definition'
import type { JsonRecord } from '#contracts/json'
import type { OAuthOptions } from './oauth/oauth-options.ts'

/** What the desktop gives its MCP service. */
export type McpOptions = OAuthOptions & {
  /** The product's website. */
  website: string
  /** For callers that name no language. */
  locale(): string
  /** The line to the open pages. */
  line: PageLine
  /** The project that the window had open last. */
  lastProject(): Promise<string>
  /** Whose files the page works on. */
  owner(): string
  /** The signed-in account's own token. */
  isAccessToken(token: string): Promise<boolean>
  listProjects(): Promise<{ id: string }[]>
  assertProjectAccess(project: string): Promise<{ name: string }>
  /** The first canvases of a project, by path. */
  canvasFiles(project: string, most: number): Promise<string[]>
  /** After how many milliseconds a call goes on without its request. */
  answerWithin(): number
  /** The tools load with the first agent. */
  tools(): Promise<McpToolSource>
}

/** All of them work on the current project. */
export type McpToolSource = {
  /** Files, web, library and media. */
  server(signal?: AbortSignal): ExecutableAgentTool[]
  /** What the app's stores tell without a page. */
  stores: ExecutableAgentTool[]
  /** What an agent may do on this device. The catalogue also names those that aren't granted just now. */
  host(options: { catalogOnly?: boolean; signal?: AbortSignal }): Promise<AgentToolDefinition[]>
  /** `inspectCanvasImages`, which asks the page for nodes and reads their pictures here. */
  canvasImages: AgentToolDefinition & {
    run(
      args: JsonRecord,
      callPage: (name: string, args: JsonRecord) => Promise<unknown>,
      signal: AbortSignal,
    ): Promise<unknown>
  }
  /** What a model gets of the page's answer. */
  forModel(call: { name: string; args: JsonRecord }, result: unknown): unknown
  /** Around every execution. */
  run<Result>(work: () => Result): Result
}
