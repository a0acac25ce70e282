import { expect, test } from 'vitest'
import { assetDisplayName, generatedAssetName, isOpaqueAssetName, safeAssetName } from './asset-name.ts'

const uuid = '0b7c9f3e-1d2a-4c5b-8e6f-a1b2c3d4e5f6'

test.each([
  ['CON.txt', 'text/plain', '_CON.txt'],
  ['a/b:c?.png', 'image/png', 'a_b_c_.png'],
  ['..\\..\\x\0', '', '.._.._x_'],
  ['...', '', 'Media'],
  ['  ', 'image/png; q=1', 'Media.png'],
  ['photo.JPEG', 'image/jpeg', 'photo.jpeg'],
  ['photo.JPEG', 'image/png', 'photo.png'],
  ['photo.heic', 'image/jpeg', 'photo.jpg'],
  ['Take 2.1', 'video/mp4', 'Take 2.1.mp4'],
  ['Mr.Smith', 'image/png', 'Mr.Smith.png'],
  ['report.pdf', 'application/pdf', 'report.pdf'],
  ['photo', 'image/bmp', 'photo.bmp'],
  ['cafe\u0301 . ', '', 'caf\u00e9'],
  ['图'.repeat(100), 'image/png', `${'图'.repeat(60)}.png`],
  ['a' + '😀'.repeat(60), '', 'a' + '😀'.repeat(44)],
])('%j of type "%s" is saved as %j', (name, mime, expected) => {
  expect(safeAssetName(name, mime)).toBe(expected)
})

test('machine-made names are told from given ones', () => {
  const opaque = [uuid, `a/${uuid}.png`, `imported-${uuid}-2.PNG`, `${uuid}-original-ab-12.mp4`]
  expect(opaque.filter(name => !isOpaqueAssetName(name))).toEqual([])
  expect(['poster.png', `my-${uuid}.png`, `${uuid}/poster`].filter(isOpaqueAssetName)).toEqual([])
})

test.each([
  [{ path: `a/${uuid}.png`, mime: 'image/png' }, 'Image.png'],
  [{ path: `a/${uuid}`, mime: 'model/gltf-binary' }, 'Media'],
  [{ path: 'a/My file?.png', mime: 'image/png' }, 'My file?.png'],
  [{ path: `a/${uuid}.mov`, mime: 'video/quicktime', displayName: '', originalName: 'a:b' }, 'a_b.mov'],
  [{ path: `a/${uuid}.png`, mime: 'image/png', displayName: `${uuid}.png` }, 'Image.png'],
  [{ path: 'a/fox.png', mime: 'image/png', displayName: `${uuid}.png` }, 'fox.png'],
  [
    { path: 'a/1.png', mime: 'image/png', displayName: `${uuid}.png`, originalName: `${uuid}.png` },
    `${uuid}.png`,
  ],
])('%j is shown as %s', (entry, expected) => {
  expect(assetDisplayName(entry)).toBe(expected)
})

test('a generated name keeps its date and number however long the title is', () => {
  expect(generatedAssetName('poster', 'image/png', '2025-01-02T03:04', 7)).toBe('poster_20250102_007.png')
  expect(generatedAssetName('a.jpeg', 'image/jpeg', '20250102', -1, 'v:2')).toBe('a_v_2_20250102_001.jpg')
  const long = generatedAssetName('图'.repeat(100), 'image/png', '20250102', 12)
  expect(long).toBe(`${'图'.repeat(55)}_20250102_012.png`)
})
