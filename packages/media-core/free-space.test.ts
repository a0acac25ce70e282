/*
 * One watch wants more free bytes than any disk has and must abort; the other wants a single byte
 * and must not.
 */
import { once } from 'node:events'
import { tmpdir } from 'node:os'
import { expect, test } from 'vitest'
import { watchFreeSpace } from './free-space.ts'

test('ends a run before it fills the disk', async () => {
  using enough = watchFreeSpace(tmpdir(), 1)
  using watch = watchFreeSpace(tmpdir(), Number.MAX_VALUE)
  await once(watch.signal, 'abort')
  expect(watch.signal.reason).toMatchObject({ status: 507 })
  expect(enough.signal.aborted).toBe(false)
})
