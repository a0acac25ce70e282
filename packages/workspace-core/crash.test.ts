/*
 * Starts a child process that makes random file changes, kills it at a random moment, then reopens
 * the database and compares the files with a model held in memory. The child's output is the link
 * between the two: each change is printed, then its answer. `state` holds what the answers
 * confirm, `after` adds a change still waiting for one. What is found on disk becomes the next
 * round's start. At the end the clock jumps ahead and the sweeps must leave exactly the blobs that
 * rows name.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { SqliteDatabase } from '#runtime-core/sqlite-database'
import type { RandomChange } from './testing/random-changes.ts'
import { makePlain } from './testing/project.ts'
import { createWorkspaceFiles } from './workspace-files.ts'
import { WORKSPACE_SCHEMA } from './workspace-schema.ts'

const ROUNDS = 12

test('killed at any moment, every file is there as it was before or after the last change', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'quor-crash-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  vi.stubEnv('KVT_MEDIA_ROOT', join(folder, 'projects'))
  const databasePath = join(folder, 'test.sqlite')
  // Runs for a new database and a filled one alike, so the schema has to bear being executed
  // again.
  const open = async () => {
    const database = new SqliteDatabase(databasePath)
    await database.exec(`PRAGMA journal_mode = WAL; ${WORKSPACE_SCHEMA}`)
    return { database, files: createWorkspaceFiles(database) }
  }

  // an earlier version's files are turned into blobs meanwhile
  const earlier = await open()
  let state: Record<string, string> = {}
  for (const path of [0, 1, 2].flatMap(d => [`d${d}/f1.txt`, `d${d}/f2.txt`, `d${d}/e/f3.txt`])) {
    await earlier.files.upsert(path, 'text/plain', Buffer.from((state[path] = `early ${path}`)))
    await makePlain(earlier.database, folder, path)
  }
  await earlier.database.close()
  for (let round = 0; round < ROUNDS; round++) {
    // Closed before the child starts, so this process holds no connection while the other one is
    // killed.
    await (await open()).database.close()
    const lines = await runUntilKilled(databasePath, Math.random() * 60)
    let after = state
    // Changes stand at even places, answers at odd ones. With [change, 'done', change] the loop
    // stops at 2: `state` has the first change, `after` has both.
    for (let at = 0; at < lines.length; at += 2) {
      after = applyChange(state, lines[at] as RandomChange)
      if (at + 1 === lines.length) break
      expect(lines[at + 1]).toBeOneOf(['done', 'refused'])
      if (lines[at + 1] === 'done') state = after
      else after = state
    }
    const { database, files } = await open()
    const found: Record<string, string> = {}
    for (const { path } of await files.list()) found[path] = (await files.read(path)).bytes.toString()
    expect([state, after]).toContainEqual(found)
    // The last change may have been committed without its answer getting out, so only the disk can
    // tell where the next round begins.
    state = found
    await database.close()
  }

  // Two days later nothing is left that no row names.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 48 * 3_600_000 })
  onTestFinished(() => void vi.useRealTimers())
  const { database, files } = await open()
  await files.sweep()
  await files.sweep()
  const rows = await database.all<{ blob: string }>('SELECT blob FROM workspace_files')
  const present = readdirSync(join(folder, 'projects/local/_blobs'))
  // A stray blob and a missing one both fail here. So does a row with a null blob: the plain files
  // from the start must be blobs by now, or gone.
  expect(new Set(present)).toEqual(new Set(rows.map(row => row.blob)))
  await database.close()
})

/** Kills it in the middle of something after so many lines, however long they take. */
async function runUntilKilled(databasePath: string, lines: number) {
  const program = join(import.meta.dirname, 'testing/random-changes.ts')
  const child = spawn(process.execPath, [program, databasePath], { stdio: ['ignore', 'pipe', 'inherit'] })
  let output = ''
  child.stdout.setEncoding('utf8').on('data', text => (output += text))
  // The split gives one more than the number of line breaks, so at least one whole line has
  // arrived even when `lines` is near 0.
  while (output.split('\n').length <= lines + 1) await once(child.stdout, 'data')
  await pause(Math.random() * 10)
  child.kill('SIGKILL')
  // 'close' comes after the pipe has ended, so `output` is complete; 'exit' could come earlier.
  await once(child, 'close')
  // The kill can cut a line in half, and half a line would not parse.
  const whole = output.slice(0, output.lastIndexOf('\n'))
  return whole.split('\n').map(line => JSON.parse(line) as RandomChange | string)
}

/** What the files are after a change that isn't refused. */
function applyChange(state: Record<string, string>, { kind, path, text, target }: RandomChange) {
  if (kind === 'write') return { ...state, [path]: text! }
  // The added slashes let `d1` match itself and `d1/f1.txt`, but not `d10/f1.txt`.
  const inside = (file: string) => `${file}/`.startsWith(`${path}/`)
  const moved = Object.entries(state).filter(([file]) => inside(file))
  const rest =
    kind === 'copy' ? state : Object.fromEntries(Object.entries(state).filter(([file]) => !inside(file)))
  if (kind === 'remove') return rest
  // Moved entries come last and win over what lay at the target. From `d0` to `d3`, `d0/e/f3.txt`
  // keeps `/e/f3.txt` and becomes `d3/e/f3.txt`.
  return {
    ...rest,
    ...Object.fromEntries(moved.map(([file, content]) => [target + file.slice(path.length), content])),
  }
}
