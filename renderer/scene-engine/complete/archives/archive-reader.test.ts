/*
 * Tests the reading of archives with small zip files made in memory. The cases follow an archive
 * from its bytes to the entry with its addresses, then the refusals with their messages, the
 * limits on unpacking, and the recognition by name or signature.
 */
import { strToU8, zipSync, type Zippable } from 'fflate'
import { expect, test } from 'vitest'
import { unpack } from './archive-files.ts'
import { inspectHvzArchiveEntry, isHvzLike, parseHvzArchiveForScene } from './archive-reader.ts'

const json = (value: unknown) => strToU8(JSON.stringify(value))
const archiveOf = (files: Zippable) => zipSync(files)

test('the files of an archive have addresses until they are let go', async () => {
  const scene = {
    objectList: [
      { modelPath: 'PACK://Models\\chair.GLB' },
      { urls: ['pack://a.png', ' pack://./a.png ', 'pack://gone.png', 'a.png'] },
    ],
  }
  const warnings: string[] = []
  const archive = await parseHvzArchiveForScene(
    archiveOf({
      'manifest.json': json({ entry: './scenes\\main.json', version: 'x' }),
      'scenes/main.json': json(scene),
      'Models/chair.GLB': strToU8('chair'),
      'a.png': strToU8('picture'),
    }),
    { onWarning: message => warnings.push(message) },
  )
  const [chair, cube] = (archive.payload as typeof scene).objectList
  expect(chair).toEqual({ modelPath: expect.stringMatching(/^blob:/), modelFileType: 'glb' })
  expect(await (await fetch(chair!.modelPath!)).text()).toBe('chair')
  // Two spellings of a.png resolve, the missing file keeps its reference, and the plain 'a.png'
  // without the scheme is left alone.
  expect(cube!.urls!.map(url => url.slice(0, 5))).toEqual(['blob:', 'blob:', 'pack:', 'a.png'])
  // Three addresses for two files: one for the chair and one for each of the two references to
  // a.png.
  expect(archive).toMatchObject({ entryPath: 'scenes/main.json', objectUrlCount: 3, missing: ['gone.png'] })
  expect(warnings).toEqual(['[archive] missing pack resource: gone.png'])
  archive.dispose()
  await expect(fetch(chair!.modelPath!)).rejects.toThrow()
})

const scene = { 'scene.json': json({ texture: 'pack://gone.png' }) }
// The torn archive is overwritten from byte 4 to 59. Its first four bytes survive, so it passes
// the signature test and fails only in the unpacking. In the last case no options are given, so
// the strictness comes from the manifest, where 'Error' with a capital counts too.
test.each([
  ['text', () => strToU8('no archive'), 'input is not a valid zip archive'],
  ['no entry', () => archiveOf({ 'a.txt': strToU8('') }), 'no valid entry found'],
  ['a way out', () => archiveOf({ ...scene, 'a/../../b': strToU8('') }), "illegal path segment '..'"],
  ['a bad entry', () => archiveOf({ 'scene.json': strToU8('{') }), 'invalid JSON in entry (scene.json)'],
  ['torn members', () => archiveOf(scene).fill(7, 4, 60), 'cannot be unpacked'],
  [
    'what it must not miss',
    () => archiveOf({ ...scene, 'manifest.json': json({ missingAssetPolicy: 'Error' }) }),
    'missing pack resource: gone.png',
  ],
])('an archive with %s is refused', async (_what, bytes, problem) => {
  await expect(parseHvzArchiveForScene(bytes())).rejects.toThrow(`[archive] ${problem}`)
})

/**
 * 1 MiB of zeros, which packs down to a small fraction of that.
 */
const bomb = archiveOf({ a: new Uint8Array(1 << 20) })

/** The same, but its directory says that it holds a single byte. */
function lyingBomb() {
  // Works on a copy, since the other cases need the true archive.
  const view = new DataView(bomb.slice().buffer)
  // Without a comment the end record is the last 22 bytes, and the offset of the directory stands
  // 16 bytes into it, thus 6 before the end. In a directory entry the unpacked size stands at byte
  // 24.
  const directory = view.getUint32(bomb.length - 6, true)
  view.setUint32(directory + 24, 1, true)
  return new Uint8Array(view.buffer)
}

// Each case meets another limit: the first states 1,048,576 bytes against 100,000 allowed, the
// second states 1 but exceeds the limit while inflating, and the third has 3 members where 2 are
// allowed.
test.each([
  ['a bomb', bomb],
  ['a bomb that lies', lyingBomb()],
  ['many files', archiveOf({ a: strToU8(''), b: strToU8(''), c: strToU8('') })],
])('%s is refused at the limits', (_what, bytes) => {
  // The same archive unpacks under the default limits, so the refusal below is due to the limits
  // and not to broken bytes.
  expect(unpack(bomb).get('a')).toHaveLength(1 << 20)
  expect(() => unpack(bytes, { packed: 1e6, unpacked: 1e5, members: 2 })).toThrow(
    '[archive] archive is too large',
  )
})

test('an archive is known by its name or its first bytes', async () => {
  const bytes = archiveOf(scene)
  // The first is known by its extension despite capitals and query, without a fetch. The last has
  // just two bytes of a signature and fails.
  const looks = ['a/scene.HVZ?v=2', '{"a":1}', bytes, bytes.buffer as ArrayBuffer, new Blob([strToU8('PK')])]
  expect(await Promise.all(looks.map(isHvzLike))).toEqual([true, false, true, true, false])
  // Inspecting leaves the references as they are written, and a missing file is no error there.
  expect((await inspectHvzArchiveEntry(bytes)).payload).toEqual({ texture: 'pack://gone.png' })
})
