/*
 * Checks the spot chosen beside a source, and how obstacles push it down.
 */
import { expect, test } from 'vitest'
import type { Box } from '#renderer/canvas/core/graph/box'
import { placeBeside, type PlaceOptions } from './place-beside.ts'

const source = { x: 100, y: 50, width: 300, height: 200 }
const box = (x: number, y: number, height = 100): Box => ({ x, y, width: 300, height })

// The obstacles at 240 and 40 are listed out of order on purpose: the upper one moves the node to
// 40 + 100 + 40 = 180, where it meets the lower, which sends it to 380.
test.each<[string, Box[], PlaceOptions, [number, number]]>([
  ['beside its source', [box(481, 151)], {}, [480, 50]],
  ['below what is in the way, one after the other', [box(480, 240), box(480, 40)], {}, [480, 380]],
  ['left of it', [], { side: 'left' }, [-280, 50]],
  ['farther from others', [box(480, 160)], { clearance: 24 }, [480, 300]],
  ['under it', [box(100, 290)], { side: 'below', gap: 32, step: 32, clearance: { x: 0, y: 32 } }, [100, 422]],
])('a new node goes %s', (_where, obstacles, options, [x, y]) => {
  expect(placeBeside(source, { width: 300, height: 100 }, obstacles, options)).toEqual({ x, y })
})
