import { constants } from 'node:fs'
import { access, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { posix, win32 } from 'node:path'
import { findAsync } from '#contracts/sequential'

/** What decides where programs are on a device. */
export type DeviceSystem = { platform: NodeJS.Platform; env: NodeJS.ProcessEnv; home: string }

export const thisSystem = (): DeviceSystem => ({
  platform: process.platform,
  env: process.env,
  home: homedir(),
})

export const pathRules = ({ platform }: DeviceSystem) => (platform === 'win32' ? win32 : posix)

/** Windows spells the names of its variables as it likes. */
export function variable({ env }: DeviceSystem, name: string) {
  return env[name] ?? Object.entries(env).find(([key]) => key.toUpperCase() === name)?.[1]
}

export function pathFolders(system: DeviceSystem) {
  return (variable(system, 'PATH') ?? '').split(pathRules(system).delimiter).filter(Boolean)
}

/** The first of the paths that is a file and may be run. */
export function findProgram(candidates: string[], signal?: AbortSignal) {
  return findAsync(candidates, async path => {
    signal?.throwIfAborted()
    try {
      await access(path, constants.X_OK) // on Windows this asks only whether it exists
      return (await stat(path)).isFile()
    } catch {
      return false // the next one may do
    }
  })
}
