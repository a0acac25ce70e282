import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { Shell, ShellPage, ShellPanel, ShellWindow } from '#shell/shell'
import { DRAG_CHANNELS, dragHelperBridge, dragHelperDocument } from './permission-drag-helper.ts'

/** macOS lists these only for an app with Full Disk Access. */
const PROTECTED_FOLDERS = ['Library/Safari', 'Library/Mail', 'Library/Cookies']
const HELPER_LIFE_MS = 120_000

/** Helps a user of macOS to give the app Full Disk Access: it is dragged into a list in the system's settings. */
export function createDiskAccessHelp(shell: Shell, window: ShellWindow) {
  const onMac = shell.platform === 'darwin'
  let helper: Promise<ShellPanel | null> | undefined

  async function appIcon(size: number) {
    const file = ['icon.png', 'icon.icns'].map(name => join(shell.resources, name)).find(existsSync)
    return file ? shell.loadIcon(file, size) : ''
  }

  async function startAppDrag(page: ShellPage) {
    const bundle = onMac && appBundlePath(shell)
    if (bundle) shell.startFileDrag(page, bundle, await appIcon(64))
  }

  /** The system's settings cover our window, so the icon floats beside them. */
  async function showPermissionDragHelper(texts: unknown) {
    const icon = await appIcon(128)
    if (!icon) return null
    const panel = await shell.openPanel({
      beside: window,
      size: { width: 178, height: 188 },
      inset: { right: 28, top: 36 },
      url: `data:text/html;charset=utf-8,${encodeURIComponent(dragHelperDocument(texts, icon))}`,
      bridge: dragHelperBridge,
    })
    if (!panel) return null
    const close = () => panel.destroy()
    panel.page.handle((_sender, channel) => {
      if (channel === DRAG_CHANNELS.close) close()
      if (channel === DRAG_CHANNELS.drag) return startAppDrag(panel.page)
    })
    const timer = setTimeout(close, HELPER_LIFE_MS).unref()
    const listeners = [window.onFocus(close), window.onClosed(close), () => clearTimeout(timer)]
    panel.onClosed(() => listeners.forEach(off => off()))
    return panel
  }

  return {
    probe: () => probeDiskAccess(shell),
    appIcon: () => appIcon(128),
    dragApp: () => startAppDrag(window.page),
    async openSettings(texts: unknown) {
      if (!onMac) return
      await shell.openExternal(diskAccessPane(shell.systemVersion))
      // after the one before, so that there is never a second; its failure was its own caller's
      const before = helper?.catch(() => null)
      await (helper = (async () => {
        const open = await before
        if (open && !open.destroyed) open.destroy()
        return showPermissionDragHelper(texts)
      })())
    },
  }
}

export async function probeDiskAccess(
  { platform, paths }: { platform: string; paths: { home: string } },
  list: (folder: string) => Promise<unknown> = readdir,
) {
  let refused = false
  for (const folder of platform === 'darwin' ? PROTECTED_FOLDERS : []) {
    try {
      await list(join(paths.home, folder))
      return 'granted'
    } catch (error) {
      refused ||= ['EPERM', 'EACCES'].includes((error as NodeJS.ErrnoException).code ?? '')
    }
  }
  return refused ? 'missing' : 'unknown'
}

export function diskAccessPane(systemVersion: string) {
  const pane = parseInt(systemVersion) >= 13 ? 'settings.PrivacySecurity.extension' : 'preference.security'
  return `x-apple.systempreferences:com.apple.${pane}?Privacy_AllFiles`
}

/** Run from its sources the app has no bundle, unless one has been built. */
function appBundlePath({ packaged, executable, resources }: Shell) {
  if (packaged) return join(executable, '../../..')
  return [join(resources, '../../release/mac-arm64/Quorvex.app')].find(existsSync)
}
