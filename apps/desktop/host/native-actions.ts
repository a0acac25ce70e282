/*
 * Gives the local server its desktop actions. The window is looked up at the time of each call
 * that needs it, because these actions exist before it does.
 */
import { constants } from 'node:fs'
import { copyFile } from 'node:fs/promises'
import type { NativeActions } from '#runtime/index'
import type { Shell } from '#shell/shell'
import type { MainWindow } from './window/main-window.ts'

/** What the local server may ask of the desktop. The window opens after the server. */
export function createNativeActions(shell: Shell, mainWindow: () => MainWindow | undefined): NativeActions {
  return {
    async changeSession(apply, lapsed) {
      const main = mainWindow()
      // Without a window there is no page to take along, so the change is applied directly.
      await (main ? main.changeSession(apply, lapsed) : apply())
    },
    // With no window to ask in, the agent is refused.
    admitAgent: async (client, signal) => mainWindow()?.agents.admitAgent(client, signal) ?? false,
    reveal: shell.revealPath,
    trash: shell.trashPath,
    async save(source, name) {
      const parent = mainWindow()?.window
      const target = await shell.pickSavePath({ folder: shell.paths.downloads, name, parent })
      if (!target) return false
      // The flag asks for a copy-on-write clone and falls back to a plain copy; an existing target
      // is overwritten.
      await copyFile(source, target, constants.COPYFILE_FICLONE)
      return true
    },
  }
}
