/*
 * Writes this app's MCP entry into an agent's config file and reports which agents have a current
 * one. Writing goes from validation through the merge and a backup to a rename over the old file;
 * the status path only reads. Both find the file through configPath, so they look at the same one.
 */
import {
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join, posix } from 'node:path'
import { failure } from '#contracts/errors'
import { isRecord } from '#contracts/json'
import { type AgentAppId, isAgentApp, MCP_WRITABLE_CLIENTS, mcpClientApps } from '#contracts/mcp/agent-apps'
import type { McpConnection } from '#contracts/mcp/server-entry'
import { displayPath, type KnownFolders } from '#runtime-core/display-path'
import { readInstalledEntry, withEntry } from './config-syntax.ts'
import { isMcpToken, validateMcpConnection } from './connection-rules.ts'

/** Enters this app into an agent's own file. Without a wait, so that little can come between reading and writing. */
export function applyMcpConfig(client: string, connection: McpConnection, folders: KnownFolders) {
  if (!isAgentApp(client)) throw failure('这个 Agent 暂不支持一键写入，请复制配置后手动粘贴')
  validateMcpConnection(connection)
  const path = configPath(client, folders)
  const exists = existsSync(path)
  // Merging throws on a file it can't edit, so it has to come before the backup and the write.
  const text = withEntry(client, exists ? readFileSync(path, 'utf8') : undefined, connection)

  const backup = exists ? `${path}.quorvex-backup` : null
  if (backup) {
    copyFileSync(path, backup)
    // The backup holds the same tokens as the config, so only its owner may read it.
    chmodSync(backup, 0o600)
  }
  const target = exists ? realpathSync(path) : path // a link stays a link
  // Beside the target, so that the rename stays on one file system and a reader sees the old file
  // or the whole new one.
  const temporary = `${target}.quorvex.tmp`
  mkdirSync(dirname(target), { recursive: true })
  writeFileSync(temporary, text, { mode: 0o600, flush: true })
  renameSync(temporary, target)
  return { path, backup, restart: mcpClientApps[client].restart ?? false }
}

/** Which agents are installed, and whether their files lead here. */
export function mcpAgentStatus(connection: McpConnection, folders: KnownFolders) {
  return MCP_WRITABLE_CLIENTS.map(client => {
    const { file, detect = [posix.dirname(file)] } = mcpClientApps[client]
    const path = configPath(client, folders)
    return {
      client,
      detected: detect.some(sign => existsSync(locate(sign, folders))),
      config: { path: displayPath(path, folders), state: stateOf(client, path, connection) },
    }
  })
}

function stateOf(client: AgentAppId, path: string, { endpoint, token, launcher }: McpConnection) {
  let entry
  try {
    entry = readInstalledEntry(client, readFileSync(path, 'utf8'))
  } catch {
    // a file that can't be read has no entry
  }
  if (!isRecord(entry)) return 'missing' as const
  const wanted = [
    endpoint,
    isMcpToken(token) ? `Bearer ${token}` : '',
    launcher && mcpClientApps[client].stdio ? JSON.stringify(launcher.command) : '',
  ]
  // The entry is searched in its JSON form, which is why the command is stringified too: a
  // backslash is doubled on both sides.
  return wanted.every(part => JSON.stringify(entry).includes(part))
    ? ('current' as const)
    : ('outdated' as const)
}

function configPath(client: AgentAppId, folders: KnownFolders) {
  const path = locate(mcpClientApps[client].file, folders)
  return client === 'opencode' && existsSync(`${path}c`) ? `${path}c` : path
}

function locate(path: string, { home, appData }: KnownFolders) {
  // "~/a/b" gives home/a/b; with another first segment, as in "x/a/b", that segment stands for
  // appData and gives appData/a/b. An absolute path has an empty first segment and comes back
  // unchanged.
  const [root = '', ...rest] = path.split('/')
  return root ? join(root === '~' ? home : appData, ...rest) : path
}
