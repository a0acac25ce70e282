/*
 * Checks how an outpainted canvas is laid out, and which sizes and files the listed models accept
 * for outpainting and panoramas.
 */
import { expect, test } from 'vitest'
import type { ImageModel } from '#contracts/models/media-models'
import { imageModels } from '#tools/local-cloud/models/image-models'
import {
  assertOutpaintUploadFits,
  computeOutpaintLayout,
  outpaintSizeForModel,
} from './outpaint/outpaint-layout.ts'
import { panoramaSizeForModel } from './panorama/panorama-size.ts'

/**
 * Taken by position, so reordering the model list changes which model a case below tests.
 */
const [pixels, tiers, wide, draft] = imageModels as unknown as [
  ImageModel,
  ImageModel,
  ImageModel,
  ImageModel,
]
const none = { left: 0, right: 0, top: 0, bottom: 0, ratio: 'free', anchorX: 0.5, anchorY: 0.5 }
const extend = (settings: object, multiple = 16) =>
  computeOutpaintLayout({ width: 1000, height: 500 }, { ...none, ...settings }, multiple)

// With multiples of 16, 1100 wide becomes 1104. As the left alone grows, the 4 spare pixels go
// there too, giving offset 104. 32:18 is reduced to 16:9, whose unit of 62.5 rounds up to 64,
// hence 1024 by 576.
test.each([
  [{ left: 10, right: 10 }, [1200, 512, 100, 0]],
  [{ left: 10, top: 10 }, [1104, 560, 104, 60]],
  [{ ratio: '1:1' }, [1008, 1008, 4, 254]],
  [{ ratio: '32:18', anchorX: 1, anchorY: 0 }, [1024, 576, 24, 0]],
])('extending by %o', (settings, wanted) => {
  const { width, height, left, top } = extend(settings)
  expect([width, height, left, top]).toEqual(wanted)
})

// The multiple is 1 because 2:1 is already the source's shape: rounding to 16 would enlarge it to
// 1024 by 512 and nothing would be thrown. NaN fails the range check, as its comparisons are
// false.
test.each([
  {},
  { left: 401 },
  { left: NaN },
  { ratio: '0:1' },
  { ratio: '2:1' },
  { ratio: '1:1', anchorX: 2 },
])('there is no extending by %o', settings => expect(() => extend(settings, 1)).toThrow('扩展画布不符合'))

test('an extended picture must suit the model, as its size and as a file', () => {
  expect(outpaintSizeForModel(pixels, extend({ ratio: '1:1' }))).toBe('1008x1008')
  expect(() => outpaintSizeForModel(pixels, extend({ right: 100 }))).toThrow('扩展画布不符合')
  expect(() => outpaintSizeForModel(tiers, extend({ ratio: '1:1' }))).toThrow('扩展画布不符合')
  // Exactly 20 MiB still passes; one byte more, here in the mask, is refused.
  assertOutpaintUploadFits(pixels, 20 * 2 ** 20, 1)
  expect(() => assertOutpaintUploadFits(pixels, 1, 20 * 2 ** 20 + 1)).toThrow('扩图文件超过')
})

test.each([
  [pixels, 'sphere', undefined, { size: '2048x1024', ratio: '' }],
  [pixels, 'sphere', '3840x1920', { size: '3840x1920', ratio: '' }],
  [pixels, 'sphere', '1024x1024', undefined],
  [pixels, 'cylinder', undefined, undefined],
  [wide, 'cylinder', '2K', { size: '2K', ratio: '4:1' }],
  [tiers, 'sphere', undefined, undefined],
  [draft, 'sphere', undefined, undefined],
] as const)('the size of a panorama, case %#', (model, mode, wished, wanted) => {
  expect(panoramaSizeForModel(model, mode, wished)).toEqual(wanted)
})
