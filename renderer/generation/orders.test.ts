import { expect, test } from 'vitest'
import type { ImageModel } from '#contracts/models/media-models'
import { isSizeAllowed, resolveImageSize } from './image-size.ts'
import { progressOf } from './job-report.ts'
import { pollDelay } from './run-job.ts'

const rule = {
  multipleOf: 16,
  maxEdge: 3840,
  minPixels: 65_536,
  maxPixels: 8_294_400,
  minRatio: 0.33,
  maxRatio: 3,
}

test.each([
  ['1024x1024', true],
  ['3840x2160', true],
  ['1025x1024', false],
  ['3856x1600', false],
  ['128x128', false],
  ['3200x1040', false],
  ['1024 x 1024', false],
  ['0x16', false],
])('a size of one’s own: %s is %s', (size, allowed) => {
  expect(isSizeAllowed(rule, size)).toBe(allowed)
  expect(isSizeAllowed(null, size)).toBe(false)
})

const model = {
  sizes: [
    { value: '1536x1024', ratio: '3:2' },
    { value: '1024x1024', ratio: '1:1' },
  ],
} as ImageModel

test.each([
  [{ size: '1536x1024' }, '1536x1024'],
  [{ ratio: '3:2' }, '1536x1024'],
  [{ ratio: '9:16' }, '1024x1024'],
  [{}, '1024x1024'],
])('%j orders %s', (wish, size) => expect(resolveImageSize(model, wish)).toBe(size))

test('a size that the model doesn’t have is refused', () => {
  expect(() => resolveImageSize(model, { size: '800x600' })).toThrow('当前模型不支持这个生成尺寸')
  expect(resolveImageSize({ ...model, customSize: true }, { size: '800x600' })).toBe('800x600')
  expect(resolveImageSize({ imageSizes: ['2K'] } as ImageModel, {})).toBe('2K')
  expect(resolveImageSize(undefined, {})).toBeUndefined()
})

test.each([
  [undefined, 1000],
  [0, 1000],
  [-5, 1000],
  [1, 250],
  [700, 700],
  [1e12, 60_000],
])('asked to wait %s ms, the page waits %s', (pollAfterMs, delay) =>
  expect(pollDelay({ pollAfterMs }, 'image')).toBe(delay),
)

test.each([
  [41.6, 42],
  ['42%', 42],
  [{ progress: '7 %' }, 7],
  [101, null],
  ['', null],
  [null, null],
])('progress %j is %s', (progress, percent) => expect(progressOf(progress)).toBe(percent))
