import { readFile } from 'node:fs/promises'
import { findProgram } from './find-chromium.ts'
import { runProgram } from './run-program.ts'

/**
 * Shows one of zenity's dialogs, above the app's window if that is in use: the window takes no input until a question is
 * answered, and would seem dead if a press on it could hide the question. Choosers of files always go their own way.
 */
export async function runDialog(zenity: string, args: string[], ended: AbortSignal) {
  const owner = await windowInUse()
  const result = await runProgram(zenity, [...args, ...owner], ended)
  // a version that doesn't know the owner's options shows nothing
  const failed = result.code > 1 && owner.length > 0 && !ended.aborted
  return failed ? runProgram(zenity, args, ended) : result
}

async function windowInUse() {
  const xprop = findProgram(['xprop'])
  if (!xprop) return []
  const ask = async (args: string[]) => (await runProgram(xprop, args, AbortSignal.timeout(1000))).output
  const id = /0x[\da-f]+/.exec(await ask(['-root', '_NET_ACTIVE_WINDOW']))?.[0]
  const program = id && /\d+$/.exec(await ask(['-id', id, '_NET_WM_PID']))?.[0]
  return program && (await isOurs(program)) ? ['--modal', `--attach=${Number(id)}`] : []
}

async function isOurs(program: string) {
  const status = await readFile(`/proc/${program}/status`, 'utf8').catch(() => '')
  return new RegExp(`^PPid:\\s*${process.pid}$`, 'm').test(status)
}
