/*
 * Turns the silences found in a recording into the stretches worth keeping. `silenceOptions` fills
 * in and checks the settings; `segmentsAroundSilence` then shrinks each silence by the padding and
 * collects what lies between.
 */
import { failure } from '#contracts/errors'

export type SilenceOptions = { thresholdDb: number; minSilence: number; padding: number }
export type TimeSpan = { start: number; end: number }
export type SilenceSplit = { status: 'all_silent' | 'no_silence' | 'split'; segments: TimeSpan[] }

/** Fills in the defaults; times are in seconds. */
export function silenceOptions({
  thresholdDb = -40,
  minSilence = 0.4,
  padding = 0.04,
}: Partial<SilenceOptions> = {}): SilenceOptions {
  const valid = isBetween(thresholdDb, -90, -5) && isBetween(minSilence, 0.05, 10) && isBetween(padding, 0, 1)
  if (!valid) throw failure('静音检测参数超出范围')
  return { thresholdDb, minSilence, padding }
}

/** The stretches that sound, each with a little of the silence around it. */
export function segmentsAroundSilence(
  duration: number,
  silences: readonly TimeSpan[],
  { thresholdDb, padding }: SilenceOptions,
  peakDb: number,
): SilenceSplit {
  // `peakDb < Infinity` refuses NaN too, but lets `-Infinity` through, which then counts as all
  // silent.
  if (!(Number.isFinite(duration) && duration > 0 && peakDb < Infinity))
    throw new Error('无法读取有效的静音分析结果')
  if (peakDb <= thresholdDb) return { status: 'all_silent', segments: [] }

  // Padding is taken off only where a silence borders on sound, not at the file's own start or
  // end: with 0.04, 4–6 becomes 4.04–5.96. A silence shorter than its padding vanishes.
  const quiet = silences
    .map(({ start, end }) => ({
      start: Math.max(0, start) + (start > 0 ? padding : 0),
      end: Math.min(duration, end) - (end < duration ? padding : 0),
    }))
    .filter(({ start, end }) => Number.isFinite(end - start) && end > start)
    .sort((one, other) => one.start - other.start)

  const segments: TimeSpan[] = []
  let cursor = 0
  // The empty span at the end closes the last stretch. `Math.max` keeps the cursor from moving
  // back when one silence lies within another.
  for (const { start, end } of [...quiet, { start: duration, end: duration }]) {
    if (start > cursor) segments.push({ start: cursor, end: start })
    cursor = Math.max(cursor, end)
  }
  if (segments.length > 1000) throw new Error('检测到过多片段，请调整静音阈值或最短静音时长后重试')
  return { status: quiet.length ? 'split' : 'no_silence', segments }
}

function isBetween(value: unknown, least: number, most: number) {
  return typeof value === 'number' && value >= least && value <= most
}
