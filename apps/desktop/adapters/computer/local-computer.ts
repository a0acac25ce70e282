import { AsyncLocalStorage } from 'node:async_hooks'
import { hash } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join, resolve, sep } from 'node:path'
import { type BrowserRuntime, createBrowserRuntime } from '#adapters/browser/browser-runtime'
import type { ComputerStatus } from '#contracts/desktop/bridge'
import { failure } from '#contracts/errors'
import { projectNow } from '#runtime-core/http/request-project'
import { AccessGrants } from './access-grants.ts'
import { browserTool } from './browser-tool.ts'
import { createCommandGroups } from './command-groups.ts'
import { codingTools, findShells, type ShellName } from './coding-tools.ts'
import { deviceInstructions } from './device-instructions.ts'
import { type DeviceToolGuard, guardDeviceTool } from './guard-device-tool.ts'
import { localToolInfo } from './local-tool-info.ts'
import { localSearchTools } from './search/search-tools.ts'
import { type TransferOptions, workspaceTransferTools } from './transfer/transfer-tools.ts'

export type LocalComputerOptions = Pick<TransferOptions, 'localFiles' | 'reveal'> & {
  /** The data directory. */
  directory: string
  /** Who is signed in; empty for nobody. */
  account(): string
  workspaceFiles: TransferOptions['files']
}

export type DeviceToolsOptions = {
  /** Lists the tools also while access is off; they refuse to run then. */
  catalogOnly?: boolean
  /** The conversation, which has a browser of its own. */
  sessionId?: string
  signal?: AbortSignal
}

/** A conversation keeps the folder in which it began. */
type Conversation = { localDirectory?: string }

export type LocalComputer = ReturnType<typeof createLocalComputer>

/**
 * This device as agents may use it, once the signed-in user has allowed that. It is no sandbox: the working
 * directory is only where work begins.
 */
export function createLocalComputer(options: LocalComputerOptions) {
  const { directory, account, workspaceFiles: files, localFiles, reveal } = options
  const grants = new AccessGrants(join(directory, 'computer-access.json'))
  const scratch = join(directory, 'tmp', 'agent')
  const conversationDirectory = new AsyncLocalStorage<string>()
  const running = new Set<Promise<unknown>>()
  const commands = createCommandGroups(join(directory, 'agent-commands.json'))
  let cancellation = new AbortController()
  let browser: BrowserRuntime | undefined
  let browserShutdown: Promise<unknown> = Promise.resolve()
  let commandsEnd: Promise<unknown> = Promise.resolve()
  let foundShells: Promise<ShellName[]> | undefined

  const shells = () => (foundShells ??= findShells(process.platform))
  const accountKey = () => (account() ? hash('sha256', account()) : '')
  const isEnabled = () => !grants.error && !!account() && grants.entry(accountKey()).enabled === true
  const browserOwner = (project: string, sessionId?: string) =>
    JSON.stringify([accountKey(), project, sessionId || 'main'])

  /** Every start empties the scratch folder, and a command may: what lay in it is made again. */
  function makeScratch(cwd = scratch) {
    mkdirSync(cwd.startsWith(scratch + sep) ? cwd : scratch, { recursive: true, mode: 0o700 })
  }
  makeScratch()

  /** The home folder counts only for a user who has chosen a folder: nobody else meant work to begin there. */
  function workingDirectory(candidate?: string) {
    const chosen = grants.entry(accountKey()).directory
    return candidate && (chosen || resolve(candidate) !== homedir()) ? candidate : (chosen ?? scratch)
  }

  function status(reread = false): ComputerStatus {
    if (reread) grants.rereadIfPaused()
    return {
      enabled: isEnabled(),
      directory: workingDirectory(conversationDirectory.getStore()),
      platform: process.platform,
      ...(grants.error && { error: grants.error }),
    }
  }

  /** Ends all work, what it has left in the background, and every list of tools that was handed out. */
  function cancel() {
    cancellation.abort()
    commandsEnd = commands.endAll()
    cancellation = new AbortController()
    browserShutdown = Promise.allSettled([browserShutdown, browser?.closeAll()])
    browser = undefined
  }

  async function browserRuntime(signal: AbortSignal) {
    await browserShutdown
    signal.throwIfAborted()
    return (browser ??= createBrowserRuntime())
  }

  /** The list belongs to the account, project and folder of this moment: make a new one for each call. */
  async function tools({ catalogOnly, sessionId, signal }: DeviceToolsOptions = {}) {
    if (!catalogOnly && !isEnabled()) return []
    const cwd = status().directory
    const key = accountKey()
    const project = projectNow()
    const owner = browserOwner(project, sessionId)
    const cancelled = cancellation.signal
    const guard: DeviceToolGuard = {
      isGranted: () => isEnabled() && accountKey() === key && !cancelled.aborted,
      signal: signal ? AbortSignal.any([cancelled, signal]) : cancelled,
      run(call) {
        makeScratch(cwd)
        const result = call().finally(() => running.delete(result))
        running.add(result)
        return result
      },
    }
    return [
      ...(await codingTools(cwd, await shells(), commands)),
      ...localSearchTools(cwd),
      browserTool(cwd, owner, browserRuntime),
      localToolInfo(cwd),
      ...workspaceTransferTools({ files, project, cwd, scratch, localFiles, reveal }),
    ].map(tool => guardDeviceTool(tool, guard))
  }

  return {
    status,
    workingDirectory,
    tools,
    cancel,
    get signal() {
      return cancellation.signal
    },
    instructions: async () => deviceInstructions(status(), await shells(), scratch),

    /** Runs a conversation's work in its own working directory. */
    scope<Result>(work: () => Result, conversation?: Conversation) {
      return conversationDirectory.run(
        workingDirectory(conversation?.localDirectory || conversationDirectory.getStore()),
        work,
      )
    },

    /** `identity` is the account that was asked; the answer may have taken a while. */
    async grant(identity: string) {
      if (!identity || identity !== account()) throw failure('登录状态已改变，请重新开启。', 409)
      await grants.change(accountKey(), { enabled: true, grantedAt: new Date().toISOString() })
      return status()
    },

    async revoke() {
      cancel()
      if (account()) await grants.change(accountKey(), { enabled: false })
      await commandsEnd
      return status()
    },

    async setDirectory(path: string, identity = account()) {
      const assertAccount = () => {
        if (!identity || identity !== account()) throw failure('登录状态已改变，请重新选择文件夹。', 409)
      }
      assertAccount()
      if (!(await stat(path)).isDirectory()) throw failure('请选择文件夹。')
      assertAccount()
      await grants.change(accountKey(), { directory: resolve(path) })
      return status()
    },

    /** Closes the browser of a conversation that has been deleted. */
    async closeOwner({
      sessionId,
      project = projectNow(),
      localDirectory,
    }: Conversation & { sessionId: string; project?: string }) {
      await browser?.closeOwner(workingDirectory(localDirectory), browserOwner(project, sessionId))
    },

    async stop() {
      cancel()
      await Promise.allSettled([...running, browserShutdown, commandsEnd])
    },
  }
}
