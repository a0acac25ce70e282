/*
 * Checks the scene engine in three respects: the time to a first picture in a page, the growth of
 * loading time with the number of records, and the compressed size of its entry once built. The
 * first two alternate their sides round by round and compare medians. The size needs a single
 * build per side, as it is not a timing.
 */
import { join } from 'node:path'
import { gzipSync } from 'node:zlib'
import { build } from 'vite'
import { createJsonScene } from '#renderer/scene-engine'
import { openTestPage } from '#tests/support/test-page'
import { median, type Comparison } from './comparison.ts'

const ROUNDS = 7

export async function compareSceneFirstPicture(): Promise<Comparison> {
  await using site = await openTestPage('scene-bench')
  const page = await site.visit()
  const times = { engine: [] as number[], byHand: [] as number[] }
  for (let round = 0; round < ROUNDS; round++)
    for (const way of ['engine', 'byHand'] as const)
      times[way].push(await page.evaluate(way => window.timeFirstPicture(way), way))
  const name = 'Scene of 200 solids, to the first picture'
  return { name, unit: 'ms', ours: median(times.engine), bare: median(times.byHand), goal: 'at most 1.5' }
}

export async function compareSceneGrowth(): Promise<Comparison> {
  const timeLoad = async (length: number) => {
    const objectList = Array.from({ length }, (_, x) => ({ objType: 'box', position: { x }, material: {} }))
    const start = performance.now()
    const runtime = await createJsonScene({ objectList })
    const time = performance.now() - start
    // Disposing comes after the time is taken, so it is not counted, and scenes of earlier rounds
    // do not pile up.
    runtime.dispose()
    return time
  }
  const rounds = []
  // Ten times the records would cost ten times as much under linear growth, so the goal of 12
  // leaves a little room, while quadratic growth would come near 100.
  while (rounds.length < ROUNDS) rounds.push({ large: await timeLoad(10_000), small: await timeLoad(1000) })
  return {
    name: 'Scene of 10,000 records against 1,000',
    unit: 'ms',
    ours: median(rounds.map(({ large }) => large)),
    bare: median(rounds.map(({ small }) => small)),
    goal: 'at most 12',
  }
}

export async function compareSceneEngineSize(): Promise<Comparison> {
  return {
    name: "Scene engine's door, compressed",
    unit: 'KB',
    ours: await builtSize('renderer/scene-engine/index.ts'),
    bare: await builtSize('tests/pages/scene-bench/bare-library.ts'),
    goal: 'at most 1.4',
  }
}

async function builtSize(entry: string) {
  const input = join(import.meta.dirname, '../..', entry)
  // Nothing is written to disk; the output is returned. The strict signature keeps the entry's
  // exports, without which the bundler could drop them as unused and the size would mean little.
  const result = await build({
    configFile: false,
    logLevel: 'error',
    build: {
      write: false,
      target: 'chrome130',
      rolldownOptions: { input, preserveEntrySignatures: 'strict' },
    },
  })
  // The build may give one result or a list, and flat evens that out. A result without output adds
  // no files.
  const files = [result].flat().flatMap(built => ('output' in built ? built.output : []))
  // Only code counts, each chunk compressed by itself, with 1 KB taken as 1000 bytes.
  return files.reduce((sum, file) => sum + (file.type === 'chunk' ? gzipSync(file.code).length : 0), 0) / 1000
}
