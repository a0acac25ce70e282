import { StreamableHTTPClientTransport } from '@modelcontextprotocol/client'
import { StdioServerTransport } from '@modelcontextprotocol/server/stdio'
import { MCP_BRIDGE_ENV } from '#contracts/mcp/server-entry'

// For agents that start a program instead of calling an address: relays between their pipes and the running app.

const endpoint = URL.parse(process.env[MCP_BRIDGE_ENV.endpoint] ?? '')
const authorization = process.env[MCP_BRIDGE_ENV.authorization]
if (!endpoint || !authorization) {
  console.error(`quorvex-mcp needs ${MCP_BRIDGE_ENV.endpoint} and ${MCP_BRIDGE_ENV.authorization}.`)
  process.exit(2)
}

const NOT_RUNNING = 'Quorvex isn’t running. Open it, then try again.'
const CUT_OFF =
  'The connection to Quorvex ended. The operation may have been saved: read the state before you repeat it.'

const agent = new StdioServerTransport()
// The app tells agents apart by this when one of them cancels a call.
const headers = { authorization, 'user-agent': `quorvex-mcp/${process.pid}` }
const app = new StreamableHTTPClientTransport(endpoint, { requestInit: { headers } })
const unanswered = new Set<string | number>()

function fail(id: string | number, message: string) {
  if (unanswered.delete(id)) void agent.send({ jsonrpc: '2.0', id, error: { code: -32000, message } })
}

agent.onmessage = message => {
  const id = 'method' in message && 'id' in message ? message.id : undefined
  if (id === undefined) return void app.send(message).catch(() => {}) // nobody waits for it
  unanswered.add(id)
  app.send(message, { onRequestStreamEnd: () => fail(id, CUT_OFF) }).catch((error: Error) => {
    const { code } = (error.cause ?? {}) as { code?: string }
    fail(id, code === 'ECONNREFUSED' ? NOT_RUNNING : error instanceof TypeError ? CUT_OFF : error.message)
  })
}
app.onmessage = message => {
  if (!('method' in message) && message.id !== undefined) unanswered.delete(message.id)
  void agent.send(message)
}
process.stdin.once('end', () => process.exit(0))

// packed into one file it is CommonJS, where no module can wait
void app.start().then(() => agent.start())
