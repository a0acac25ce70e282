import { accessSync, constants } from 'node:fs'
import { delimiter, join } from 'node:path'

const PROGRAMS = ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome', 'microsoft-edge']

/** The browser that `QUOR_CHROMIUM_PATH` names, else the first that PATH has. */
export function findChromium(env: NodeJS.ProcessEnv = process.env): string {
  const chosen = env.QUOR_CHROMIUM_PATH
  if (chosen) {
    if (!isProgram(chosen)) throw new Error(`QUOR_CHROMIUM_PATH names no program: ${chosen}`)
    return chosen
  }
  const found = findProgram(PROGRAMS, env)
  if (!found)
    throw new Error('Quorvex needs Chromium: install it, or name its program in QUOR_CHROMIUM_PATH.')
  return found
}

export function findProgram(names: string[], env: NodeJS.ProcessEnv = process.env): string | undefined {
  const folders = (env.PATH ?? '').split(delimiter).filter(Boolean)
  return names.flatMap(name => folders.map(folder => join(folder, name))).find(isProgram)
}

function isProgram(path: string) {
  try {
    accessSync(path, constants.X_OK)
    return true
  } catch {
    return false // not there, or not ours to run: the next name may do
  }
}
