import { accessSync, constants, existsSync, mkdirSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setImmediate as nextTurn, setTimeout as delay } from 'node:timers/promises'
import { failure, StatusError } from '#contracts/errors'
import { DISK_FULL, isDiskFull } from '#runtime-core/disk-trouble'
import { resolveRequestLocale, setLocaleFallback, t, translate } from '#runtime-core/translation'
import { type DesktopRuntime, setRuntimeEnvironment, startDesktopRuntime } from '#runtime/index'
import { holdProcessLock } from '#shell/process-lock'
import type { Shell, ShellWindow } from '#shell/shell'
import { CANVAS_PLUGIN_SCHEME, createPairingLinks } from './agent-apps/pairing.ts'
import { applicationMenu } from './application-menu.ts'
import { organizeDataDirectory, resolveDataDirectory } from './data-directory.ts'
import { clearAutofillStores, clearRetiredPlatformLogins } from './leftovers.ts'
import { createNativeActions } from './native-actions.ts'
import { createDesktopFetch } from './network.ts'
import type { HostSettings } from './settings.ts'
import type { PackageUpdater } from './updates/windows-updater.ts'
import type { MainWindow } from './window/main-window.ts'
import { reloadAfterCrash } from './window/page-crash.ts'
import { readWindowBackground } from './window/window-settings.ts'

/** What a shell or a test puts in the place of the host's own parts. */
export type DesktopParts = {
  requestFetch?: typeof fetch
  /** Only installed Windows builds have one. */
  loadPackageUpdater?(): Promise<PackageUpdater>
}

/** Starts the app, or brings the one that already runs to the front. */
export async function startDesktop(
  shell: Shell,
  settings: HostSettings,
  {
    requestFetch = createDesktopFetch(),
    loadPackageUpdater = () => Promise.reject(new Error('This build has none.')),
  }: DesktopParts = {},
) {
  let main: MainWindow | undefined
  const pairingLinks = createPairingLinks()
  const onSecondStart = (args: string[]) => {
    pairingLinks.accept(args)
    main?.show()
  }
  // a side job that fails, such as opening a link, must not take unsaved work with it
  process.on('unhandledRejection', error => console.error(error))
  let locale = resolveRequestLocale(`${shell.locale},en;q=0.5`)
  setLocaleFallback(() => locale)

  let desktop: Promise<void> | undefined
  let runtime: DesktopRuntime | undefined
  try {
    makeFolder(shell.paths.userData)
    if (!(await shell.takeInstanceLock(onSecondStart))) return shell.exit(0)
    pairingLinks.accept(process.argv)
    shell.onActivate(url => {
      if (url === null || pairingLinks.accept([url])) main?.show()
    })
    clearAutofillStores(shell.paths.userData, console.log)
    clearRetiredPlatformLogins(shell.paths.userData, console.log)
    // takes as long as the server, so they start together
    desktop = shell.start(readWindowBackground(shell.paths.userData))
    await nextTurn() // the server's modules load in one go, and the browser has to be on its way before
    shell.onChildGone(child => console.error(`应用子进程退出：${JSON.stringify(child)}`))

    const directory = openDataDirectory(shell, settings)
    if (!directory) {
      await desktop
      await shell.showError(translate('Quorvex启动失败'), translate('另一个Quorvex正在使用同一个数据目录。'))
      return shell.exit(1)
    }
    if (opensPairingLinks(shell, settings)) shell.registerScheme(CANVAS_PLUGIN_SCHEME)
    const { macCredentialProtection } = settings.manifest
    const starting = startDesktopRuntime({
      directory,
      restoredFolder: join(shell.paths.home, 'Quorvex Restored'),
      credentialProtection: shell.platform === 'darwin' ? macCredentialProtection : 'system',
      getSafeStorage: () => shell.secrets,
      webRoot: settings.webRoot,
      origin: settings.cloudOrigin,
      previewArchiveOrigin: settings.previewArchiveOrigin,
      packaged: shell.packaged,
      webSearch: settings.webSearch,
      signIn: settings.signIn,
      requestFetch,
      native: createNativeActions(shell, () => main),
    })
    // the browser starts the sooner, the less is loaded before it
    const [server, { openMainWindow }] = await Promise.all([
      starting,
      import('./window/main-window.ts'),
      desktop,
    ])
    runtime = server
    server.cloud.setLanguage(locale)

    const showMenus = () => {
      const menu = applicationMenu(shell.platform, {
        openData: () => void shell.openPath(directory),
        reload(window) {
          if (window && window === main?.window) void main.actions.reload()
          else window?.page.reload()
        },
      })
      shell.setApplicationMenu(menu)
      main?.translateTray()
    }
    void limitWebCache(shell)
    main = await openMainWindow({
      shell,
      runtime: server,
      directory,
      settings,
      loadPackageUpdater,
      setLanguage(tag) {
        const next = resolveRequestLocale(tag)
        if (next === locale) return
        locale = next
        server.cloud.setLanguage(next)
        showMenus()
      },
    })
    showMenus()
    const { window, updates } = main
    await window.page.load(server.address + settings.page)
    window.show()
    reloadAfterCrash(shell, main)
    pairingLinks.answerWith(main.agents.answerPairing)
    main.onEnd(updates.watch())
    if (settings.capture) void captureLater(window, settings.capture)
    console.log(`Quorvex：${server.address}`)
  } catch (error) {
    console.error(`Quorvex启动失败：${(error as Error).message}`)
    // a window that is still opening would cover the box
    await Promise.allSettled([desktop])
    const detail = [causeOf(error), translate('请重新打开Quorvex后重试。')].filter(Boolean).join('\n\n')
    await shell.showError(translate('Quorvex启动失败'), detail)
    await runtime?.stop().catch(() => console.error('Quorvex启动清理未能完成'))
    shell.exit(1)
  }
}

