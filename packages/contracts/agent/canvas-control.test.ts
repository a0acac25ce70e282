/*
 * Checks which queued canvas calls may still run once the user has moved elsewhere, and which
 * calls skip the queue.
 */
import { expect, test } from 'vitest'
import { assertCanvasControlTarget, captureCanvasControlTarget, isCanvasStop } from './canvas-control.ts'

// A null directory matches any, but a null canvas matches only null: row three fails against 'c',
// while the last row has no canvas on either side.
test.each([
  [{ directory: 'a', canvasId: 'c' }, { directory: 'a', canvasId: 'c' }, true],
  [{ directory: 'a', canvasId: 'c' }, { directory: 'b', canvasId: 'c' }, false],
  [{ directory: 'a', canvasId: null }, { directory: 'a', canvasId: 'c' }, false],
  [{ directory: null, canvasId: 'c' }, { directory: 'b', canvasId: 'c' }, true],
  [undefined, { directory: 'b' }, true],
])('a call meant for %j runs in %j: %s', (then, now, runs) => {
  const check = () => assertCanvasControlTarget(captureCanvasControlTarget(then), now)
  if (runs) check()
  else expect(check).toThrow(expect.objectContaining({ status: 409 }))
})

test('a call for any canvas runs on any', () => {
  // Written by hand, since capturing would turn the missing canvas into null and so refuse 'c'.
  assertCanvasControlTarget({ directory: 'a' }, { directory: 'a', canvasId: 'c' })
})

test('only stopping functions pass the queue', () => {
  const call = (name: string, inner?: string) => isCanvasStop({ name, args: { name: inner } })
  expect([
    call('nodeTools', 'node:cancelGeneration'),
    call('nodeTools', 'node:run'),
    call('other', 'node:cancelGeneration'),
  ]).toEqual([true, false, false])
  expect(isCanvasStop({ name: 'nodeTools' })).toBe(false)
})
