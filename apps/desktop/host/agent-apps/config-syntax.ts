import { isDeepStrictEqual } from 'node:util'
import JSON5 from 'json5'
import { parse as parseToml } from 'smol-toml'
import YAML from 'yaml'
import { failure } from '#contracts/errors'
import { isRecord, listOf, type JsonRecord } from '#contracts/json'
import { type AgentAppId, containerOf, MCP_CANVAS_ID, mcpClientApps } from '#contracts/mcp/agent-apps'
import { type McpConnection, mcpClientConfigSnippet, serverEntry } from '#contracts/mcp/server-entry'
import { withJsonMember } from './edit-json.ts'
import { withYamlValue } from './edit-yaml.ts'

/** How earlier versions named their entry. It is replaced where it leads to the same endpoint. */
const LEGACY_KEY = 'quorvex'
const LEGACY_PATCH_ID = 'quorvex-mcp'

/** Some editors begin a file with it, and not every parser passes over it. */
const BYTE_ORDER_MARK = '\uFEFF'

const UNKNOWN_STRUCTURE = '配置文件结构无法识别；已保留原文件，请手动粘贴配置'
const NO_PATCH = 'DeepSeek Harness 补丁不是可合并的 YAML 序列；已保留原文件，请手动粘贴配置'

/** An agent's file with this app's entry in it; fails when it can't be edited without harm. */
export function withEntry(id: AgentAppId, text: string | undefined, connection: McpConnection): string {
  if (text?.startsWith(BYTE_ORDER_MARK))
    return BYTE_ORDER_MARK + withEntry(id, text.slice(BYTE_ORDER_MARK.length), connection)
  const app = mcpClientApps[id]
  const entry = serverEntry(app, connection, app.written)
  const { endpoint } = connection
  if (app.syntax === 'toml')
    return mergeManagedTomlBlock(text ?? '', mcpClientConfigSnippet(id, connection), endpoint)
  if (app.syntax === 'patch') return mergeHarnessPatch(text ?? '', entry, endpoint)
  if (app.syntax === 'yaml') return mergeYamlConfig(text ?? '', containerOf(app), entry, endpoint)

  const config = orRefuse(
    () => JSON5.parse(text ?? '{}'),
    '配置文件不是可合并的 JSON5；已保留原文件，请手动粘贴配置',
  )
  if (!isRecord(config)) throw failure(UNKNOWN_STRUCTURE)
  const servers = containerOf(app).reduce(
    (outer, key) => (outer[key] = isRecord(outer[key]) ? outer[key] : {}),
    config,
  )
  const legacy = leadsTo(servers[LEGACY_KEY], endpoint) ? LEGACY_KEY : undefined
  if (legacy) delete servers[legacy]
  servers[MCP_CANVAS_ID] = entry
  const edited = withJsonMember(text?.trim() ? text : '{}\n', containerOf(app), MCP_CANVAS_ID, entry, legacy)
  return isSame(edited, config) ? edited : `${JSON.stringify(config, null, 2)}\n`
}

/** Edited as text, so that the user's comments stay; the parser says whether that went well. */
function isSame(text: string, config: unknown) {
  try {
    return isDeepStrictEqual(JSON5.parse(text), config)
  } catch {
    return false
  }
}

/** This app's entry in an agent's file. Fails when that can't be parsed. */
export function readInstalledEntry(id: AgentAppId, stored: string) {
  const app = mcpClientApps[id]
  const text = stored.replace(BYTE_ORDER_MARK, '')
  if (app.syntax === 'patch')
    return patchItems(YAML.parse(text, { logLevel: 'error' })).find(
      ({ item }) => valueAt(item, 'config', 'serverName') === MCP_CANVAS_ID,
    )?.item
  const parse = { json: JSON5.parse, yaml: YAML.parse, toml: parseToml }[app.syntax ?? 'json']
  return valueAt((parse as (text: string) => unknown)(text), ...containerOf(app), MCP_CANVAS_ID)
}

