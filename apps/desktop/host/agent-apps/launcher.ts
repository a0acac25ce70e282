import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import type { McpLauncher } from '#contracts/desktop/bridge'
import { isUninstalledMacApp } from '#host/updates/app-bundle'

export type McpLauncherEnv = {
  packaged: boolean
  platform: NodeJS.Platform
  resources: string
  executable: string
  /** On Windows; otherwise "". */
  localAppData: string
  productName: string
}

const MCP_BRIDGE_PROGRAM = 'quorvex-mcp'

/** The bridge's program file, as packing names it. */
export const mcpProgramFile = ({ platform }: Pick<McpLauncherEnv, 'platform'>) =>
  MCP_BRIDGE_PROGRAM + (platform === 'win32' ? '.exe' : '')
const packagedMcpProgram = (env: McpLauncherEnv) => join(env.resources, 'mcp-bridge', mcpProgramFile(env))
const windowsMcpDirectory = (env: McpLauncherEnv) => join(env.localAppData, env.productName, 'mcp-bridge')

/** The bridge program, where it has a place that will still be there tomorrow. */
export function mcpLauncher(env: McpLauncherEnv): McpLauncher | null {
  if (!env.packaged || !existsSync(packagedMcpProgram(env))) return null
  if (env.platform === 'darwin' && !isUninstalledMacApp(env.resources))
    return { command: packagedMcpProgram(env), args: [] }
  if (env.platform === 'win32' && env.localAppData)
    return { command: join(windowsMcpDirectory(env), mcpProgramFile(env)), args: [] }
  return null
}

/** The launcher for a file that is about to be written; without one, agents get the address. */
export function configLauncher(env: McpLauncherEnv) {
  const launcher = mcpLauncher(env)
  try {
    if (launcher && env.platform === 'win32') installMcpLauncher(env, launcher.command)
    return launcher
  } catch (error) {
    console.error(`MCP 启动程序更新失败：${(error as Error).message}`)
    return null
  }
}

/** Keeps an installed copy up with the app; makes no first one. */
export function refreshMcpLauncher(env: McpLauncherEnv) {
  if (existsSync(mcpLauncher(env)?.command ?? '')) configLauncher(env)
}

/** Windows locks a program that runs, and so would an agent lock the app's own folder against an update. */
function installMcpLauncher(env: McpLauncherEnv, installed: string) {
  const folder = windowsMcpDirectory(env)
  mkdirSync(folder, { recursive: true })
  if (!holds(installed, readFileSync(packagedMcpProgram(env)))) {
    const copy = join(folder, `.${mcpProgramFile(env)}.${process.pid}.tmp`)
    copyFileSync(packagedMcpProgram(env), copy)
    try {
      renameSync(copy, installed)
    } catch {
      // a running program can't be replaced, but it can step aside
      if (existsSync(installed))
        renameSync(installed, join(folder, `${MCP_BRIDGE_PROGRAM}.${Date.now()}.old`))
      renameSync(copy, installed)
    }
  }
  const app = Buffer.from(JSON.stringify({ app: env.executable }))
  if (!holds(join(folder, 'app.json'), app)) writeFileSync(join(folder, 'app.json'), app)
  for (const name of readdirSync(folder).filter(file => /\.(old|tmp)$/.test(file))) {
    try {
      rmSync(join(folder, name))
    } catch {
      // it still runs; a later install takes it
    }
  }
}

const holds = (path: string, bytes: Buffer) => existsSync(path) && readFileSync(path).equals(bytes)
