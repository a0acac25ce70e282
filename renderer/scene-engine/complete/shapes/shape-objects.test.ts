/*
 * Checks the plate, solid and raw mesh builders by the geometry they return and the warnings they
 * log. The outline table pairs a record with whether it is built and the codes it logs, and the
 * raw mesh table pairs bad data with a part of the single warning expected. Warnings are caught
 * before the builder runs, so that its messages are collected.
 */
import { Group, type Mesh } from 'three'
import { expect, test } from 'vitest'
import '#renderer/scene-engine/complete/index'
import { catchWarnings } from '#renderer/scene-engine/basics/test-scenes'
import { createBufferMesh, createShapeExtrude, createShapePlane } from './shape-objects.ts'

/**
 * Corners are written both as pairs and as x and y fields, so one outline covers both spellings.
 * Its area is 16.
 */
const SQUARE = [[0, 0], [4, 0], { x: 4, y: 4 }, { x: 0, y: 4 }]
const SMALL = [
  [1, 1],
  [2, 1],
  [2, 2],
  [1, 2],
]
/**
 * The edge from 0, 0 to 1, 1 crosses the one from 1, 0 to 0, 1 in the middle.
 */
const BOW_TIE = [
  [0, 0],
  [1, 1],
  [1, 0],
  [0, 1],
]
const TRIANGLE = [0, 0, 0, 1, 0, 0, 0, 1, 0]

/**
 * Adds up half the absolute cross product of two edges per triangle, so the winding doesn't
 * matter. It needs an indexed geometry and ignores z.
 */
const areaOf = ({ geometry }: Mesh) => {
  const [index, position] = [geometry.index!.array, geometry.getAttribute('position')]
  let area = 0
  for (let corner = 0; corner < index.length; corner += 3) {
    const [a, b, c] = [0, 1, 2].map(next => index[corner + next]!) as [number, number, number]
    const [x, y] = [(point: number) => position.getX(point), (point: number) => position.getY(point)]
    area += Math.abs((x(b) - x(a)) * (y(c) - y(a)) - (x(c) - x(a)) * (y(b) - y(a))) / 2
  }
  return area
}

test('a hole is cut out of a shape, which lies flat on the ground', () => {
  // The square's 16 less the small hole's 1 leaves 15. The second hole has a single point and cuts
  // nothing.
  const holes = [SMALL, [[1, 1]]]
  const plate = createShapePlane({ contour: SQUARE, holes, parallelTo: 'XZ' }, new Group())!
  expect([areaOf(plate), plate.rotation.x]).toEqual([15, -Math.PI / 2])
  // With no bevel asked for, the solid ends exactly at its depth.
  const solid = createShapeExtrude({ shape: { contour: SQUARE, extrude: { depth: 3 } } }, new Group())!
  solid.geometry.computeBoundingBox()
  expect(solid.geometry.boundingBox!.max.z).toBe(3)
})

// 'warn' still builds but logs, and 'off' does neither check nor log. The extra point 2, 0 lies on
// the first edge and is refused, while repeating the first point at the end is accepted. A null
// coordinate makes the contour invalid and isn't read as 0.
test.each([
  [{ contour: BOW_TIE }, false, ['E_SHAPE_CONTOUR_SELF_INTERSECT']],
  [
    { contour: BOW_TIE, shapeValidation: { selfIntersect: 'warn' } },
    true,
    ['E_SHAPE_CONTOUR_SELF_INTERSECT'],
  ],
  [{ contour: BOW_TIE, shapeValidation: { selfIntersect: ' OFF ' } }, true, []],
  [{ contour: SQUARE, holes: [BOW_TIE] }, false, ['E_SHAPE_CONTOUR_SELF_INTERSECT']],
  [{ contour: [...SQUARE, [2, 0]] }, false, ['E_SHAPE_CONTOUR_SELF_INTERSECT']],
  [{ contour: [...SQUARE, [0, 0]], holes: [[...SMALL, [1, 1]]] }, true, []],
  [
    {
      contour: [
        [0, 0],
        [1, 0],
        [null, 1],
      ],
    },
    false,
    ['E_SHAPE_CONTOUR_INVALID'],
  ],
])('the outline %j is built: %s', (record, isBuilt, codes) => {
  const warnings = catchWarnings()
  expect(createShapePlane(record, new Group()) !== null).toBe(isBuilt)
  // Just the code is compared, so the wording around it may change.
  expect(warnings.map(line => /E_\w+/.exec(line)?.[0])).toEqual(codes)
})

// The first row has eight numbers, one short of a triangle. The second has a point without a z.
test.each([
  [{ positions: TRIANGLE.slice(1) }, 'E_BUFFER_MESH_MISSING_POSITIONS'],
  [
    {
      positions: [
        [0, 0, 0],
        [1, 0, 0],
        [0, 1],
      ],
    },
    'E_BUFFER_MESH_MISSING_POSITIONS',
  ],
  [{ positions: TRIANGLE, indices: [0, 1, 3] }, 'index out of range (maxIndex=3, vertices=3)'],
  [{ positions: TRIANGLE, indices: [0, 1, -1] }, 'index out of range (maxIndex=4294967295, vertices=3)'],
  [{ positions: Array(65_537 * 3).fill(0) }, 'vertex count 65537 exceeds 65536'],
])('a raw mesh is refused whole %#', (geometry, problem) => {
  const warnings = catchWarnings()
  expect(createBufferMesh({ geometry }, new Group())).toBeNull()
  expect(warnings).toEqual([expect.stringContaining(problem)])
})

test('a raw mesh gets normals where it brings none', () => {
  const mesh = createBufferMesh(
    {
      geometry: {
        positions: TRIANGLE,
        uvs: [
          [0, 0],
          [1, 0],
          [0, 1],
        ],
      },
    },
    new Group(),
  )!
  // The triangle runs counter-clockwise in the XY plane, so the computed normal of each corner
  // points along z.
  expect([...mesh.geometry.getAttribute('normal').array]).toEqual([0, 0, 1, 0, 0, 1, 0, 0, 1])
  expect(mesh.geometry.getAttribute('uv').count).toBe(3)
})
