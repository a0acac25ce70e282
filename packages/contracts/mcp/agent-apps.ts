import type { JsonRecord } from '#contracts/json'

export const MCP_CANVAS_ID = 'quorvex-canvas'
export const MCP_CANVAS_LABEL = 'Quorvex Canvas'

/** Another vendor's agent app, and how it is told of an MCP server. Paths begin in the home or application data folder. */
export type AgentApp = {
  label: string
  file: string
  /** Any of these shows that it is installed; by default the folder of its file. */
  detect?: string[]
  /** JSON unless it is said. */
  syntax?: 'toml' | 'yaml' | 'patch'
  /** The keys that lead to its servers; by default `mcpServers`. */
  container?: string[]
  /** It reads the file only when it starts. */
  restart?: true
  /** Its entry for a server at an address. */
  url(url: string, headers: { Authorization: string }): JsonRecord
  /** What the app adds to that entry when it writes the file itself. */
  written?: JsonRecord
  /** Its entry for a program that it starts, if it can. */
  stdio?(program: { command: string; args: string[]; env: Record<string, string> }): JsonRecord
}

const plain: AgentApp['url'] = (url, headers) => ({ url, headers })
const http: AgentApp['url'] = (url, headers) => ({ type: 'http', url, headers })
const typed = {
  restart: true,
  url: http,
  written: { enabled: true },
  stdio: program => ({ type: 'stdio', ...program, enabled: true }),
} satisfies Partial<AgentApp>

const apps = {
  'claude-code': {
    label: 'Claude Code',
    file: '~/.claude.json',
    detect: ['~/.claude.json', '~/.claude'],
    url: http,
    stdio: program => ({ type: 'stdio', ...program }),
  },
  'claude-desktop': {
    label: 'Claude Desktop',
    file: '%APPDATA%/Claude/claude_desktop_config.json',
    restart: true,
    url: (url, { Authorization }) => ({
      command: 'npx',
      args: ['-y', 'mcp-remote', url, '--header', 'Authorization: ${QUORVEX_MCP_AUTH}'],
      env: { QUORVEX_MCP_AUTH: Authorization },
    }),
    stdio: program => program,
  },
  codex: {
    label: 'Codex',
    file: '~/.codex/config.toml',
    syntax: 'toml',
    container: ['mcp_servers'],
    url: (url, headers) => ({ url, http_headers: headers }),
    stdio: program => ({ ...program, startup_timeout_sec: 60 }),
  },
  'gemini-cli': {
    label: 'Gemini CLI',
    file: '~/.gemini/settings.json',
    detect: ['~/.gemini/settings.json', '~/.gemini/oauth_creds.json', '~/.gemini/google_accounts.json'],
    url: (httpUrl, headers) => ({ httpUrl, headers }),
    stdio: program => program,
  },
  'grok-build': {
    label: 'Grok Build',
    file: '~/.grok/config.toml',
    syntax: 'toml',
    container: ['mcp_servers'],
    url: (url, headers) => ({ url, enabled: true, headers }),
    stdio: program => ({ ...program, enabled: true, startup_timeout_sec: 60 }),
  },
  opencode: {
    label: 'OpenCode',
    file: '~/.config/opencode/opencode.json',
    detect: ['~/.config/opencode', '~/.local/share/opencode'],
    container: ['mcp', 'servers'],
    restart: true,
    url: (url, headers) => ({ type: 'remote', url, oauth: false, headers }),
    written: { disabled: false },
    stdio: ({ command, args, env }) => ({
      type: 'local',
      command: [command, ...args],
      environment: env,
      disabled: false,
    }),
  },
  openclaw: {
    label: 'OpenClaw',
    file: '~/.openclaw/openclaw.json',
    container: ['mcp', 'servers'],
    restart: true,
    url: (url, headers) => ({ url, transport: 'streamable-http', headers }),
  },
  hermes: {
    label: 'Hermes',
    file: '~/.hermes/config.yaml',
    syntax: 'yaml',
    container: ['mcp_servers'],
    url: plain,
    written: { enabled: true },
    stdio: program => ({ ...program, enabled: true }),
  },
  pi: { label: 'Pi', file: '~/.pi/agent/mcp.json', ...typed },
  'minimax-code': { label: 'MiniMax Code', file: '~/.minimax/mcp.json', ...typed },
  'kimi-code': {
    label: 'Kimi Code',
    file: '~/.kimi-code/mcp.json',
    restart: true,
    url: plain,
    written: { enabled: true },
    stdio: program => ({ ...program, enabled: true }),
  },
  workbuddy: {
    label: 'WorkBuddy',
    file: '~/.workbuddy/mcp.json',
    detect: ['~/.workbuddy', '/Applications/WorkBuddy.app'],
    restart: true,
    url: (url, headers) => ({ type: 'streamableHttp', url, headers }),
  },
  'deepseek-harness': {
    label: 'DeepSeek Harness',
    file: '~/.dsh/cordis.patch.yml',
    syntax: 'patch',
    url: (url, headers) => ({
      id: MCP_CANVAS_ID,
      name: '@deepseek-ai/dsh-mcp-client',
      config: { serverName: MCP_CANVAS_ID, transport: 'streamable-http', url, headers },
    }),
  },
  antigravity: {
    label: 'Google Antigravity',
    file: '~/.gemini/config/mcp_config.json',
    detect: ['~/.gemini/config', '~/.gemini/antigravity'],
    restart: true,
    url: (serverUrl, headers) => ({ serverUrl, headers }),
    written: { disabled: false },
    stdio: program => ({ ...program, disabled: false }),
  },
  'oh-my-pi': { label: 'Oh My Pi', file: '~/.omp/agent/mcp.json', detect: ['~/.omp'], ...typed },
  portable: {
    label: 'Cursor',
    file: '~/.cursor/mcp.json',
    restart: true,
    url: plain,
    stdio: program => ({ type: 'stdio', ...program }),
  },
} satisfies Record<string, AgentApp>

export type AgentAppId = keyof typeof apps
export const mcpClientApps: Record<AgentAppId, AgentApp> = apps
export const MCP_WRITABLE_CLIENTS = Object.keys(apps) as AgentAppId[]
export const isAgentApp = (id: unknown): id is AgentAppId => Object.hasOwn(apps, String(id))
export const containerOf = (app: AgentApp) => app.container ?? ['mcpServers']

/** The apps that the page offers, and that can pair. */
export const canvasPluginClientIds: AgentAppId[] = [
  'claude-code',
  'codex',
  'workbuddy',
  'deepseek-harness',
  'antigravity',
  'portable',
]

/** The apps that take a plug-in package. */
export const packageClientIds = ['codex', 'claude-code', 'deepseek-harness'] as const
