/*
 * Checks `orderedOutput` in two ways. The first test runs the catalog against a grid of pictures
 * and asks for what holds whichever model is used: an offered, priced size, a listed or empty
 * ratio, and the picture's shape where the model can keep it. The table then pins exact answers,
 * so a change in how candidates are ranked shows there.
 */
import { expect, test } from 'vitest'
import type { ImageModel } from '#contracts/models/media-models'
import { imageModels } from '#tools/local-cloud/models/image-models'
import { isSizeOffered, parseSizeDimensions, ratioValue } from './image-sizes.ts'
import { orderedOutput, type OutputWish } from './ordered-output.ts'

const catalog = imageModels as unknown as ImageModel[]
/**
 * Taken by position: the table's expected sizes belong to these four entries, so a model put
 * before them breaks its rows.
 */
const [pixels, tiers, wide, draft] = catalog as [ImageModel, ImageModel, ImageModel, ImageModel]

const shapes = [1 / 4, 9 / 21, 9 / 16, 2 / 3, 0.7, 3 / 4, 1, 1.27, 4 / 3, 3 / 2, 16 / 9, 21 / 9, 4]
const areas = { 'a tiny': 60 ** 2, 'a small': 900 ** 2, 'a large': 2000 ** 2, 'an oversized': 6000 ** 2 }
/**
 * Width times height gives the area, width over height the shape, up to rounding: 900² at shape 4
 * becomes 1800x450.
 */
const pictures = Object.entries(areas).flatMap(([name, area]) =>
  shapes.map(shape => ({
    name: `${name} picture of ${shape.toFixed(2)}`,
    picture: { width: Math.round(Math.sqrt(area * shape)), height: Math.round(Math.sqrt(area / shape)) },
  })),
)

test.each(catalog)(
  '$modelId can make what is ordered of it, in the shape of every picture that it can have',
  model => {
    const { imageRatios = [], unpricedSizes = [], customSize, sizeRule } = model
    for (const { name, picture } of pictures)
      for (const result of ['replaces', 'improves', undefined] as const) {
        const { size, ratio } = orderedOutput(model, { picture, result })
        const said = `${name}, ${result}: ${size} ${ratio}`
        expect(isSizeOffered(model, size) && !unpricedSizes.includes(size), said).toBe(true)
        expect(ratio === '' || imageRatios.includes(ratio), said).toBe(true)
        const sides = parseSizeDimensions(size)
        // Taken from the rounded sides, since tiny pictures drift: 60² at 0.7 becomes 50x72, about
        // 0.694.
        const wanted = picture.width / picture.height
        const shape = sides ? sides[0] / sides[1] : ratio === 'auto' ? wanted : ratioValue(ratio)!
        const isFree = customSize && wanted >= sizeRule!.minRatio && wanted <= sizeRule!.maxRatio
        // A new picture goes to the nearest listed ratio, and a model with fixed shapes can't
        // follow each picture, so neither is held to the 1%.
        if (result && (isFree || imageRatios.includes('auto')))
          expect(Math.abs(shape / wanted - 1), said).toBeLessThan(0.01)
      }
  },
)

// For 1200x900, 1,080,000 pixels, 1K falls short with 1024² = 1,048,576, so 1.5K wins. 700x1000
// lies about 5% off 2:3, more than goes unseen, so "auto" wins.
test.each<[string, ImageModel, OutputWish, string]>([
  ['its own size', pixels, { picture: { width: 800, height: 1200 }, result: 'replaces' }, '800x1200 2:3'],
  [
    'the nearest size above it',
    pixels,
    { picture: { width: 1001, height: 667 }, result: 'replaces' },
    '1008x672 3:2',
  ],
  [
    'the largest there is',
    pixels,
    { picture: { width: 4032, height: 3024 }, result: 'replaces' },
    '3312x2496 ',
  ],
  [
    'the narrowest there is, no larger than it has to be',
    pixels,
    { picture: { width: 600, height: 2400 }, result: 'replaces' },
    '704x2128 ',
  ],
  [
    'a tier with all of its detail',
    tiers,
    { picture: { width: 1200, height: 900 }, result: 'replaces' },
    '1.5K 4:3',
  ],
  [
    'the shape that no ratio names',
    tiers,
    { picture: { width: 700, height: 1000 }, result: 'replaces' },
    '1K auto',
  ],
  [
    'the largest, when improved',
    pixels,
    { picture: { width: 1920, height: 1080 }, result: 'improves' },
    '3840x2160 16:9',
  ],
  [
    'the largest that has a price',
    wide,
    { picture: { width: 300, height: 300 }, result: 'improves' },
    '4K 1:1',
  ],
  ['the service’s choice, unread', tiers, { result: 'replaces' }, 'auto auto'],
  ['the nearest ratio, as a new picture', pixels, { picture: { width: 800, height: 1200 } }, '1024x1536 2:3'],
  [
    'a chosen ratio',
    pixels,
    { ratio: '3:2', picture: { width: 800, height: 1200 }, result: 'replaces' },
    '1536x1024 3:2',
  ],
  ['a chosen size', pixels, { size: '1024x1024', ratio: '3:2' }, '1024x1024 1:1'],
  ['nothing that is not offered', draft, { size: '4K', ratio: '3:2' }, '720x1280 9:16'],
])('a picture gets %s', (_case, model, wish, wanted) => {
  // An empty ratio leaves a trailing blank, as in "3312x2496 ", whose 69:52 isn't a listed ratio.
  const { size, ratio } = orderedOutput(model, wish)
  expect(`${size} ${ratio}`).toBe(wanted)
})
