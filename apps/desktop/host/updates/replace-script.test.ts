/*
 * Runs the generated script for real under `/bin/sh`, on apps and archives in a temporary folder.
 * A short `sleep` process plays the old app that has to end first. Each case then compares what
 * was opened, which version stands in place, what is left on disk and the last line of the log.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { installMacApp, macAppFiles, macArchive, macPrograms } from '#tests/support/mac-programs'
import { macReplaceScript } from './replace-script.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'quorvex-replace-'))
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

const working = macArchive(macAppFiles('new'))
const failing = macArchive(macAppFiles('new', false))
const empty = macArchive({ readme: 'x' }, 'Documents')

// The fourth column lists the versions opened, in order, and its last word is also the version
// that must stand in place: `new old` is a failed start followed by a rollback.
test.each([
  ['a new version that runs', 'Quorvex.app', working, 'new', 'done'],
  ['blanks, quotes and brackets in its name', `Tom's "Quorvex" (1) [$HOME].app`, working, 'new', 'done'],
  [
    'a new version that ends at once',
    'Quorvex (1).app',
    failing,
    'new old',
    'previous app restored and started',
  ],
  ['a damaged archive', 'Quorvex.app', working.subarray(0, 200), 'old', 'unzip failed'],
  ['an archive without an app', 'Quorvex.app', empty, 'old', 'no .app inside archive'],
  ['an old version that the user opens again', 'Quorvex.app', working, 'old', 'the app was opened again'],
])('with %s, an app that works is there and open', async (_case, name, archive, opened, lastWord) => {
  const env = { ...process.env, PATH: macPrograms(folder) }
  const bundle = join(folder, 'My Apps', name)
  installMacApp(bundle, macAppFiles('old'))
  const place = (file: string) => join(folder, file)
  // The blanks and the apostrophe in the log's name put the script's quoting of paths to the test.
  const [zip, log, work, script] = [place('a.zip'), place("it's a log"), place('work'), place('replace.sh')]
  writeFileSync(zip, archive)

  const running = spawn('/bin/sleep', ['0.5'])
  const exited = once(running, 'exit')
  writeFileSync(
    script,
    macReplaceScript({ pid: running.pid!, bundle, label: '1.0.0', archive: zip, work, log }),
  )
  const replaced = once(spawn('/bin/sh', [script], { env, stdio: 'ignore' }), 'exit')
  await exited
  // While the old process lives, the script may only wait.
  expect(existsSync(place('opened'))).toBe(false)
  // This copy has another pid than the one the script waits for, so only the look through the
  // process list after unpacking can notice it.
  if (lastWord === 'the app was opened again') spawn(join(bundle, 'Contents/MacOS/Quorvex'))
  expect(await replaced).toEqual([lastWord === 'done' ? 0 : 1, null])

  expect(readFileSync(place('opened'), 'utf8').trim()).toBe(opened)
  expect(readFileSync(join(bundle, 'version'), 'utf8').trim()).toBe(opened.split(' ').at(-1))
  // Neither the `.new` nor the `.previous-1.0.0` folder may stay beside the app, whichever way the
  // script ended.
  expect(readdirSync(join(folder, 'My Apps'))).toEqual([name])
  expect(existsSync(work)).toBe(false)
  expect(readFileSync(log, 'utf8').trim().split('\n').at(-1)).toBe(`[quorvex-update] ${lastWord}`)
})
