import type { ShellWindow } from '#shell/shell'

/** Shows a window that was closed to the tray, minimised or covered: what is asked over it has to be seen. */
export function bringForward(window: ShellWindow) {
  if (window.destroyed) return
  window.restore()
  window.show()
  window.focus()
}
