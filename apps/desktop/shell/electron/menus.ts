/*
 * Translates the app's menu items into Electron's template; a click hands `run` the app's window
 * in place of the native one.
 */
import type { BaseWindow, MenuItemConstructorOptions } from 'electron'
import type { MenuItem, MenuRole, ShellWindow } from '#shell/shell'

/**
 * `satisfies` makes the compiler demand an entry for each `MenuRole`; `fullscreen` is the one
 * whose name differs.
 */
const ROLES = {
  about: 'about',
  hide: 'hide',
  hideOthers: 'hideOthers',
  quit: 'quit',
  undo: 'undo',
  redo: 'redo',
  cut: 'cut',
  copy: 'copy',
  paste: 'paste',
  selectAll: 'selectAll',
  fullscreen: 'togglefullscreen',
} as const satisfies Record<MenuRole, MenuItemConstructorOptions['role']>

export const menuTemplate = (
  items: MenuItem[],
  windowOf: (native: BaseWindow | undefined) => ShellWindow | null,
): MenuItemConstructorOptions[] =>
  items.map(({ label, role, shortcut, run }) => ({
    label,
    ...(role && { role: ROLES[role] }),
    ...(shortcut && { accelerator: shortcut }),
    ...(run && { click: (_item, native) => run(windowOf(native)) }),
  }))
