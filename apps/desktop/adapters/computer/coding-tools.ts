import { resolve } from 'node:path'
import type { BashToolOptions } from '@earendil-works/pi-coding-agent'
import { withoutSecrets } from '#adapters/device/child-environment'
import type { CommandGroups } from './command-groups.ts'
import type { DeviceTool } from './device-tool.ts'
import { descriptions } from './tool-texts.ts'

export type ShellName = 'bash' | 'powershell'

/** A second and 100 MB: not before somebody needs it. */
const loadLibrary = () => import('@earendil-works/pi-coding-agent')

const shellOptions: BashToolOptions = {
  exposeSessionEnvironment: false,
  spawnHook: spawn => ({ ...spawn, env: withoutSecrets(spawn.env) }),
}

/** The ready-made tools for files and commands. */
export async function codingTools(cwd: string, shells: ShellName[], commands: CommandGroups) {
  const library = await loadLibrary()
  const shellTools = {
    bash: library.createBashToolDefinition,
    powershell: library.createPowerShellToolDefinition,
  }
  // their types ask for a session of the library, which they do well without
  return [
    { ...library.createReadToolDefinition(cwd), replay: 'safe' },
    namingWholePath(cwd, library.createWriteToolDefinition(cwd) as unknown as DeviceTool),
    library.createEditToolDefinition(cwd),
    { ...library.createLsToolDefinition(cwd), replay: 'safe' },
    ...shells.map(shell => {
      const tool = shellTools[shell](cwd, shellOptions) as unknown as DeviceTool
      return { ...tool, execute: (...call) => commands.follow(() => tool.execute(...call)) } as DeviceTool
    }),
  ] as unknown as DeviceTool[]
}

/** An agent takes a relative path for one of its own folder, and would look for the file there. */
function namingWholePath(cwd: string, tool: DeviceTool): DeviceTool {
  return {
    ...tool,
    description: `${tool.description} ${descriptions.writeFrom(cwd)}`,
    execute: (id, args, ...rest) =>
      tool.execute(id, { ...args, path: wholePath(cwd, String(args.path ?? '')) }, ...rest),
  }
}

const wholePath = (cwd: string, path: string) =>
  /^([~@]|file:)/.test(path) || !path ? path : resolve(cwd, path)

export async function findShells(platform: NodeJS.Platform, hasBash = findsBash): Promise<ShellName[]> {
  if (platform !== 'win32') return ['bash']
  return (await hasBash()) ? ['bash', 'powershell'] : ['powershell']
}

async function findsBash() {
  const { getShellConfig } = await loadLibrary()
  try {
    return !!getShellConfig()
  } catch {
    return false
  }
}
