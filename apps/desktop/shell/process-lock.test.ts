/*
 * Checks that a lock file with unreadable content is replaced and then locks as usual.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { holdProcessLock } from './process-lock.ts'

test('a damaged lock keeps nobody out for good, and still holds for one', () => {
  const folder = mkdtempSync(join(tmpdir(), 'quor-lock-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const path = join(folder, 'instance.lock')
  writeFileSync(path, 'no database '.repeat(1000))
  // The first call deletes the damaged file and locks a new one; the second finds that lock held.
  expect([holdProcessLock(path), holdProcessLock(path)]).toEqual([true, false])
})
