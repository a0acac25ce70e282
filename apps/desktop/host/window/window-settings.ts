import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { WindowBounds } from '#shell/shell'

const COLOR = /^#[0-9a-f]{6}$/i

export const isColor = (value: unknown): value is string => typeof value === 'string' && COLOR.test(value)

/** The main window's place on the screen, kept in the data directory. */
export function readWindowBounds(directory: string): WindowBounds {
  return { width: 1440, height: 960, ...readNumbers(join(directory, 'window.json')) }
}

export function writeWindowBounds(directory: string, { x, y, width, height }: WindowBounds) {
  writeFileSync(join(directory, 'window.json'), JSON.stringify({ x, y, width, height }), { mode: 0o600 })
}

function readNumbers(file: string): Partial<WindowBounds> {
  try {
    const { x, y, width, height } = JSON.parse(readFileSync(file, 'utf8'))
    return Object.fromEntries(
      Object.entries({ x, y, width, height }).filter(([, value]) => Number.isFinite(value)),
    )
  } catch {
    return {} // the first start, or a damaged file
  }
}

/** The colour that the page had last, so that the next window opens in it; "" when none is remembered. */
export function readWindowBackground(userData: string) {
  try {
    const color = readFileSync(join(userData, 'window-background'), 'utf8').trim()
    return isColor(color) ? color : ''
  } catch {
    return '' // the first start
  }
}

export function writeWindowBackground(userData: string, color: string) {
  if (color === readWindowBackground(userData)) return
  try {
    writeFileSync(join(userData, 'window-background'), color)
  } catch {
    // the next window opens in the system's colour
  }
}
