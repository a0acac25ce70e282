import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { Shell } from '#shell/shell'

/** The user's folders, as the desktop's settings name them. */
export function userFolders(name: string, env: NodeJS.ProcessEnv = process.env): Shell['paths'] {
  const home = homedir()
  const appData = env.XDG_CONFIG_HOME || join(home, '.config')
  return { home, appData, userData: join(appData, name), downloads: downloadFolder(appData, home) }
}

function downloadFolder(appData: string, home: string) {
  const usual = join(home, 'Downloads')
  try {
    const settings = readFileSync(join(appData, 'user-dirs.dirs'), 'utf8')
    return /^XDG_DOWNLOAD_DIR="(.+)"$/m.exec(settings)?.[1]?.replace('$HOME', home) ?? usual
  } catch {
    return usual // no desktop has written its settings here
  }
}
