/*
 * Holds ranged reads to one behaviour whether the content lies on disk or in memory, and makes
 * sure that a path to something other than a plain file is refused instead of waited on. Each test
 * builds its own temporary folder, which goes when the test finishes, even a failed one.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { readWorkspaceRange } from './workspace-read.ts'

test('reads a part of a file on disk or in memory, by the same rules', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'quor-read-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const diskPath = join(folder, 'a')
  writeFileSync(diskPath, 'hello')
  for (const entry of [
    { diskPath, bytes: null },
    { diskPath: null, bytes: Buffer.from('hello') },
  ]) {
    const read = async (offset: number, limit: number, maxSize?: number) => {
      const { size, bytes } = await readWorkspaceRange(entry, { offset, limit, maxSize })
      return [size, bytes.toString()]
    }
    expect(await read(1, 3)).toEqual([5, 'ell'])
    expect(await read(4, 9)).toEqual([5, 'o'])
    // The end is a valid position: offset 5 of 5 bytes gives nothing, while 6 is refused.
    expect(await read(5, 9)).toEqual([5, ''])
    await expect(read(6, 1)).rejects.toMatchObject({ status: 422 })
    await expect(read(-1, 1)).rejects.toMatchObject({ status: 422 })
    await expect(read(0, 1, 4)).rejects.toMatchObject({ status: 413 })
  }
})

test('does not wait for a pipe in place of a file', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'quor-read-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const diskPath = join(folder, 'pipe')
  execFileSync('mkfifo', [diskPath])
  // Opening a named pipe for reading normally blocks until somebody opens it for writing, and here
  // nobody does.
  await expect(readWorkspaceRange({ diskPath, bytes: null }, { limit: 1 })).rejects.toThrow(
    '读取目标不是普通文件',
  )
})
