/*
 * Checks that ffmpeg's text output is read into progress reports and a codec summary, on short
 * samples that include lines and values without a number or a meaning.
 */
import { expect, test } from 'vitest'
import { codecSummary, progressReader } from './ffmpeg-output.ts'

test('reads one report after the other', () => {
  const reports: unknown[] = []
  const read = progressReader(3, report => reports.push(report))
  const lines = ['frame=12', 'bitrate= 300.5kbits/s', 'out_time_us=1500000', 'progress=continue']
  // `N/A` counts as 0, and `noise` has no `=`, so it is skipped. The second report shows frames 0,
  // since nothing carries over from the first.
  for (const line of [...lines, 'noise', 'out_time_us=N/A', 'out_time_ms=N/A', 'progress=end']) read(line)
  expect(reports).toMatchObject([
    { frames: 12, currentKbps: 300.5, timemark: '00:00:01.50', percent: 50 },
    { frames: 0, timemark: '00:00:00.00', percent: 0 },
  ])
})

test('reads what ffmpeg says of its input', () => {
  const text = `Input #0, mov,mp4,m4a, from 'a.mp4':
  Duration: 00:00:02.00, start: 0.000000
    Stream #0:0[0x1](und): Video: h264 (High), yuv420p, 64x48
    Stream #0:1: Audio: aac (LC), 44100 Hz`
  expect(codecSummary(text)).toEqual({
    format: 'mov,mp4,m4a',
    duration: '00:00:02.00',
    video: 'h264 (High)',
    video_details: ['yuv420p', '64x48'],
    audio: 'aac (LC)',
    audio_details: ['44100 Hz'],
  })
  expect(codecSummary('Something else')).toBeUndefined()
})
