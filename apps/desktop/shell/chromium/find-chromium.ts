import { accessSync, constants } from 'node:fs'
import { delimiter, join } from 'node:path'
import { failure } from '#contracts/errors'

const PROGRAMS = ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome', 'microsoft-edge']

/** The browser that `QUOR_CHROMIUM_PATH` names, else the first that PATH has. */
export function findChromium(env: NodeJS.ProcessEnv = process.env): string {
  const chosen = env.QUOR_CHROMIUM_PATH
  const found = chosen ? isProgram(chosen) && chosen : findProgram(PROGRAMS, env)
  if (!found) throw failure('未找到 Chromium，请先安装，或在 QUOR_CHROMIUM_PATH 中填写程序路径')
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
