import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { failure } from '#contracts/errors'
import { createQueue } from '#contracts/in-turn'
import { isRecord } from '#contracts/json'
import { agentDocs } from '#contracts/mcp/agent-docs'
import type { BridgeHandlers } from '#host/bridge/bridge'
import type { HostSettings } from '#host/settings'
import { bringForward } from '#host/window/bring-forward'
import { t, translate } from '#runtime-core/translation'
import type { DesktopRuntime, NativeActions } from '#runtime/index'
import type { Shell, ShellWindow } from '#shell/shell'
import { configLauncher, mcpLauncher, type McpLauncherEnv, refreshMcpLauncher } from './launcher.ts'
import type { CanvasPairing } from './pairing.ts'

export type OutsideAgents = ReturnType<typeof createOutsideAgents>
type Context = {
  shell: Shell
  window: ShellWindow
  runtime: DesktopRuntime
  directory: string
  settings: HostSettings
}

const APP_DATA: Partial<Record<NodeJS.Platform, string>> = {
  win32: 'AppData/Roaming',
  darwin: 'Library/Application Support',
}

const textOf = (request: unknown, key: string) => String((isRecord(request) && request[key]) || '')

/** A requester's own words for our question, in which they can't pass for the app's: no new line, no end of quote. */
function oneLine(text: string, longest: number) {
  const line = text.replace(/[\p{C}\p{Z}“”]+/gu, ' ').trim()
  return line.length > longest ? `${line.slice(0, longest)}…` : line
}

/** The desktop's share in connecting outside agents: their files, and the question whether they may come in. */
export function createOutsideAgents({ shell, window, runtime, directory, settings }: Context) {
  const { packaged, platform, resources, executable } = shell
  const { agentHome: home, localAppData } = settings
  const env: McpLauncherEnv = {
    packaged,
    platform,
    resources,
    executable,
    localAppData,
    productName: 'Quorvex',
  }
  const folders = home ? { home, appData: join(home, APP_DATA[platform] ?? '.config') } : shell.paths
  const oneQuestion = createQueue()
  refreshMcpLauncher(env)

  const connectionOf = (request: unknown, launcher = configLauncher(env)) => ({
    endpoint: textOf(request, 'endpoint'),
    token: textOf(request, 'token'),
    launcher,
  })

  async function askForAccess(message: string, detail?: string) {
    const { account, authRevision, authenticationExpired } = runtime.cloud
    if (!account || authenticationExpired) return { error: 'sign-in' }
    const buttons = [translate('取消'), translate('允许并开启')]
    bringForward(window)
    const answer = await shell.ask({
      parent: window,
      title: translate('画布访问'),
      message,
      detail: [translate('“设备访问”开启时，它还可以在此设备上运行命令、读取和修改文件。'), detail]
        .filter(Boolean)
        .join('\n\n'),
      buttons,
      defaultButton: 0,
    })
    if (answer !== 1) return { error: 'cancelled' }
    const grant = await runtime.grantCanvasPluginAccess(account, authRevision).catch(() => undefined)
    if (!grant) return { error: 'failed' }
    try {
      window.page.send('desktop:mcp-enabled')
    } catch {
      // the next page reads the switch when it starts
    }
    return grant
  }

  const admitAgent: NonNullable<NativeActions['admitAgent']> = ({ name, redirectUri }, signal) =>
    oneQuestion(
      async () =>
        !signal.aborted &&
        'token' in
          (await askForAccess(
            t`客户端 ${`“${oneLine(name, 60)}”`} 请求访问你的Quorvex账号。`,
            `${translate('回调地址：')}\n${oneLine(new URL(redirectUri).href, 200)}`,
          )),
    )

  // the parsers of the agents' files load when they are first needed
  const handlers = {
    mcpLauncher: () => mcpLauncher(env),
    mcpAgents: async request =>
      (await import('./config-files.ts')).mcpAgentStatus(connectionOf(request, mcpLauncher(env)), folders),
    applyMcpConfig: async request =>
      (await import('./config-files.ts')).applyMcpConfig(
        textOf(request, 'client'),
        connectionOf(request),
        folders,
      ),
    async prepareCanvasPlugin(request) {
      const { prepareCanvasPlugin } = await import('./plugin-package.ts')
      const folder = prepareCanvasPlugin(directory, textOf(request, 'client'), {
        connection: connectionOf(request),
        guide: await readFile(join(resources, 'canvas-plugin/guide.md'), 'utf8'),
        icon: await readFile(join(settings.webRoot, 'quorvex-logo.png')),
        documentation: agentDocs(settings.cloudOrigin).documentation,
        schemaOrigin: settings.pluginSchemaOrigin,
      })
      const refusal = await shell.openPath(folder)
      if (refusal) throw failure(refusal, 500)
    },
  } satisfies Partial<BridgeHandlers>

  return {
    handlers,
    admitAgent,
    async answerPairing({ label }: CanvasPairing) {
      const answer = await oneQuestion(() => askForAccess(label))
      return 'token' in answer ? { ...answer, launcher: configLauncher(env) } : answer
    },
  }
}
