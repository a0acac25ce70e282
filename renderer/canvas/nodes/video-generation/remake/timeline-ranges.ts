import { clamp } from '@vueuse/core'
import { remakeLimits, type RemakeRange } from '#renderer/canvas/tools/video/rules/remake-draft'

/** What of a range is held: all of it, or one edge. */
export type RangeGrip = 'move' | 'start' | 'end'

const { shortestChosen: SHORTEST, longest: LONGEST } = remakeLimits
const NEW_LENGTH = 5
const SAME_TIME = 0.00001
const snapped = (seconds: number) => Math.round(seconds * 10) / 10
const stored = ({ id, start, end }: RemakeRange) => ({
  id,
  start: Number(start.toFixed(3)),
  end: Number(end.toFixed(3)),
})

export const inOrder = (ranges: readonly RemakeRange[]) =>
  ranges.toSorted((one, other) => one.start - other.start)

export const withRange = (ranges: readonly RemakeRange[], range: RemakeRange) =>
  inOrder([...ranges.filter(({ id }) => id !== range.id), range])

export const areValidRanges = (ranges: readonly RemakeRange[], duration: number) =>
  ranges.length <= remakeLimits.ranges &&
  inOrder(ranges).every(
    ({ start, end }, index, all) =>
      start >= (all[index - 1]?.end ?? 0) - SAME_TIME &&
      end <= duration + 0.001 &&
      end - start >= SHORTEST - SAME_TIME &&
      end - start <= LONGEST + SAME_TIME,
  )

/** How far each grip of a range can go between its neighbours. */
export function gripLimits(range: RemakeRange, ranges: readonly RemakeRange[], duration: number) {
  const others = ranges.filter(({ id }) => id !== range.id)
  const from = Math.max(0, ...others.filter(({ start }) => start < range.start).map(({ end }) => end))
  const to = Math.min(
    duration,
    ...others.filter(({ start }) => start > range.start).map(({ start }) => start),
  )
  return {
    start: { min: Math.max(from, range.end - LONGEST), max: range.end - SHORTEST },
    end: { min: range.start + SHORTEST, max: Math.min(to, range.start + LONGEST) },
    move: { min: from, max: to - (range.end - range.start) },
  }
}

export function changedRange(
  range: RemakeRange,
  grip: RangeGrip,
  by: number,
  ranges: readonly RemakeRange[],
  duration: number,
) {
  const { min, max } = gripLimits(range, ranges, duration)[grip]
  const time = clamp(snapped(range[grip === 'end' ? 'end' : 'start'] + by), min, max)
  return stored(
    grip === 'move'
      ? { ...range, start: time, end: time + range.end - range.start }
      : { ...range, [grip]: time },
  )
}

/**
 * A range around a time, or from there to another, as far as the gap allows; one that would be too short grows around its
 * middle. Or why there can be none, as a translation key.
 */
export function newRangeAt(
  time: number,
  ranges: readonly RemakeRange[],
  duration: number,
  id: string,
  until?: number,
) {
  if (ranges.length >= remakeLimits.ranges) return '已达到片段上限'
  const gap = [...inOrder(ranges), { start: duration }]
    .map(({ start }, index) => ({ from: inOrder(ranges)[index - 1]?.end ?? 0, to: start }))
    .find(({ from, to }) => from <= time && time <= to && to - from >= SHORTEST - SAME_TIME)
  if (!gap) return '没有足够长的空白片段'
  const first = snapped(time)
  const last = until === undefined ? first : clamp(snapped(until), first - LONGEST, first + LONGEST)
  const [from, to] = [first, last].map(end => clamp(end, gap.from, gap.to)).toSorted((a, b) => a - b)
  const wanted = until === undefined ? NEW_LENGTH : Math.max(SHORTEST, to! - from!)
  const length = Math.min(wanted, gap.to - gap.from)
  const start = clamp(snapped((from! + to! - length) / 2), gap.from, gap.to - length)
  return stored({ id, start, end: start + length })
}
