/*
 * Tests the pure parts of image settings: fitting them to another model, keeping size and ratio in
 * step, finding what stands in the way of an order, and reading a PNG's header. Small builders
 * fill in plain models and default settings, so a case names only the fields that matter to it.
 * The PNGs are put together byte by byte, which lets a test break a single rule at a time.
 */
import { crc32, deflateSync } from 'node:zlib'
import { expect, test } from 'vitest'
import { fillPlain } from '#contracts/i18n/message'
import type { ImageModel } from '#contracts/models/media-models'
import {
  effectiveRatio,
  orderedRatios,
  orderedTiers,
  sizeRows,
  withRatio,
  withSize,
} from '#renderer/canvas/node-kit/generation/models/image-sizes'
import { fitSettings } from './fit-settings.ts'
import { imageGenerationData } from './image-settings.ts'
import { readPngChunks } from './read-png-chunks.ts'
import { settingsIssue, type SourceContext } from './settings-issue.ts'

const model = (fields: Partial<ImageModel>): ImageModel => ({
  type: 'image',
  providerId: 'p',
  providerLabel: '',
  modelId: 'm',
  label: '',
  note: '',
  maxReferences: 9,
  ...fields,
})
/**
 * `fields` is spread last, so a case overrides the node's defaults.
 */
const settings = (fields = {}) => ({ ...imageGenerationData({}), ...fields })

/**
 * Two sizes share the ratio 1:1, so a ratio alone doesn't settle the size.
 */
const shaped = model({
  sizeTierRule: 'long-edge',
  imageSizes: ['1024x1024', '2048x1152', '1536x1024', '2048x2048'],
  imageRatios: ['1:1', '16:9', '3:2'],
  sizes: [
    { value: '1024x1024', ratio: '1:1' },
    { value: '2048x1152', ratio: '16:9' },
    { value: '1536x1024', ratio: '3:2' },
    { value: '2048x2048', ratio: '1:1' },
  ],
})
/**
 * The tiers are out of order on purpose: a test below expects them sorted.
 */
const tiered = model({
  imageSizes: ['4K', '1K', '2K'],
  imageRatios: ['16:9', '1:1'],
  sizes: [{ value: '4K' }, { value: '1K' }, { value: '2K' }],
  maxCount: 4,
  formats: ['png'],
})

// Each row holds a name, the new model, the settings before and the fields expected after. In the
// third row the size wins: 1536x1024 stays and the ratio moves from 1:1 to 3:2.
test.each([
  ['a new node', shaped, {}, { size: '1024x1024', ratio: '1:1' }],
  ['a ratio that stays', shaped, { size: '2K', ratio: '16:9' }, { size: '2048x1152', ratio: '16:9' }],
  ['a size that stays', shaped, { size: '1536x1024', ratio: '1:1' }, { size: '1536x1024', ratio: '3:2' }],
  ['a size in pixels, for tiers', tiered, { size: '2048X2048', ratio: '' }, { size: '2K', ratio: '1:1' }],
  [
    'the rest',
    tiered,
    { format: 'webp', quality: 'high', count: 9 },
    { format: 'png', quality: '', count: 4 },
  ],
])('%s fits a new model', (_case, next, before, after) => {
  // Compares only the fields that the row names.
  expect(fitSettings(settings(before), next)).toMatchObject(after)
})

test('size and ratio follow each other', () => {
  // Of the two square sizes the one as long as the old 2048x1152 is taken, not 1024x1024.
  expect(withRatio(shaped, { size: '2048x1152' }, '1:1')).toEqual({ ratio: '1:1', size: '2048x2048' })
  expect(withRatio(tiered, { size: '4K' }, '1:1')).toEqual({ ratio: '1:1', size: '4K' })
  expect(withSize(shaped, { ratio: '1:1' }, '1536x1024')).toEqual({ size: '1536x1024', ratio: '3:2' })
  // A size that the model doesn't list is kept, and the ratio is emptied because none belongs to
  // it.
  expect(withSize(shaped, { ratio: '1:1' }, '1000x700')).toEqual({ size: '1000x700', ratio: '' })
  expect(effectiveRatio(shaped, { size: '1000x500', ratio: '' })).toBe('2:1')
  expect(orderedRatios(['7:5', '4:3', 'auto', '1:1'])).toEqual(['auto', '1:1', '4:3', '7:5'])
  expect(orderedTiers(sizeRows(tiered))).toEqual(['1K', '2K', '4K'])
})

/**
 * A million pixels clears the minimum of 262144; the last row of the table below uses 500 × 500 =
 * 250000, which falls short.
 */
