import { clamp } from '#director-document/math/vectors'

type Timed = { time: number }

/** Two keyframes this close are one. */
export const sameTime = (a: number, b: number) => Math.abs(a - b) < 1e-6

export const frameAt = <Frame extends Timed>(frames: Frame[], time: number) =>
  frames.find(frame => sameTime(frame.time, time))

export const sortByTime = (frames: Timed[]) => void frames.sort((a, b) => a.time - b.time)

/** The frames around a time, and how far it is between them. Before the first and after the last, those hold. */
export function segmentAt<Frame extends Timed>(frames: Frame[], time: number) {
  const next = frames.findIndex(frame => frame.time >= time)
  const index = next < 0 ? frames.length - 1 : next
  const [from, to] = [frames[Math.max(0, index - 1)]!, frames[index]!]
  return { from, to, share: from === to ? 1 : clamp((time - from.time) / (to.time - from.time), 0, 1) }
}
