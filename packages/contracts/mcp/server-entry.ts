/*
 * Builds the record by which an agent reaches this app and prints it in the syntax that agent's
 * file uses. `serverEntry` chooses between the bridge program and the plain address;
 * `mcpClientConfigSnippet` takes its record, wraps it where the syntax asks for it, and passes it
 * to the TOML, YAML or JSON writer.
 */
import type { McpLauncher } from '#contracts/desktop/bridge'
import { isRecord, type JsonRecord } from '#contracts/json'
import { type AgentApp, type AgentAppId, containerOf, MCP_CANVAS_ID, mcpClientApps } from './agent-apps.ts'

/** How an agent reaches the app: by its address, or through the bridge program where there is one. */
export type McpConnection = { endpoint: string; token: string; launcher?: McpLauncher | null }

export const MCP_BRIDGE_ENV = { endpoint: 'QUORVEX_MCP_ENDPOINT', authorization: 'QUORVEX_MCP_AUTHORIZATION' }

/** What stands for this app among an agent's servers. */
export function serverEntry(
  app: AgentApp,
  { endpoint, token, launcher }: McpConnection,
  extra: JsonRecord = {},
) {
  const Authorization = `Bearer ${token}`
  // The bridge needs both a launcher and an app with a `stdio` form; if either is missing, the
  // address is used. `extra` is spread last, so it wins over equal keys, and it goes only into
  // this form.
  if (!launcher || !app.stdio) return { ...app.url(endpoint, { Authorization }), ...extra }
  const env = { [MCP_BRIDGE_ENV.endpoint]: endpoint, [MCP_BRIDGE_ENV.authorization]: Authorization }
  return app.stdio({ command: launcher.command, args: [...launcher.args], env })
}

/** The text that a user pastes into an agent's file by hand. */
export function mcpClientConfigSnippet(
  id: AgentAppId,
  connection: McpConnection,
  openCodeSchema = 'https://opencode.ai/config.json',
) {
  const app = mcpClientApps[id]
  const entry = serverEntry(app, connection)
  if (app.syntax === 'toml') return text(tomlLines(entry))
  if (app.syntax === 'patch') {
    // The dash takes the place of the first line's indent: `    - ` is six characters wide, so the
    // remaining lines, indented by six, line up as keys of the same item.
    const [first = '', ...rest] = yamlLines(entry, '      ')
    return text(['- insert:', `    - ${first.trim()}`, ...rest])
  }
  // Wraps from the inside out: containers `a`, `b` give `{ a: { b: { id: entry } } }`.
  const servers = containerOf(app).reduceRight<JsonRecord>((inner, key) => ({ [key]: inner }), {
    [MCP_CANVAS_ID]: entry,
  })
  if (app.syntax === 'yaml') return text(yamlLines(servers))
  return JSON.stringify({ ...(id === 'opencode' && { $schema: openCodeSchema }), ...servers }, null, 2)
}

/**
 * `headers` gets a table of its own and must come last, because in TOML the pairs after a table's
 * heading belong to that table. Other nested records are written inline.
 */
function tomlLines({ headers, ...entry }: JsonRecord) {
  const pairs = (record: JsonRecord): string[] =>
    Object.entries(record).map(
      ([key, value]) => `${key} = ${isRecord(value) ? `{ ${pairs(value).join(', ')} }` : inline(value)}`,
    )
  const table = `mcp_servers.${MCP_CANVAS_ID}`
  return [
    `[${table}]`,
    ...pairs(entry),
    ...(isRecord(headers) ? [`[${table}.headers]`, ...pairs(headers)] : []),
  ]
}

function yamlLines(record: JsonRecord, indent = ''): string[] {
  return Object.entries(record).flatMap(([key, value]) =>
    isRecord(value)
      ? [`${indent}${key}:`, ...yamlLines(value, `${indent}  `)]
      : `${indent}${key}: ${inline(value)}`,
  )
}

/** TOML and YAML both read the strings of JSON. */
const inline = (value: unknown): string =>
  Array.isArray(value) ? `[${value.map(inline).join(', ')}]` : JSON.stringify(value)
const text = (lines: string[]) => `${lines.join('\n')}\n`
