import type { TimeRange } from '#renderer/canvas/tools/ffmpeg/audio-operation'

export type TrimBoundary = keyof TimeRange

/** Ranges are chosen in hundredths of a second. */
const hundredths = (seconds: number) => Math.round(seconds * 100) / 100

/** The last hundredth within the video. */
export const latestEnd = (duration: number) =>
  duration < 0.01 ? duration : Math.floor(duration * 100 + 1e-6) / 100

/** How far a boundary can go: not out of the video, and not up to the other one. */
export function trimLimits({ start, end }: TimeRange, boundary: TrimBoundary, duration: number) {
  const last = latestEnd(duration)
  const gap = Math.min(0.01, last)
  return boundary === 'start'
    ? { min: 0, max: Math.max(0, hundredths(end - gap)) }
    : { min: Math.min(last, hundredths(start + gap)), max: last }
}

export function setTrimBoundary(range: TimeRange, boundary: TrimBoundary, value: number, duration: number) {
  const { min, max } = trimLimits(range, boundary, duration)
  return { ...range, [boundary]: Math.min(max, Math.max(min, hundredths(value))) }
}
