/*
 * Pins down how sampling settings are layered onto a texture and how materials are written for
 * storage. The table builds a scene from each sceneConfig and hands it over as runtimeScope, so
 * the scene's defaults reach the texture through the scope's own state. The expected objects list
 * just the fields that matter, since toMatchObject ignores the others. The last test checks the
 * cache key beside the stored form, because leaving out six equal faces rests on that key.
 */
import { catchWarnings } from '#renderer/scene-engine/basics/test-scenes'
import { createJsonSceneSimple } from '#renderer/scene-engine/complete/index'
import {
  LinearFilter,
  LinearMipmapLinearFilter,
  NoColorSpace,
  NearestFilter,
  SRGBColorSpace,
  Texture,
} from 'three'
import { expect, test } from 'vitest'
import { applyTextureSampling } from './sampling.ts'
import { materialCacheKey, normalizeRecordMaterials } from './stored-materials.ts'

/**
 * What a new three.js Texture starts with, and so what remains where no layer names a value.
 */
const plain = { generateMipmaps: true, minFilter: LinearMipmapLinearFilter, magFilter: LinearFilter }
const srgb = { colorSpace: SRGBColorSpace }

// Where the policy is off, an anisotropy of 32 is still held to 16. A quality of '?' cannot be
// read, yet it hides the scene's 3, so the profile's 4 remains.
test.each<[string, object, object, object]>([
  ['imageMap', {}, {}, { ...plain, ...srgb, anisotropy: 4 }],
  ['imageMap', { textureQuality: 'HIGH' }, {}, { ...plain, ...srgb, anisotropy: 8 }],
  ['imageMap', { textureQuality: 1 }, {}, { ...plain, ...srgb, minFilter: LinearFilter, anisotropy: 1 }],
  ['ui', {}, {}, { ...srgb, generateMipmaps: false, minFilter: LinearFilter, anisotropy: 4 }],
  // off: only what the record says itself
  ['imageMap', { textureSampling: 'off' }, {}, { ...plain, colorSpace: NoColorSpace, anisotropy: 1 }],
  ['ui', { textureSampling: 'none', anisotropy: 32 }, {}, { ...plain, anisotropy: 16 }],
  // the scene's defaults lose against a tier, and a record's own fields win
  ['imageMap', {}, { textureDefaults: { imageMap: { anisotropy: 2 } } }, { anisotropy: 2 }],
  [
    'imageMap',
    {},
    { textureDefaults: { imageMap: { anisotropy: 2 } }, textureQuality: 'medium' },
    { anisotropy: 4 },
  ],
  ['imageMap', { textureQuality: '?' }, { textureQuality: 3 }, { anisotropy: 4 }],
  ['imageMap', { magFilter: 'nearest' }, { textureQuality: 3 }, { magFilter: NearestFilter, anisotropy: 8 }],
])('a texture of the profile %s with %j in a scene with %j', (profile, record, sceneConfig, expected) => {
  const { scene } = createJsonSceneSimple({ sceneConfig })
  expect(applyTextureSampling(new Texture(), profile, record, { runtimeScope: scene })).toMatchObject(
    expected,
  )
})

test('a mipmap filter without mipmaps becomes a plain one', () => {
  const warnings = catchWarnings()
  // The image profile names no magFilter, so the minFilter alone is downgraded and a single
  // warning is expected.
  const record = { generateMipmaps: false, minFilter: 'LinearMipmapLinear' }
  expect(applyTextureSampling(new Texture(), 'imageMap', record)).toMatchObject({ minFilter: LinearFilter })
  expect(warnings).toEqual(['[textureSampling] generateMipmaps=false: minFilter downgraded to linear.'])
})

test('materials are stored without what says nothing, and six equal faces as one', () => {
  const material = { color: '#ff0000', textureUrl: 'lib://wood', textureQuality: 'high' }
  expect(materialCacheKey(material)).toBe('|#ff0000||||u:lib://wood|tq:3')
  // The live Texture and the repeat of 1 are both dropped, after which each face has the same key
  // as the material.
  const face = { ...material, map: new Texture(), textureRepeat: { x: 1 } }
  expect(normalizeRecordMaterials({ material, materials: Array(6).fill(face) })).toEqual({
    material: { ...material, textureQuality: 3 },
  })
  const other = {
    map: './a.png',
    textureRepeat: { x: 0.5, y: 1 },
    textureSampling: false,
    minFilter: NearestFilter,
  }
  expect(normalizeRecordMaterials({ subScene: [{ materials: [other] }] })).toEqual({
    subScene: [
      {
        materials: [
          { map: './a.png', textureRepeat: { x: 0.5, y: 1 }, textureQuality: 0, minFilter: 'nearest' },
        ],
      },
    ],
  })
})
