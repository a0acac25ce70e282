import { globSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { findTexts, type Findings } from './source-texts.ts'
import { writeWhole } from './write-whole.ts'

type SourceFile = Findings & { file: string }
type Kept = Record<string, { stamp: string; found: Findings }>

const KEPT = '.build/i18n/sources.json'

/** The texts of every source file. What was found in a file is kept until the file changes. */
export function readSources(root: string): SourceFile[] {
  const reader = stampOf(join(import.meta.dirname, 'source-texts.ts'))
  const kept = readKept(root)
  const current: Kept = {}
  const sources = globSync('{packages,apps,renderer,tools}/**/*.{ts,vue}', { cwd: root })
    .filter(file => !/\.test\.ts$|node_modules/.test(file))
    .sort()
    .map(file => {
      const stamp = `${reader} ${stampOf(join(root, file))}`
      const known = kept[file]
      const found =
        known?.stamp === stamp ? known.found : findTexts(file, readFileSync(join(root, file), 'utf8'))
      current[file] = { stamp, found }
      return { file, ...found }
    })
  writeWhole(join(root, KEPT), JSON.stringify(current))
  return sources
}

function stampOf(file: string) {
  const { size, mtimeMs } = statSync(file)
  return `${size} ${mtimeMs}`
}

function readKept(root: string): Kept {
  try {
    return JSON.parse(readFileSync(join(root, KEPT), 'utf8')) as Kept
  } catch {
    return {} // the first run, or a file of another day
  }
}
