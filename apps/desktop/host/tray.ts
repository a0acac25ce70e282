import { join } from 'node:path'
import { translate } from '#runtime-core/translation'
import type { MenuItem, Shell, Tray } from '#shell/shell'

/** The icon beside the clock that brings a closed window back; null where there can't be one. */
export function openTray(shell: Shell, title: string, onOpen: () => void): Tray | null {
  try {
    return shell.createTray({ icon: join(shell.resources, 'icon.ico'), title, onOpen })
  } catch (error) {
    console.error(`Desktop tray could not be opened: ${(error as Error).message}`)
    return null
  }
}

/** Its menu in the current language. */
export const trayMenu = ({ open, quit }: { open(): void; quit(): void }): MenuItem[] => [
  { label: translate('打开'), run: open },
  { label: translate('退出Quorvex'), run: quit },
]
