/*
 * Runs a small app as a process of its own, on a fresh profile folder for each test, and checks
 * how the app, its browser and a second start get along when one of them is killed or can't start.
 * What the app prints is collected, and a test moves on once the expected line has come. The
 * browser is looked up in /proc, which ties these tests to Linux.
 */
import { spawn } from 'node:child_process'
import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { afterEach, beforeEach, expect, test } from 'vitest'

let userData: string
const started: ChildProcess[] = []

beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'app-process-'))
})
afterEach(async () => {
  for (const child of started.splice(0)) child.kill('SIGKILL')
  // A killed app can't stop its browser itself, so the browser gets time to end before its profile
  // folder is deleted. One that stays on fails the hook.
  await expect.poll(() => browsers()).toEqual([])
  rmSync(userData, { recursive: true, force: true })
})

function startApp(...args: string[]) {
  const program = join(import.meta.dirname, 'small-app.ts')
  const child = spawn(process.execPath, [program, userData, ...args], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  started.push(child)
  let output = ''
  child.stdout.on('data', text => (output += text))
  // Finds the whole line anywhere in what was printed so far, so one that came before the call
  // counts too.
  const says = (line: string) => expect.poll(() => output.split('\n')).toContain(line)
  return { child, says, ended: once(child, 'exit') }
}

/** The browser processes of this test's profile: all of them, the main one first. */
function browsers() {
  const pids = readdirSync('/proc').filter(name => /^\d+$/.test(name))
  return pids.map(Number).filter(pid => {
    try {
      const command = readFileSync(`/proc/${pid}/cmdline`, 'utf8')
      // Chromium's helper processes carry a --type= switch, so a running browser counts once, by
      // its main process.
      return command.includes(`--user-data-dir=${userData}`) && !command.includes('--type=')
    } catch {
      return false // it ended meanwhile
    }
  })
}

test('a second start hands over its arguments and ends', async () => {
  const first = startApp()
  await first.says('ready')
  const second = startApp('quorvex-canvas://pair')
  await second.says('already running')
  await first.says('second start quorvex-canvas://pair')
  expect(await second.ended).toEqual([0, null])
})

test('a killed app takes its browser along and doesn’t keep the next start out', async () => {
  const first = startApp()
  await first.says('ready')
  expect(browsers()).toHaveLength(1)
  first.child.kill('SIGKILL')
  await first.ended

  const next = startApp()
  await next.says('ready')
  await expect.poll(() => browsers()).toHaveLength(1)
  next.child.kill('SIGTERM')
  await next.says('quit')
  expect(await next.ended).toEqual([0, null])
  // Not polled: an app that was asked to quit may exit only after its browser has.
  expect(browsers()).toEqual([])
})

test('of a browser that can’t start, the app says why', async () => {
  const program = join(import.meta.dirname, 'small-app.ts')
  const env = { ...process.env, QUOR_CHROMIUM_PATH: userData } // a folder passes for a program until it is run
  const { stderr } = spawn(process.execPath, [program, userData], {
    env,
    stdio: ['ignore', 'ignore', 'pipe'],
  })
  // Reads until the stream closes, so the app has to end by itself; this child isn't in `started`.
  const said = await text(stderr)
  expect(said).toContain('EACCES')
  expect(said).not.toContain('pid')
})

test('a killed browser closes the app’s windows', async () => {
  const app = startApp()
  await app.says('ready')
  process.kill(browsers()[0]!, 'SIGKILL')
  await app.says('browser gone SIGKILL')
  await app.says('all closed')
  expect(await app.ended).toEqual([0, null])

  const next = startApp() // the browser's lock is still there
  await next.says('ready')
})
