/*
 * Checks the frame size and rate chosen for a joined film from made-up probes, without running
 * ffmpeg. The sizes pass through `clipEditOutputSize` and then `scaleClipOutput`, while the rates
 * come from the first alone.
 */
import { expect, test } from 'vitest'
import { clipEditOutputSize, scaleClipOutput } from './clip-size.ts'

const clip = (width: number, height: number, rate = 25) => ({
  streams: [{ index: 0, codec_type: 'video', width, height, r_frame_rate: `${rate}/1` }],
})

// In the second row a height of 1920 asks for a width of 3413.3, which goes up to the even 3414. A
// ratio of 5:1 is beyond the limit of 4 and counts as 16:9.
test.for([
  [1920, 1080, '16:9', '720p', '1920x1080 1280x720'],
  [1080, 1920, '16:9', '720p', '3414x1920 1280x720'],
  [1920, 1080, '9:16', '720p', '1920x3414 720x1280'],
  [1920, 1080, '1:1', '1080p', '1920x1920 1080x1080'],
  [7680, 4320, '5:1', '1080p', '3840x2160 1920x1080'],
  [321, 181, '4:3', '1080p', '322x242 322x242'],
  [854, 480, '16:9', '720p', '854x480 854x480'],
] as const)('%s × %s at %s and %s', ([width, height, ratio, resolution, sizes]) => {
  const whole = clipEditOutputSize([clip(2, 2), clip(width, height)], ratio)
  const both = [whole, scaleClipOutput(whole, resolution)].map(size => `${size.width}x${size.height}`)
  expect(both.join(' ')).toBe(sizes)
})

test('a clip that is stored on its side counts as it is shown', () => {
  const [stream] = clip(1280, 720).streams
  const turned = { streams: [{ ...stream!, side_data_list: [{ rotation: -90 }] }] }
  expect(clipEditOutputSize([turned], '9:16')).toMatchObject({ width: 720, height: 1280 })
})

// Two rates that are equally common give the higher.
test.for([
  [[25, 30, 25, 30], 30],
  [[24, 60, 24, 60, 24], 24],
  [[120], 60],
  [[0], 30],
] as const)('clips at %j give %s frames a second', ([rates, fps]) => {
  expect(
    clipEditOutputSize(
      rates.map(rate => clip(2, 2, rate)),
      '1:1',
    ).fps,
  ).toBe(fps)
})