/** Edited as text, so that the user's comments stay; the parser only says whether that went well. */
function mergeManagedTomlBlock(text: string, table: string, endpoint: string) {
  const legacy = valueAt(
    orRefuse(() => parseToml(text), UNKNOWN_STRUCTURE),
    'mcp_servers',
    LEGACY_KEY,
  )
  const keys = leadsTo(legacy, endpoint) ? [MCP_CANVAS_ID, LEGACY_KEY] : [MCP_CANVAS_ID]
  const markersOf = (key: string) => [`# ${key} MCP (managed by Quorvex)`, `# /${key} MCP`]
  const markers = keys.flatMap(markersOf)
  const headers = keys.flatMap(key => [`[mcp_servers.${key}]`, `[mcp_servers.${key}.`])

  // Agents add tables of their own before the closing marker, so only tables are dropped, never all between the two.
  let isOurs = false
  const kept = text.split('\n').filter(whole => {
    const line = whole.trim()
    if (line.startsWith('[')) isOurs = headers.some(header => line.startsWith(header))
    else if (isOurs && line.startsWith('#') && markers.includes(line)) return (isOurs = false)
    return !isOurs && !markers.includes(line)
  })
  const [opening, closing] = markersOf(MCP_CANVAS_ID)
  const merged = [kept.join('\n').trimEnd(), `${opening}\n${table}${closing}\n`].filter(Boolean).join('\n\n')
  orRefuse(() => parseToml(merged), UNKNOWN_STRUCTURE)
  return merged
}

function mergeYamlConfig(text: string, container: string[], entry: JsonRecord, endpoint: string) {
  const { errors, config } = parseYaml(text)
  if (errors) throw failure('配置文件不是可合并的 YAML；已保留原文件，请手动粘贴配置')
  if (!isRecord(config ?? {}) || !isRecord(valueAt(config, ...container) ?? {}))
    throw failure(UNKNOWN_STRUCTURE)
  const isLegacy = leadsTo(valueAt(config, ...container, LEGACY_KEY), endpoint)
  return orRefuse(
    () => withYamlValue(text, [...container, MCP_CANVAS_ID], entry, isLegacy ? LEGACY_KEY : undefined),
    UNKNOWN_STRUCTURE,
  )
}

function mergeHarnessPatch(text: string, entry: JsonRecord, endpoint: string) {
  const { errors, config } = parseYaml(text)
  const patch = config ?? []
  if (errors || !Array.isArray(patch)) throw failure(NO_PATCH)
  const ours = patchItems(patch).filter(
    ({ item }) =>
      valueAt(item, 'id') === MCP_CANVAS_ID ||
      (valueAt(item, 'id') === LEGACY_PATCH_ID && valueAt(item, 'config', 'url') === endpoint),
  )
  return orRefuse(
    () =>
      ours.length
        ? ours.reduce((edited, { place }) => withYamlValue(edited, place, entry), text)
        : withYamlValue(text, [patch.length], { insert: [entry] }),
    NO_PATCH,
  )
}

const patchItems = (patch: unknown) =>
  listOf(patch).flatMap((element, outer) =>
    listOf(valueAt(element, 'insert')).map((item, inner) => ({ item, place: [outer, 'insert', inner] })),
  )

function parseYaml(text: string) {
  const { errors, contents } = YAML.parseDocument(text)
  return { errors: errors.length > 0, config: contents?.toJSON() }
}

const valueAt = (value: unknown, ...keys: string[]) =>
  keys.reduce((outer, key) => (isRecord(outer) ? outer[key] : undefined), value)
const leadsTo = (entry: unknown, endpoint: string) =>
  JSON.stringify(entry ?? null).includes(JSON.stringify(endpoint))

function orRefuse<Result>(parse: () => Result, refusal: string) {
  try {
    return parse()
  } catch {
    throw failure(refusal) // the parser's own words would quote the file, with its secrets
  }
}
