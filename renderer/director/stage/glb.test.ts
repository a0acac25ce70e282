import { expect, test } from 'vitest'
import { parseGlb } from './glb.ts'

/** A model that names its points, and has no data for them. */
function glbOf(
  count: number,
  accessors = 1,
  more: { count: number }[] = [],
  extensionsRequired: string[] = [],
) {
  const points = { componentType: 5126, type: 'VEC3', count, min: [0, 0, 0], max: [0, 0, 0] }
  const json = JSON.stringify({
    asset: { version: '2.0' },
    extensionsRequired,
    scene: 0,
    scenes: [{ nodes: [0] }],
    nodes: [{ mesh: 0 }],
    meshes: [{ primitives: [{ mode: 0, attributes: { POSITION: 0 } }] }],
    accessors: [...Array(accessors).fill(points), ...more.map(claim => ({ ...points, ...claim }))],
    // its packed points may be more than the file's bytes
    ...(more.length && { extensionsRequired: ['KHR_draco_mesh_compression'] }),
  })
  const text = Buffer.from(json.padEnd(Math.ceil(json.length / 4) * 4))
  const file = Buffer.alloc(20 + text.length)
  for (const [index, word] of [0x46546c67, 2, file.length, text.length, 0x4e4f534a].entries())
    file.writeUInt32LE(word, 4 * index)
  text.copy(file, 20)
  return new Uint8Array(file).buffer
}

test('a small file that claims millions of points is refused before they take any memory', async () => {
  const model = await parseGlb(glbOf(100))
  expect(model.getObjectsByProperty('isPoints', true)[0]).toHaveProperty(
    'geometry.attributes.position.count',
    100,
  )
  for (const claim of [glbOf(150_000_000), glbOf(60_000, 1500), glbOf(150_000_000, 1, [{ count: -1e9 }])])
    await expect(parseGlb(claim)).rejects.toThrow('无法读取这个 GLB 模型')
})

test("a packing that the page can't open is named", async () => {
  await expect(parseGlb(glbOf(1, 1, [], ['EXT_meshopt_compression']))).rejects.toThrow('Meshopt')
})
