import { TOKEN_COOKIE } from '#contracts/desktop/boot-page'
import { msg } from '#contracts/i18n/message'
import { createOutsideAgents } from '#host/agent-apps/outside-agents'
import { answerBridge } from '#host/bridge/bridge'
import { createBridgeHandlers } from '#host/bridge/bridge-handlers'
import { pageBridge } from '#host/bridge/page-bridge'
import type { HostSettings } from '#host/settings'
import { openTray, trayMenu } from '#host/tray'
import { systemClock } from '#host/updates/clock'
import { createUpdates, hasUpdates } from '#host/updates/updates'
import type { PackageUpdater } from '#host/updates/windows-updater'
import { translate } from '#runtime-core/translation'
import type { DesktopRuntime } from '#runtime/index'
import type { Shell } from '#shell/shell'
import { bringForward } from './bring-forward.ts'
import { createClosing } from './closing.ts'
import { openPreview } from './preview-window.ts'
import { offerProjectFileMenu } from './project-file-menu.ts'
import { createSaveBarrier } from './save-barrier.ts'
import { saveDownload } from './save-download.ts'
import { createSessionView } from './session-view.ts'
import { readWindowBackground, readWindowBounds } from './window-settings.ts'

export type MainWindowOptions = {
  shell: Shell
  runtime: DesktopRuntime
  directory: string
  settings: HostSettings
  loadPackageUpdater(): Promise<PackageUpdater>
  setLanguage(tag: string): void
}

export type MainWindow = Awaited<ReturnType<typeof openMainWindow>>

/** Opens the app's window, ties it to the local server and loads nothing yet. */
export async function openMainWindow({
  shell,
  runtime,
  directory,
  settings,
  loadPackageUpdater,
  setLanguage,
}: MainWindowOptions) {
  const access = { origin: runtime.address, cookie: { name: TOKEN_COOKIE, value: runtime.token } }
  const background =
    readWindowBackground(shell.paths.userData) || ((await shell.darkAppearance()) ? '#07080b' : '#f7f7f7')

  const window = await shell.openWindow({
    ...access,
    bounds: readWindowBounds(directory),
    minimum: { width: 900, height: 600 },
    title: translate('Quorvex'),
    background,
    bridge: pageBridge(shell),
    permissions: ['pointerLock', 'fullscreen'],
    onLeave({ url, kind }) {
      if (kind === 'window' && URL.parse(url)?.origin === access.origin)
        void openPreview(shell, window, access, url)
      else if (/^https?:/i.test(url)) void shell.openExternal(url)
    },
  })
  const { page } = window

  const save = createSaveBarrier(page)
  const view = createSessionView(page)
  const { manifest, signIn } = settings
  const updatable = { platform: shell.platform, packaged: shell.packaged, ...settings.updates }
  const show = () => bringForward(window)
  const tray =
    hasUpdates(updatable) && shell.platform === 'win32' ? openTray(shell, manifest.productName, show) : null
  const { actions, quit, onEnd } = createClosing({
    ...{ shell, window, directory, save },
    stop: runtime.stop,
    outlivesWindow: tray !== null || (hasUpdates(updatable) && shell.platform === 'darwin'),
    saveTimeoutMs: settings.saveTimeoutMs,
    stopTimeoutMs: settings.stopTimeoutMs,
  })
  if (tray) onEnd(tray.remove)

  page.on('committed', runtime.renderer.committed)
  page.on('gone', runtime.renderer.retire)
  page.on('destroyed', () => {
    runtime.renderer.retire()
    view.dispose()
  })
  if (settings.previewArchiveOrigin) {
    page.on('titleChanged', title => window.setTitle(translate(msg`Quorvex预览 · ${title}`)))
  }
  shell.onDownload(download => saveDownload(shell, window, download))
  offerProjectFileMenu(shell, page, runtime)
  const updates = createUpdates({
    ...updatable,
    arch: process.arch,
    running: { version: manifest.version, build: manifest.desktopBuild },
    executable: shell.executable,
    userData: shell.paths.userData,
    fetch,
    clock: systemClock,
    loadPackageUpdater,
    onChange(status) {
      if (!window.destroyed && !page.crashed) page.send('desktop:update-status', status)
    },
    openExternal: shell.openExternal,
    quit,
    end: shell.quit,
  })
  const agents = createOutsideAgents({ shell, window, runtime, directory, settings })
  const context = { shell, window, runtime, directory, signIn, save, view, actions, updates, setLanguage }
  answerBridge(page, access.origin, createBridgeHandlers({ ...context, agents }))

  return {
    window,
    actions,
    agents,
    updates,
    quit,
    onEnd,
    /** The tray's menu in the current language; without a tray there is none. */
    translateTray: () => tray?.setMenu(trayMenu({ open: show, quit: () => void quit() })),
    changeSession: (apply: () => void | Promise<void>, lapsed: boolean) =>
      actions.changeSession(apply, view.wait, lapsed),
    show,
  }
}
