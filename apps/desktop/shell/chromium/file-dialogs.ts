import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import type { CDPSession, Protocol } from 'puppeteer-core'
import { findProgram } from './find-chromium.ts'
import { runProgram } from './run-program.ts'

const PORTAL = '/usr/share/dbus-1/services/org.freedesktop.portal.Desktop.service'

/**
 * Where the desktop has no portal that draws them, the browser draws its dialogs for files itself, and takes Enter and a
 * double click on a file for "Cancel". There zenity's take their place, until `ended` says so.
 */
export async function mendFileDialogs(session: CDPSession, title: string, ended: AbortSignal) {
  const zenity = hasPortal() ? undefined : findProgram(['zenity'])
  if (!zenity) return
  let folder = homedir()

  async function choose({ mode, backendNodeId }: Protocol.Page.FileChooserOpenedEvent) {
    const several = mode === 'selectMultiple' ? ['--multiple', '--separator=\n'] : []
    const dialog = ['--file-selection', `--title=${title}`, `--filename=${join(folder, '/')}`, ...several]
    await session.send('Input.setIgnoreInputEvents', { ignore: true })
    const { code, output } = await runProgram(zenity!, dialog, ended)
    await session.send('Input.setIgnoreInputEvents', { ignore: false })
    if (code === 0) {
      const files = output.split('\n')
      folder = dirname(files[0]!)
      return session.send('DOM.setFileInputFiles', { backendNodeId, files })
    }
    const { object } = await session.send('DOM.resolveNode', { backendNodeId })
    const functionDeclaration = `function () { this.dispatchEvent(new Event('cancel', { bubbles: true })) }`
    return session.send('Runtime.callFunctionOn', { objectId: object.objectId, functionDeclaration })
  }
  // a window that has gone meanwhile needs no files
  session.on('Page.fileChooserOpened', event => void choose(event).catch(() => {}))
  await session.send('Page.setInterceptFileChooserDialog', { enabled: true })
}

function hasPortal({ DBUS_SESSION_BUS_ADDRESS: bus, XDG_RUNTIME_DIR: folder = '' } = process.env) {
  return existsSync(PORTAL) && Boolean(bus || existsSync(join(folder, 'bus')))
}
