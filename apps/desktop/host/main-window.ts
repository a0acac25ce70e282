/*
 * Opens the main window and ties the page, the local server, updates, outside agents and the tray
 * to it. Page events keep the server's renderer and the session view in step, and bridge requests
 * go to handlers that share one context. A close ends in a hidden window or in `quit`, which
 * writes the window's place before it hands over to `actions.quit`. Parts are built in the order
 * in which later ones need them; `quit` can be passed on above its text because function
 * declarations are hoisted.
 */
import { TOKEN_COOKIE } from '#contracts/desktop/boot-page'
import type { DesktopRuntime } from '#runtime/index'
import { msg } from '#contracts/i18n/message'
import { translate } from '#runtime-core/translation'
import type { Shell } from '#shell/shell'
import { createOutsideAgents } from './agent-apps/outside-agents.ts'
import { bringForward } from './bring-forward.ts'
import { answerBridge } from './bridge.ts'
import { createBridgeHandlers } from './bridge-handlers.ts'
import { pageBridge } from './page-bridge.ts'
import { openPreview } from './preview-window.ts'
import { offerProjectFileMenu } from './project-file-menu.ts'
import { createSaveBarrier } from './save-barrier.ts'
import { saveDownload } from './save-download.ts'
import { createSessionView } from './session-view.ts'
import type { HostSettings } from './settings.ts'
import { openTray } from './tray.ts'
import { systemClock } from './updates/clock.ts'
import { createUpdates, hasUpdates } from './updates/updates.ts'
import type { PackageUpdater } from './updates/windows-updater.ts'
import { createWindowActions } from './window-actions.ts'
import { readWindowBackground, readWindowBounds, writeWindowBounds } from './window-settings.ts'

export type MainWindowOptions = {
  shell: Shell
  runtime: DesktopRuntime
  directory: string
  settings: HostSettings
  loadPackageUpdater(): Promise<PackageUpdater>
  setLanguage(tag: string): void
}

/**
 * Derived from what the function returns, so a member added there reaches the callers' type by
 * itself.
 */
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
  // One value serves the window, its previews and the origin the bridge answers to, so these can't
  // drift apart.
  const access = { origin: runtime.address, cookie: { name: TOKEN_COOKIE, value: runtime.token } }
  // A stored colour wins; the system's appearance is asked for only when there is none.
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
    // A new window on the server's own origin becomes a preview. Other http and https addresses go
    // to the user's browser, and the rest, such as a `file:` address, are dropped silently.
    onLeave({ url, kind }) {
      if (kind === 'window' && URL.parse(url)?.origin === access.origin)
        void openPreview(shell, window, access, url)
      else if (/^https?:/i.test(url)) void shell.openExternal(url)
    },
  })
  const { page } = window

  const save = createSaveBarrier(page)
  const view = createSessionView(page)
  const actions = createWindowActions({
    window,
    save,
    stop: runtime.stop,
    quit: shell.quit,
    // The console gets just the code or status, not the message; the user gets advice chosen by
    // the code. The window comes forward first, as it may be hidden when the save fails.
    onSaveError(error) {
      const { code, status } = error as { code?: string; status?: number }
      console.error(`Quorvex页面保存未完成：${code ?? status ?? 'unknown'}`)
      bringForward(window)
      void shell.showError(translate('工作区尚未保存，已取消操作'), translate(saveAdvice(code)))
    },
    onReloadError() {
      const advice = translate('请检查当前工作区的状态后重试。')
      void shell.showError(translate('工作区重新加载未完成'), advice)
    },
    onStopError: error => console.error(`Quorvex退出清理失败：${(error as Error).message}`),
    saveTimeoutMs: settings.saveTimeoutMs,
    stopTimeoutMs: settings.stopTimeoutMs,
  })

  page.on('committed', runtime.renderer.committed)
  page.on('gone', runtime.renderer.retire)
  // Retires the renderer as "gone" does, and also releases the view, which has no page left to
  // follow.
  page.on('destroyed', () => {
    runtime.renderer.retire()
    view.dispose()
  })
  if (settings.previewArchiveOrigin) {
    page.on('titleChanged', title => window.setTitle(translate(msg`Quorvex预览 · ${title}`)))
  }
  shell.onDownload(download => saveDownload(shell, window, download))
  offerProjectFileMenu(shell, page, runtime)
  const { manifest, signIn } = settings
  // Shared with the `hasUpdates` calls below, so the tray and the close rule judge by the same
  // values as the updates themselves. `settings.updates` is spread last and would win over the
  // shell's values.
  const updatable = { platform: shell.platform, packaged: shell.packaged, ...settings.updates }
  const updates = createUpdates({
    ...updatable,
    arch: process.arch,
    running: { version: manifest.version, build: manifest.desktopBuild },
    executable: shell.executable,
    userData: shell.paths.userData,
    fetch,
    clock: systemClock,
    loadPackageUpdater,
    // A status can arrive after the window or its page has ended; it is then dropped, not sent.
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

  const show = () => bringForward(window)
  // Swallows its failures, so neither hiding nor quitting is given up because the place couldn't
  // be read or written.
  async function rememberPlace() {
    try {
      writeWindowBounds(directory, await window.normalBounds())
    } catch {
      // the next window opens where the one before did
    }
  }
  // `then` is the final step and ends the shell unless the caller passes another. The bounds are
  // read first, while the window still exists.
  async function quit(then = shell.quit) {
    await rememberPlace()
    // On Windows the forced exit is armed before `then` runs, so it still comes after 2 seconds if
    // that step hangs; `unref` keeps the timer itself from holding the process open.
    await actions.quit(() => {
      // a browser that hangs while it closes must not keep the next start from its lock
      if (shell.platform === 'win32') setTimeout(() => shell.exit(0), 2000).unref()
      then()
    })
  }
  // The wrapper keeps whatever the tray passes from landing in `quit` as its `then`.
  const trayActions = { open: show, quit: () => void quit() }
  const tray =
    hasUpdates(updatable) && shell.platform === 'win32'
      ? openTray(shell, manifest.productName, trayActions)
      : null
  /** The app goes on without its window, to find new versions, where something can bring that back. */
  const outlivesWindow = tray !== null || (hasUpdates(updatable) && shell.platform === 'darwin')
  // Answers true only once a quit is under way. Until then it answers false and starts hiding or
  // quitting instead; the place is remembered before the window hides.
  window.onClose(() => {
    if (actions.quitting) return true
    if (outlivesWindow) void rememberPlace().then(window.hide)
    else void quit()
    return false
  })

  return {
    window,
    actions,
    agents,
    updates,
    tray,
    trayActions,
    /** Keeps the window's place, then saves, stops the server and ends the app. */
    quit,
    changeSession: (apply: () => void | Promise<void>) => actions.changeSession(apply, view.wait),
    show,
  }
}

/**
 * Returns the untranslated text, which the caller passes to `translate`. An unknown or absent code
 * gets the general advice.
 */
function saveAdvice(code?: string) {
  if (code === 'WORKSPACE_UNRESPONSIVE') return '工作区页面暂无响应，请等待恢复后再保存。'
  if (code === 'WORKSPACE_SAVE_TIMEOUT')
    return '保存等待超时，已取消退出。当前窗口仍可继续使用，请确认画布保存状态后重试。'
  return '请查看当前画布或文档的保存状态，保存完成后重试。'
}
