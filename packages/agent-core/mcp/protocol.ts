import type { IncomingMessage, ServerResponse } from 'node:http'
import { toNodeHandler } from '@modelcontextprotocol/node'
import { createMcpHandler, fromJsonSchema, McpServer, type ServerContext } from '@modelcontextprotocol/server'
import { LRUCache } from 'lru-cache'
import { CANVAS_TOOLS } from '#contracts/agent/canvas-tools'
import type { AgentToolDefinition } from '#contracts/agent/tool-definition'
import { isRecord, type JsonRecord } from '#contracts/json'
import { MCP_CANVAS_ID, MCP_CANVAS_LABEL } from '#contracts/mcp/agent-apps'
import { agentDocs } from '#contracts/mcp/agent-docs'
import type { McpParts } from './own-tools.ts'
import { createToolCalls, type McpCaller } from './tool-calls.ts'
import { createToolCatalogue } from './tool-catalogue.ts'
import { MCP_INSTRUCTIONS } from './tool-texts.ts'

export type McpProtocol = Awaited<ReturnType<typeof openMcpProtocol>>

/** The only place that knows the MCP library. It keeps no sessions: every request gets a server of its own. */
export async function openMcpProtocol(
  parts: Pick<McpParts, 'options' | 'pages' | 'activity'>,
  maxRequestBodySize: number,
) {
  const source = await parts.options.tools()
  const catalogue = createToolCatalogue(source)
  const calls = createToolCalls({ ...parts, source, catalogue })
  const icons = [{ src: agentDocs(parts.options.website).icon, mimeType: 'image/png' }]
  const identity = { name: MCP_CANVAS_ID, title: MCP_CANVAS_LABEL, version: '1.2.0', icons }

  async function serverFor(caller: McpCaller) {
    const server = new McpServer(identity, { instructions: MCP_INSTRUCTIONS })
    for (const tool of await catalogue.list(caller.explicitProject !== '')) {
      const { name, description } = tool
      server.registerTool(name, { description, inputSchema: schemaOf(tool) }, async (args, { mcpReq }) => {
        const stopTelling = tellThatItRuns(mcpReq)
        return calls.call({ name, args, id: mcpReq.id, signal: mcpReq.signal }, caller).finally(stopTelling)
      })
    }
    return server
  }

  const handler = createMcpHandler(({ authInfo }) => serverFor(authInfo?.extra?.caller as McpCaller), {
    legacy: 'stateless',
    responseMode: 'sse',
    maxRequestBodySize,
  })
  const respond = toNodeHandler(handler, { maxRequestBodySize })

  return {
    close: () => handler.close(),
    answer(request: IncomingMessage, response: ServerResponse, body: unknown, caller: McpCaller) {
      for (const { method, params } of [body].flat().filter(isRecord)) {
        if (GREETINGS.includes(method)) calls.greet(caller)
        if (method === 'notifications/cancelled' && isRecord(params)) calls.cancel(caller, params.requestId)
      }
      const auth = { clientId: 'local', token: '', scopes: [], extra: { caller } }
      return respond(Object.assign(request, { auth }), response, body)
    },
  }
}

/** What a client of the one protocol or the other begins with. */
const GREETINGS: unknown[] = ['initialize', 'server/discover']

/** Clients give up after a minute in which they hear nothing, unless they have asked for progress. */
const PROGRESS_MS = 10_000

function tellThatItRuns({ _meta, notify }: ServerContext['mcpReq']) {
  const progressToken = _meta?.progressToken
  if (progressToken === undefined) return () => {}
  let progress = 0
  const timer = setInterval(
    () =>
      // a client that has gone is no failure of the call
      notify({
        method: 'notifications/progress',
        params: { progressToken, progress: ++progress },
      }).catch(() => {}),
    PROGRESS_MS,
  )
  return () => clearInterval(timer)
}

type Schema = ReturnType<typeof fromJsonSchema<JsonRecord>>

/** The page checks these itself, in better words, and drops empty lists first. */
const unchecked: Parameters<typeof fromJsonSchema>[1] = {
  getValidator: () => data => ({ valid: true, data: data as never, errorMessage: undefined }),
}
const canvasSchemas = new Map(
  CANVAS_TOOLS.map(({ name, parameters }) => [
    name,
    fromJsonSchema<JsonRecord>(parameters as never, unchecked),
  ]),
)

/** Compiling a schema takes longer than most calls. */
const compiled = new LRUCache<string, Schema>({
  max: 200,
  memoMethod: text => fromJsonSchema<JsonRecord>(JSON.parse(text)),
})

const schemaOf = ({ name, parameters }: AgentToolDefinition) =>
  canvasSchemas.get(name) ?? compiled.memo(JSON.stringify({ ...parameters, $schema: undefined }))
