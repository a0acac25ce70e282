/*
 * Checks GLB reading against small files that are packed in memory, so each test states exactly
 * what its file claims and holds. The first tests expect refusals from `parseGlb`. The others send
 * the bytes through `importedModel` as a data address and measure where the copy stands.
 */
import { expect, test } from 'vitest'
import { vector } from '#director-document/math/vectors'
import { seededRandom } from '#tests/support/seeded-random'
import { boxOf, undersideOf } from './boxes.ts'
import { importedModel, parseGlb } from './glb.ts'

/**
 * The bounds are zero whatever the corners are, so a box that relied on them would shrink to a
 * point and fail the placement tests.
 */
const points = { componentType: 5126, type: 'VEC3', min: [0, 0, 0], max: [0, 0, 0] }

/** A file that holds this and nothing else. */
function packGlb(json: object, data = Buffer.alloc(0)) {
  const text = Buffer.from(JSON.stringify(json))
  // GLB chunks end on multiples of four bytes: a text of 10 bytes gets 2 spaces, one of 12 gets
  // none. The data isn't padded, so callers must pass a fitting length, as 36 and 96 are.
  const chunks = [Buffer.concat([text, Buffer.alloc(-text.length & 3, ' ')]), data]
  const words = (...all: number[]) => Buffer.from(Uint32Array.from(all).buffer)
  const body = Buffer.concat(
    chunks.flatMap((chunk, index) => [words(chunk.length, [0x4e4f534a, 0x004e4942][index]!), chunk]),
  )
  // The stated length includes the 12 bytes of the header itself. Copying into a new array gives a
  // buffer with these bytes alone, while a Node `Buffer` may be a window on a larger one.
  return new Uint8Array(Buffer.concat([words(0x46546c67, 2, 12 + body.length), body])).buffer
}

/** A model that names its points, and has no data for them. */
function glbOf(
  count: number,
  accessors = 1,
  more: { count: number }[] = [],
  extensionsRequired: string[] = [],
) {
  // The mesh uses only the first accessor; the others just add to what the file claims.
  const claimed = { ...points, count }
  return packGlb({
    asset: { version: '2.0' },
    extensionsRequired,
    scene: 0,
    scenes: [{ nodes: [0] }],
    nodes: [{ mesh: 0 }],
    meshes: [{ primitives: [{ mode: 0, attributes: { POSITION: 0 } }] }],
    accessors: [...Array(accessors).fill(claimed), ...more.map(claim => ({ ...claimed, ...claim }))],
    // its packed points may be more than the file's bytes
    ...(more.length && { extensionsRequired: ['KHR_draco_mesh_compression'] }),
  })
}

test('a small file that claims millions of points is refused before they take any memory', async () => {
  const model = await parseGlb(glbOf(100))
  expect(model.getObjectsByProperty('isPoints', true)[0]).toHaveProperty(
    'geometry.attributes.position.count',
    100,
  )
  // Each claim meets another limit. The first has more points than the file has bytes. The second
  // passes that, as its 1500 entries make the file long, but 60,000 × 1500 × 3 is 270 million
  // numbers, above 2 ** 28. In the third, Draco lifts the byte limit and the negative count pulls
  // the sum below the maximum, so only the check for negative counts refuses it.
  for (const claim of [glbOf(150_000_000), glbOf(60_000, 1500), glbOf(150_000_000, 1, [{ count: -1e9 }])])
    await expect(parseGlb(claim)).rejects.toThrow('无法读取这个 GLB 模型')
})

test("a packing that the page can't open is named", async () => {
  await expect(parseGlb(glbOf(1, 1, [], ['EXT_meshopt_compression']))).rejects.toThrow('Meshopt')
})

test('an import stands on its place in any size and turn, wherever its file has the origin', async () => {
  const random = seededRandom(7)
  const between = (least: number, most: number) => least + (random(10_000) / 10_000) * (most - least)
  const anywhere = (far: number) => vector(between(-far, far), between(-far, far), between(-far, far))
  for (let turn = 0; turn < 50; turn++) {
    // Nine numbers of four bytes each make the 36 bytes that the buffer view names.
    const corners = Float32Array.from([0, 1, 2].flatMap(() => Object.values(anywhere(between(1, 1000)))))
    const bytes = packGlb(
      {
        asset: { version: '2.0' },
        scenes: [{ nodes: [0] }],
        nodes: [{ mesh: 0, translation: Object.values(anywhere(500)), rotation: [0.5, 0.5, 0.5, 0.5] }],
        meshes: [{ primitives: [{ attributes: { POSITION: 0 } }] }],
        accessors: [{ ...points, count: 3, bufferView: 0 }],
        bufferViews: [{ buffer: 0, byteLength: 36 }],
        buffers: [{ byteLength: 36 }],
      },
      Buffer.from(corners.buffer),
    )
    const address = `data:model/gltf-binary;base64,${Buffer.from(bytes).toString('base64')}`
    const model = await importedModel(address, true)
    const place = anywhere(20)
    model.position.copy(place)
    model.scale.setScalar(between(0.0001, 10))
    // Measured anew at each call, as the model is turned between the two checks.
    const stands = () => undersideOf(boxOf(model, true)).sub(place)
    expect(stands().length()).toBeLessThan(0.01)
    model.rotation.y = between(0, 7)
    // Only the height is checked after the turn: the box keeps to the world's axes, so its middle
    // may shift sideways, but a turn about Y leaves the underside level.
    expect(Math.abs(stands().y)).toBeLessThan(0.01)
  }
})

test('the box of a model with bones is where it stands, also before it is first drawn', async () => {
  const corners = Buffer.from(Float32Array.from([0, 0, 0, 2, 0, 0, 0, 2, 2]).buffer)
  // Each corner hangs wholly on the first joint, whose index is the zeros at the end of the data.
  const weights = Buffer.from(Float32Array.from([1, 0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0]).buffer)
  const bytes = packGlb(
    {
      asset: { version: '2.0' },
      scenes: [{ nodes: [0, 1] }],
      nodes: [{ translation: [30, 20, 10] }, { mesh: 0, skin: 0 }],
      skins: [{ joints: [0] }],
      meshes: [{ primitives: [{ attributes: { POSITION: 0, WEIGHTS_0: 1, JOINTS_0: 2 } }] }],
      accessors: [
        { ...points, count: 3, bufferView: 0 },
        { componentType: 5126, type: 'VEC4', count: 3, bufferView: 1 },
        { componentType: 5121, type: 'VEC4', count: 3, bufferView: 2 },
      ],
      bufferViews: [
        { buffer: 0, byteLength: 36 },
        { buffer: 0, byteOffset: 36, byteLength: 48 },
        { buffer: 0, byteOffset: 84, byteLength: 12 },
      ],
      buffers: [{ byteLength: 96 }],
    },
    Buffer.concat([corners, weights, Buffer.alloc(12)]),
  )
  const address = `data:model/gltf-binary;base64,${Buffer.from(bytes).toString('base64')}`
  const model = await importedModel(address, true)
  model.position.set(5, 0, 0)
  // The joint moves the corners to 30–32, 20–22 and 10–12. The middle of that underside, (31, 20,
  // 11), is taken off, and the position adds 5 to x.
  expect(boxOf(model)).toMatchObject({ min: { x: 4, y: 0, z: -1 }, max: { x: 6, y: 2, z: 1 } })
})
