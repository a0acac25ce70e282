import { join } from 'node:path'
import type * as Electron from 'electron'
import type { Shell, ShellWindow } from '#shell/shell'
import { nativeOf } from './window.ts'

type Dialogs = Pick<Shell, 'showError' | 'ask' | 'pickFolder' | 'pickSavePath'>

/** The system's dialogs, attached to a window where the caller names one. */
export function createDialogs({ app, dialog }: Pick<typeof Electron, 'app' | 'dialog'>): Dialogs {
  /** Electron takes a parent as its first argument, or none at all. */
  function attached<Options, Answer>(
    show: { (parent: Electron.BaseWindow, options: Options): Answer; (options: Options): Answer },
    parent: ShellWindow | undefined,
    options: Options,
  ) {
    return parent && !parent.destroyed ? show(nativeOf(parent), options) : show(options)
  }

  return {
    async showError(title, text) {
      // the plain box stops everything while it shows, but it is the only one before the app is ready
      if (!app.isReady()) return dialog.showErrorBox(title, text)
      await dialog.showMessageBox({ type: 'error', title, message: title, detail: text })
    },
    async ask({ parent, title, message, detail, buttons, defaultButton }) {
      const { response } = await attached(dialog.showMessageBox, parent, {
        ...{ type: 'question' as const, title, message, detail, buttons },
        ...{ defaultId: defaultButton, cancelId: defaultButton, noLink: true },
      })
      return response
    },
    async pickFolder({ title, start, parent }) {
      const options = { title, defaultPath: start, properties: ['openDirectory' as const] }
      const { canceled, filePaths } = await attached(dialog.showOpenDialog, parent, options)
      return (!canceled && filePaths[0]) || null
    },
    async pickSavePath({ folder, name, parent }) {
      const options = { defaultPath: join(folder, name) }
      const { canceled, filePath } = await attached(dialog.showSaveDialog, parent, options)
      return (!canceled && filePath) || null
    },
  }
}
