import { spawn } from 'node:child_process'
import { dirname } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Shell } from '#shell/shell'
import { runProgram } from './run-program.ts'

export type SystemCalls = Pick<Shell, 'openExternal' | 'openPath' | 'revealPath' | 'trashPath'>

/** What the desktop does with addresses and files, by its own programs. */
export const systemCalls: SystemCalls = {
  async openExternal(url) {
    const error = await open(new URL(url).href)
    if (error) throw new Error(error)
  },
  openPath: path => open(path),
  revealPath(path) {
    void reveal(path)
  },
  async trashPath(path) {
    const { code, errors } = await runProgram('gio', ['trash', '--', path])
    if (code !== 0) throw new Error(errors || `gio trash ended with code ${code}.`)
  },
}

/** Answers an error text. On some desktops the opener lasts as long as the program it opened: that is success. */
function open(target: string): Promise<string> {
  const { promise, resolve } = Promise.withResolvers<string>()
  const child = spawn('xdg-open', [target], { detached: true, stdio: 'ignore' })
  const timer = setTimeout(() => resolve(''), 3000)
  child.on('error', error => resolve(error.message))
  child.on('exit', code => resolve(code === 0 ? '' : `xdg-open ended with code ${code}: ${target}`))
  child.unref()
  return promise.finally(() => clearTimeout(timer))
}

async function reveal(path: string) {
  const { code } = await runProgram('gdbus', [
    ...['call', '--session', '--dest', 'org.freedesktop.FileManager1'],
    ...['--object-path', '/org/freedesktop/FileManager1'],
    ...['--method', 'org.freedesktop.FileManager1.ShowItems'],
    // in a file address no character is left that could end the text
    `['${pathToFileURL(path).href.replaceAll("'", '%27')}']`,
    '',
  ])
  if (code !== 0) await open(dirname(path))
}
