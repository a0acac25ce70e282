/*
 * Checks the ranges chosen for a remake against the video's length and the limits, and gives them
 * back rounded and sorted by start.
 */
import { failure } from '#contracts/errors'
import { remakeLimits, type RemakeRange } from '#renderer/canvas/tools/video/rules/remake-draft'

/**
 * Allows for binary fractions: 4.35 * 100 comes out just below 435 and would be floored to 434.
 */
const SAME_TIME = 1e-6

/** The ranges in hundredths of a second, and in order. Fails where they can't be remade. */
export function normalizeRemakeRanges(given: readonly RemakeRange[], duration: number): RemakeRange[] {
  const { shortest, longest } = remakeLimits
  if (!(duration >= shortest && duration < Infinity)) throw failure('原视频至少需要 4 秒')
  if (!given.length || given.length > remakeLimits.ranges) throw failure('请选择 1–5 个重拍片段')

  const rounded = (seconds: number) => Math.round(seconds * 100) / 100
  // In a video of 9.378 s, an end at 9.378 would round to 9.38, past the last frame; the floor
  // makes it 9.37.
  const ranges = given
    .map(({ id, start, end }) => ({
      id,
      start: rounded(start),
      // one that reaches the video's end isn't rounded past it
      end:
        end <= duration + 0.001
          ? Math.min(rounded(end), Math.floor((duration + SAME_TIME) * 100) / 100)
          : rounded(end),
    }))
    .sort((one, other) => one.start - other.start)
  const isSound = ({ id, start, end }: RemakeRange) =>
    /^[\w-]{1,100}$/.test(id) &&
    start >= 0 &&
    end <= duration + SAME_TIME &&
    end - start >= shortest - SAME_TIME &&
    end - start <= longest + SAME_TIME
  if (!ranges.every(isSound) || new Set(ranges.map(({ id }) => id)).size < ranges.length)
    throw failure('每个重拍片段需为 4–30 秒，且在原视频范围内')
  // Ranges may touch, as one can start where the one before it ends. Comparing neighbours is
  // enough because they are sorted.
  if (ranges.some(({ start }, index) => start < (ranges[index - 1]?.end ?? 0) - SAME_TIME))
    throw failure('重拍片段不能重叠')
  return ranges
}
