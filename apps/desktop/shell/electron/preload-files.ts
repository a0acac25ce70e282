import { hash } from 'node:crypto'
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { WindowOptions } from '#shell/shell'
import { preloadSource } from './preload.ts'

type Bridge = NonNullable<WindowOptions['bridge']>

// Electron takes a page's first script only as a file. All of them are written when the app is staged, so that they lie
// inside a package, which a Mac's signature covers, and are found by the hash of their text.

export function writePreloadFiles(folder: string, bridges: Bridge[]) {
  mkdirSync(folder, { recursive: true })
  for (const bridge of bridges) {
    const source = preloadSource(bridge)
    writeFileSync(placeOf(folder, source), source)
  }
}

export function findPreloadFile(folder: string, bridge: Bridge) {
  const file = placeOf(folder, preloadSource(bridge))
  // Electron would show the page without its bridge, and so without saving it before it closes
  if (!existsSync(file)) throw new Error(`${file} is missing: the app has to be staged anew.`)
  return file
}

const placeOf = (folder: string, source: string) => join(folder, `${hash('sha256', source).slice(0, 16)}.js`)
