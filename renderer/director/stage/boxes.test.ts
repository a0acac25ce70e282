import { Box3, BufferAttribute, BufferGeometry, Mesh, Vector3 } from 'three'
import { expect, test } from 'vitest'
import { boxOf, metresPerUnit, placeBeside } from './boxes.ts'

const cube = (x: number, y = 0) => new Box3(new Vector3(x, y, -0.5), new Vector3(x + 1, y + 1, 0.5))

test('what has no end has no box, so that its stage can still be framed and lit', () => {
  const points = (x: number) => new BufferAttribute(new Float32Array([0, 0, 0, 1, 0, 0, x, 1, 0]), 3)
  const model = (x: number) => new Mesh(new BufferGeometry().setAttribute('position', points(x)))
  expect([2, Infinity].map(x => boxOf(model(x)).isEmpty())).toEqual([false, true])
})

test.for<[string, Box3, Box3[], number[]]>([
  ['in the middle of an empty stage', cube(7, -0.5), [], [-7.5, 0.5, 0]],
  ['beside what is there', cube(0), [cube(0.8), cube(-0.5)], [2.1, 0, 0]],
  ['under what hangs above it', cube(-0.5), [cube(-0.5, 3)], [0, 0, 0]],
])('an import stands on the ground %s', ([, box, taken, offset]) => {
  placeBeside(box, taken)
    .toArray()
    .forEach((value, axis) => expect(value).toBeCloseTo(offset[axis]!))
})

test.for<[string, number[], number]>([
  ['nothing', [], 1],
  ['a street in metres', [150, 25, 40], 1],
  ['a person in metres', [0.6, 1.8, 0.3], 1],
  ['a person in centimetres', [60, 180, 30], 0.01],
  ['a table in centimetres', [160, 75, 80], 0.01],
  ['a chair in millimetres', [450, 743, 500], 0.001],
])('%s gets its true size', ([, size, metres]) => {
  const box = size.length ? new Box3(new Vector3(), new Vector3(...size)) : new Box3()
  expect(metresPerUnit(box)).toBe(metres)
})