/** On Windows each start says where the app is, but for one that a setting keeps apart from the user's own. */
const opensPairingLinks = ({ packaged, platform }: Shell, { dataDirectory }: HostSettings) =>
  packaged &&
  platform === 'win32' &&
  !dataDirectory &&
  !process.argv.some(argument => argument.startsWith('--user-data-dir'))

/** What opening the app again can't mend, and the user can. */
function causeOf(error: unknown) {
  if (isDiskFull(error)) return translate(DISK_FULL)
  return error instanceof StatusError ? translate(error.message) : ''
}

/** Chooses the data directory and makes it ready for everything else; null when another build is in it. */
function openDataDirectory({ paths, packaged }: Shell, { dataDirectory }: HostSettings) {
  const { home, userData } = paths
  const legacy = join(userData, 'workspace')
  const directory =
    dataDirectory ?? resolveDataDirectory({ home, legacy, packaged, log: console.log }).directory
  makeFolder(directory)
  if (!holdProcessLock(join(directory, 'instance.lock'))) return null
  organizeDataDirectory(directory, console.log)
  setRuntimeEnvironment(directory)
  return directory
}

function makeFolder(path: string) {
  try {
    mkdirSync(path, { recursive: true, mode: 0o700 })
    accessSync(path, constants.W_OK)
  } catch (cause) {
    throw isDiskFull(cause) ? cause : failure(t`数据文件夹无法写入，请检查它的权限：${path}`, 500, { cause })
  }
}

/** Versions before this one let the browser's cache grow without a bound: it is emptied once. */
async function limitWebCache(shell: Shell) {
  const marker = join(shell.paths.userData, 'http-cache-limited')
  if (existsSync(marker)) return
  try {
    await shell.clearWebCache()
    await writeFile(marker, '1')
  } catch {
    // the next start tries again
  }
}

async function captureLater({ page }: ShellWindow, file: string) {
  await delay(10_000, undefined, { ref: false })
  try {
    await writeFile(file, await page.capture())
  } catch {
    // the window has closed in the meantime
  }
}
