/*
 * Tests solids through the whole scene loader instead of the builders alone. Records are loaded
 * into a scene, and the resulting meshes are checked for the volume left by cutting and joining,
 * for the material chosen, for growth over time and for the bounds used for framing.
 */
import { box } from '#renderer/scene-engine/basics/test-scenes'
import {
  computeSceneFitBounds,
  createJsonSceneSimple,
  updateSceneMotion,
} from '#renderer/scene-engine/complete/index'
import { BackSide, Vector3, type Mesh } from 'three'
import { expect, onTestFinished, test, vi } from 'vitest'

const load = (...objectList: object[]) =>
  createJsonSceneSimple({ sceneConfig: { lights: [] }, objectList }).scene
const meshOf = (record: object) => load(record).children[0] as Mesh

/**
 * Sums the signed volumes of the tetrahedra between the origin and each triangle, a · (b × c) / 6.
 * For a closed surface the parts outside cancel out, so neither the place of the mesh nor the way
 * it is cut into triangles matters.
 */
function volumeOf({ geometry }: Mesh) {
  const { position } = (geometry.index ? geometry.toNonIndexed() : geometry).attributes
  const corner = (index: number) => new Vector3().fromBufferAttribute(position!, index)
  let volume = 0
  for (let index = 0; index < position!.count; index += 3)
    volume += corner(index).dot(corner(index + 1).cross(corner(index + 2))) / 6
  return volume
}

const cube = (x: number, side = 2) => ({
  geometry: { width: side, height: side, depth: side },
  position: { x },
})
const ball = { objType: 'sphere', geometry: { radius: 0.5 }, position: { x: 5 } }

// The base cube spans x from 4 to 6 and has volume 8. The cube at 6 overlaps it by 1 * 2 * 2 = 4,
// leaving 4 as a hole and 8 + 8 - 4 = 12 as a union. The one at 6.5 shares 0.5 * 2 * 2 = 2. All
// three: joined 4 to 7, cut to 5.5 to 7, which is 6, less 0.5³ = 0.125. A hole made before the
// join would be filled again.
test.each([
  // first, since the evaluator that they share is more forgiving later
  ['six faces', { holes: [cube(6)], materials: [1, 2, 3, 4, 5, 6].map(color => ({ color })) }, 4],
  ['no material', { holes: [cube(6)], material: undefined }, 4],
  ['union', { joins: [cube(6)] }, 12],
  ['intersection', { inters: [cube(6.5)] }, 2],
  ['subtraction', { holes: [ball, null] }, 8 - Math.PI / 6],
  [
    'all three, in their fixed order',
    { holes: [cube(6, 0.5)], inters: [cube(6.5)], joins: [cube(6)] },
    6 - 0.125,
  ],
])('%s has its volume', (_name, fields, volume) => {
  const mesh = meshOf({ ...cube(5), material: {}, ...fields })
  // The tolerance of 2 % is for the ball, whose flat facets enclose less than the true π / 6.
  expect(Math.abs(volumeOf(mesh) / volume - 1)).toBeLessThan(0.02)
  expect(mesh.position.x).toBe(5)
})

// The pairs with opacity 0 show the difference between solids: a dynamic box reads it as not
// given, a cone takes it as it is.
test.each([
  ['box', undefined, Array(6).fill({ type: 'MeshBasicMaterial' })],
  ['box', { type: 'dynamicBox', opacity: 0 }, { type: 'MeshStandardMaterial', opacity: 1 }],
  ['box', { type: 'standard', opacity: 0, wireframe: true }, { opacity: 0, wireframe: true }],
  ['box', {}, { type: 'MeshLambertMaterial' }],
  ['cone', { type: 'dynamicBox', opacity: 0 }, { opacity: 0 }],
  ['cone', { side: ' Back' }, { type: 'MeshPhongMaterial', side: BackSide }],
  ['cone', { roughness: 0.2 }, { type: 'MeshStandardMaterial', roughness: 0.2 }],
  ['plane', { type: 'standard', wireframe: true }, { type: 'MeshBasicMaterial', wireframe: true }],
])('a %s of %j', (objType, material, expected) =>
  expect(meshOf({ objType, material }).material).toMatchObject(expected),
)

test('a dynamic box grows in', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const scene = load(box('a', { type: 'dynamicBox', position: { y: 4 } }))
  const after = (ms: number) => {
    vi.advanceTimersByTime(ms)
    updateSceneMotion(scene)
    return [scene.children[0]!.scale.y, scene.children[0]!.position.y]
  }
  // The calls add up, so the times are 0, 500 and 1100 ms and their order matters. Height and y
  // rise together, here to half of 1 and of 4 after 500 ms.
  expect([after(0), after(500), after(600)]).toEqual([
    [0, 0],
    [0.5, 2],
    [1, 4],
  ])
})

test('the bounds to frame leave out floors, planes and outliers', () => {
  const cubes = [1, 2, 3, 4, 5, 6, 7, 8, 9, 20000].map(side => cube(0, side))
  const floors = [
    { ...cube(0, 99), name: 'floor' },
    { ...cube(0, 99), objType: 'plane' },
  ]
  // 4.5 is half of the cube with side 9. The outlier would give 10000 and a floor 49.5.
  expect(computeSceneFitBounds(load(...cubes, ...floors))?.max.x).toBe(4.5)
  expect(computeSceneFitBounds(load(...floors))).toBeNull()
})
