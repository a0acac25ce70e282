/*
 * Measures how long an outside agent waits for tool calls over MCP. One side is a test runtime
 * tied to a local test cloud, the other an HTTP server made from the MCP library alone, offering
 * the same tool names with next to no work behind them. Both are called through the same kind of
 * client, so the difference comes from the servers. The steps build on each other: enabling MCP
 * yields the token, the token opens the first connection, and that connection supplies the names
 * for the bare server.
 */
import { randomBytes } from 'node:crypto'
import { writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { toNodeHandler } from '@modelcontextprotocol/node'
import { createMcpHandler, fromJsonSchema, McpServer } from '@modelcontextprotocol/server'
import { startTestRuntime } from '#runtime/start-test-runtime'
import { openServer } from '#tests/support/open-server'
import { connectAgent, overHttp } from '#tests/support/outside-agent'
import { startTestCloud } from '#tools/local-cloud/testing'
import { fastest, type Comparison } from './comparison.ts'

/** Calls of an outside agent against the bare library with as many tools. */
export async function compareMcpCalls(): Promise<Comparison[]> {
  // Releases in reverse order, also when a later step throws: first the bare server, then the
  // runtime, and last the cloud it was started with.
  await using closing = new AsyncDisposableStack()
  process.env.QUOR_ALLOW_INSECURE_CLOUD_ORIGIN = '1'
  const cloud = closing.adopt(await startTestCloud(), ({ stop }) => stop())
  const runtime = closing.adopt(
    await startTestRuntime({ origin: cloud.origin, requestFetch: fetch }),
    ({ stop }) => stop(),
  )
  await runtime.ask('POST', '/api/imagine/email/verify-code', { email: 'ann@example.com', code: '123456' })
  const { token } = (await runtime.ask('PUT', '/api/imagine/mcp', { enabled: true })).body
  const ours = await connectAgent(overHttp(`${runtime.address}/mcp`, `Bearer ${token}`))

  const server = bareServer(await ours.tools(), join(runtime.directory, 'bare.bin'))
  // Closing alone only stops new connections. Those still open, such as the bare agent's, have to
  // be ended as well or they could keep the server alive.
  closing.defer(() => void server.close().closeAllConnections())
  const bare = await connectAgent(overHttp(await openServer(server), ''))

  // The awaits in the array run in turn, so the app's rounds are finished before the bare ones
  // begin and the two never compete.
  async function compare(name: string, rounds: number, tool: string, args = {}) {
    const [own, other] = [
      await fastest(() => ours.call(tool, args), rounds),
      await fastest(() => bare.call(tool, args), rounds),
    ]
    return { name, unit: 'ms', ours: own, bare: other, goal: '4 or less' }
  }

  // Kept across both listings: the first creates projects 1 to 10, the second adds only 11 to 100.
  // The listing of 10 must therefore be evaluated first, which the order of the properties bare
  // and ours below ensures.
  let projects = 0
  async function listingOf(count: number) {
    while (projects < count) await ours.call('createProject', { name: `Project ${++projects}` })
    return fastest(() => ours.call('listWorkspaceProjects'))
  }

  // As base64 the 20 MiB grow by a third, to about 28 million characters, which still fits the
  // bare server's limit of 32 MiB.
  const write = {
    action: 'writeBinary',
    path: 'big.bin',
    exclusive: false,
    base64: randomBytes(20 * 1024 * 1024).toString('base64'),
  }
  return [
    await compare('An outside agent’s call against the bare library', 40, 'listProjects'),
    await compare('Writing 20 MiB through MCP against the bare library', 3, 'workspaceFiles', write),
    {
      name: 'Listing 100 projects for an agent against 10',
      unit: 'ms',
      bare: await listingOf(10),
      ours: await listingOf(100),
      goal: '12 or less',
    },
  ]
}

function bareServer(tools: string[], file: string) {
  const inputSchema = fromJsonSchema<{ base64?: string }>({ type: 'object' })
  const limits = { maxRequestBodySize: 32 * 1024 * 1024 }
  function factory() {
    const server = new McpServer({ name: 'bare', version: '1' })
    for (const name of tools)
      server.registerTool(name, { inputSchema }, async ({ base64 }) => {
        // Just a call that carries base64 touches the disk, so the writing comparison includes a
        // real write on this side too, while listProjects is answered at once.
        if (base64) await writeFile(file, base64, 'base64')
        return { content: [{ type: 'text', text: 'null' }] }
      })
    return server
  }
  const respond = toNodeHandler(
    createMcpHandler(factory, { legacy: 'stateless', responseMode: 'sse', ...limits }),
    limits,
  )
  return createServer((request, response) => void respond(request, response))
}
