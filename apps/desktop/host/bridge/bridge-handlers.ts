import { isLanguageTag } from '#contracts/i18n/languages'
import type { SignInSettings } from '#contracts/models/vendor-addresses'
import type { OutsideAgents } from '#host/agent-apps/outside-agents'
import type { Updates } from '#host/updates/updates'
import type { SaveBarrier } from '#host/window/save-barrier'
import type { SessionView } from '#host/window/session-view'
import type { WindowActions } from '#host/window/window-actions'
import { isColor, writeWindowBackground } from '#host/window/window-settings'
import { displayPath } from '#runtime-core/display-path'
import type { DesktopRuntime } from '#runtime/index'
import type { Shell, ShellWindow } from '#shell/shell'
import type { BridgeHandlers } from './bridge.ts'
import { readClipboardMedia, writeClipboardImage, writeClipboardText } from './clipboard.ts'
import { createDeviceControlConsent } from './device-control.ts'
import { createDiskAccessHelp } from './disk-access.ts'
import { modelSignInUrl } from './model-sign-in.ts'

export type BridgeContext = {
  shell: Shell
  window: ShellWindow
  runtime: DesktopRuntime
  directory: string
  signIn: SignInSettings
  save: SaveBarrier
  view: SessionView
  actions: WindowActions
  agents: OutsideAgents
  updates: Updates
  /** The page's language has changed. */
  setLanguage(tag: string): void
}

/** What the host does for each request of the page. */
export function createBridgeHandlers(context: BridgeContext): BridgeHandlers {
  const { shell, window, runtime, directory, save, view, actions, updates } = context
  const { clipboard } = shell
  const { computer } = runtime
  const consent = createDeviceControlConsent(shell, window, runtime)
  const diskAccess = createDiskAccessHelp(shell, window)

  return {
    setWindowBackground(color) {
      if (!isColor(color)) return
      window.setBackground(color)
      writeWindowBackground(shell.paths.userData, color)
    },
    openModelSignIn: url => shell.openExternal(modelSignInUrl(url, context.signIn)),
    getDocumentEpoch: () => runtime.renderer.epoch(),
    completeSessionChange: id => view.complete(id),
    reload: () => actions.reload(),

    readClipboardText: () => clipboard.readText(),
    writeClipboardText: text => writeClipboardText(clipboard, text),
    readClipboardMedia: () => readClipboardMedia(clipboard),
    writeClipboardImage: bytes => writeClipboardImage(clipboard, bytes),

    computerStatus: () => computer.status(true),
    openComputerPermissions: diskAccess.openSettings,
    computerDiskAccess: diskAccess.probe,
    computerAppIcon: diskAccess.appIcon,
    dragComputerApp: diskAccess.dragApp,
    async revealComputerDirectory() {
      await shell.openPath(computer.status().directory)
    },
    enableComputer: () => consent.enable(),
    disableComputer: () => computer.revoke(),
    chooseComputerDirectory: () => consent.chooseDirectory(),

    minimize: () => window.minimize(),
    maximize: () => window.toggleMaximized(),
    close: () => window.close(),

    openData: () => shell.openPath(directory),
    dataDirectory: () => ({ path: displayPath(directory, shell.paths) }),
    ...context.agents.handlers,

    updateStatus: updates.status,
    checkForUpdates: updates.check,
    downloadUpdate: updates.download,
    quitAndInstall: updates.install,
    openUpdatePage: updates.openPage,

    saveReady: () => save.ready(),
    saveComplete: (id, ok, message) => save.complete(id, ok, message),
    setLanguage(tag) {
      if (typeof tag === 'string' && isLanguageTag(tag)) context.setLanguage(tag)
    },
  }
}
