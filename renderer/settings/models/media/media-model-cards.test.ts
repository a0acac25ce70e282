/*
 * Checks the finished cards as text: each row becomes its label followed by its items and hints,
 * and the rows must match in number, order and wording.
 */
import { expect, test } from 'vitest'
import type { MediaModel } from '#contracts/models/media-models'
import { mediaModelCard } from './media-model-cards.ts'

const sizes = (...values: string[]) => values.map(value => ({ value }))
const [square, wide] = ['1024x1024', '3840x2160']

// In the second case 15 is the longest duration and -1 means automatic; 1080p reaches max(5, 10) =
// 10 and reference images 8, both below 15, so both are hinted at. In the third, zero limits
// silence maxReferences and 0.005 is under the lowest amount shown, so no row is left. The last
// has a price for one of two sizes only, and falls back to 3 per image.
test.each<[Partial<MediaModel>, string[]]>([
  [{ type: 'video', durations: [-1] }, ['时长: 自动']],
  [
    {
      type: 'video',
      durations: [15, 5, -1],
      durationResolutionMap: [{ resolution: ['1080p'], duration: [5, 10] }],
      maxDurationByMode: { image: 8 },
    },
    ['时长: 5–15 秒 | 可选自动 | 1080p 最长 10 秒 | 参考图模式最长 8 秒'],
  ],
  [
    {
      type: 'video',
      referenceLimits: { image: 0, video: 0, audio: 0, frames: 2 },
      maxReferences: 3,
      minimumCredits: 0.005,
    },
    [],
  ],
  [
    {
      type: 'video',
      sizes: sizes('720p', '4k'),
      creditsPerSecond: { '4k': 1.23456, default: 2 },
      billingMode: 'upstream_usage',
    },
    ['清晰度: 720P | 4K', '积分: 720p 2/秒 | 4k 1.2346/秒 | 按实际用量结算'],
  ],
  [
    {
      type: 'image',
      sizes: sizes(square, wide),
      creditsPerImageBySize: { [square]: 1, [wide]: 4, other: 9 },
    },
    ['尺寸: 1:1 · 1K | 16:9 · 4K', '积分: 1:1 · 1K 1 积分/张 | 16:9 · 4K 4 积分/张'],
  ],
  [
    {
      type: 'image',
      sizes: sizes(square, wide),
      creditsPerImageBySize: { [square]: 1 },
      creditsPerImage: 3,
      formats: ['auto', 'png'],
    },
    ['尺寸: 1:1 · 1K | 16:9 · 4K', '能力: 输出 png', '积分: 3 积分/张'],
  ],
])('the card of %j', (model, rows) => {
  const { specs } = mediaModelCard(model as MediaModel)
  expect(specs.map(({ label, items, hints }) => `${label}: ${[...items, ...hints].join(' | ')}`)).toEqual(
    rows,
  )
})
