import type * as Electron from 'electron'
import type { PanelOptions, ShellPanel } from '#shell/shell'
import { createWindow, nativeOf } from './window.ts'

/** A small card that floats above every program. */
export function openPanel(
  { BrowserWindow, screen }: Pick<typeof Electron, 'BrowserWindow' | 'screen'>,
  { beside, size, inset, url }: PanelOptions,
  preload: string,
): ShellPanel {
  const { workArea } = screen.getDisplayMatching(nativeOf(beside).getBounds())
  const native = new BrowserWindow({
    ...size,
    x: workArea.x + workArea.width - size.width - inset.right,
    y: workArea.y + inset.top,
    ...{ frame: false, transparent: true, hasShadow: false, skipTaskbar: true, show: false },
    ...{ resizable: false, minimizable: false, maximizable: false, fullscreenable: false },
    webPreferences: {
      preload,
      contextIsolation: true,
      nodeIntegration: false,
      sandbox: true,
      devTools: false,
    },
  })
  native.setAlwaysOnTop(true, 'floating')
  // whichever comes first, and without taking the focus
  const shown = Promise.withResolvers<void>()
  native.once('ready-to-show', shown.resolve)
  native.webContents.once('did-finish-load', () => shown.resolve())
  void shown.promise.then(() => !native.isDestroyed() && native.showInactive())

  // a document without an address of its own has this origin
  const panel = createWindow(native, { origin: 'null' }, () => {})
  panel.page.load(url).catch(() => panel.destroy())
  return panel
}