const original = { format: 'png', pixels: 1_000_000, hasAlpha: true } as const
const transparent = { background: 'transparent', format: 'png' }
const layered = { layerDecomposition: true, size: '1K' }
const layers = model({ supportsLayerDecomposition: true, layerSizes: ['1K'] })
const alpha = model({ supportsTransparent: true, transparentInput: 'alpha-png', formats: ['png', 'jpeg'] })

// Where a model caps references and results together, the rows work out what is left. With a cap
// of 5 and 3 references only 2 results fit, so 3 are too many although `maxCount` is 4. With a cap
// of 5 and 5 references one place must stay free for a result, so the message says 4.
test.each<[string, ImageModel, object, SourceContext, string]>([
  ['fits', tiered, { count: 4 }, { referenceCount: 0 }, ''],
  ['fits', alpha, transparent, { referenceCount: 1, original }, ''],
  ['fits', layers, layered, { referenceCount: 1, original }, ''],
  ['is too many', tiered, { count: 5 }, { referenceCount: 0 }, '生成数量超出当前上限'],
  [
    'is too many',
    model({ maxCount: 4, maxCombinedImages: 5 }),
    { count: 3 },
    { referenceCount: 3 },
    '生成数量超出当前上限',
  ],
  [
    'has too many references',
    model({ maxReferences: 2 }),
    {},
    { referenceCount: 3 },
    '当前模型最多支持 2 张参考图',
  ],
  [
    'has no room for a result',
    model({ maxReferences: 5, maxCombinedImages: 5 }),
    {},
    { referenceCount: 5 },
    '当前模型最多支持 4 张参考图',
  ],
  ['has no transparency', tiered, transparent, { referenceCount: 0 }, '当前模型不支持透明背景'],
  [
    'needs a PNG',
    alpha,
    { ...transparent, format: 'jpeg' },
    { referenceCount: 1 },
    '透明背景需要输出 png 格式',
  ],
  [
    'needs a transparent source',
    alpha,
    transparent,
    { referenceCount: 1, original: { ...original, hasAlpha: false } },
    '透明背景需要输入带透明通道',
  ],
  [
    'has too small a source',
    layers,
    layered,
    { referenceCount: 1, original: { ...original, pixels: 500 * 500 } },
    '至少 262144 像素',
  ],
])('an order %s', (_case, chosen, fields, context, issue) => {
  const found = settingsIssue(settings(fields), chosen, context)
  const told = typeof found === 'string' ? found : fillPlain(found)
  // `stringContaining('')` would match any text, so a row without an issue is compared exactly,
  // with both sides wrapped in a list.
  expect(issue ? told : [told]).toEqual(issue ? expect.stringContaining(issue) : [''])
})

test('a PNG tells its size and whether it can be transparent; a damaged one tells nothing', () => {
  const sound = png({ color: 6 })
  expect(readPngChunks(sound)).toEqual({ width: 3, height: 2, pixels: 6, hasAlpha: true })
  expect(readPngChunks(png({ color: 2 }))?.hasAlpha).toBe(false)
  // Byte 19 is the lowest byte of the width. Changing it from 3 to 9 leaves a plausible header
  // whose checksum no longer fits.
  const damaged = sound.with(19, 9) as Uint8Array<ArrayBuffer>
  // In turn: the last byte is cut off, the checksum is wrong, colour type 5 doesn't exist, and
  // there is no image data.
  for (const bytes of [sound.slice(0, -1), damaged, png({ color: 5 }), png({ color: 6, data: false })])
    expect(readPngChunks(bytes)).toBeUndefined()
})

function png({ color, data = true }: { color: number; data?: boolean }) {
  // Width 3, height 2, 8 bits per sample, then the colour type, with compression, filter and
  // interlace at 0.
  const header = Buffer.from([0, 0, 0, 3, 0, 0, 0, 2, 8, color, 0, 0, 0])
  // 26 zero bytes are two rows of one filter byte and 3 × 4 bytes of RGBA. The reader doesn't
  // inflate them, so the same data serves the other colour types.
  const chunks = [
    chunk('IHDR', header),
    data ? chunk('IDAT', deflateSync(Buffer.alloc(26))) : [],
    chunk('IEND'),
  ]
  return new Uint8Array([137, 80, 78, 71, 13, 10, 26, 10, ...chunks.flatMap(part => [...part])])
}

function chunk(type: string, data = Buffer.alloc(0)) {
  // The checksum covers the type and the data but not the length, so the two are joined first.
  const body = Buffer.concat([Buffer.from(type), data])
  const [length, check] = [Buffer.alloc(4), Buffer.alloc(4)]
  length.writeUInt32BE(data.length)
  check.writeUInt32BE(crc32(body))
  return Buffer.concat([length, body, check])
}
