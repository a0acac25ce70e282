import { createHash } from 'node:crypto'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { WindowOptions } from '#shell/shell'
import { preloadSource } from './preload.ts'

/** Electron takes a page's first script only as a file. Each start writes its own. */
export function createPreloadFiles(folder: string) {
  rmSync(folder, { recursive: true, force: true })
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  return (bridge: NonNullable<WindowOptions['bridge']>) => {
    const source = preloadSource(bridge)
    const name = createHash('sha256').update(source).digest('hex').slice(0, 16)
    const file = join(folder, `${name}.js`)
    writeFileSync(file, source, { mode: 0o600 })
    return file
  }
}
