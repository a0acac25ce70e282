/*
 * Builds the sorted list of times at which a plan is sampled.
 */
import type { z } from 'zod'
import type { inspectionOptionsSchema } from '#director-document/schema/activity'
import type { AnimationPlan } from '#director-document/schema/plan'

export type Sampling = { interval?: number; requirements?: z.input<typeof inspectionOptionsSchema> }

/** Even steps through a plan, its keyframes, and the times that somebody asks for. */
export function sampleTimes(
  { duration, tracks, cameraFrames }: AnimationPlan,
  { interval, requirements }: Sampling = {},
) {
  // Without an interval, steps are 0.1 long or longer, and at most about 240: a duration of 5
  // gives 50, and 60 gives 240 steps of 0.25.
  const steps = Math.ceil(duration / (interval ?? Math.max(0.1, duration / 240)))
  const keys = [
    ...cameraFrames,
    ...tracks.flatMap(({ frames }) => frames),
    ...(requirements?.subjectSchedule ?? []),
  ]
  const times = [
    ...Array.from({ length: steps + 1 }, (_, step) => (duration * step) / steps),
    ...keys.map(({ time }) => time),
  ]
  // The small allowance admits a last keyframe that rounding has pushed just past the end.
  if (times.some(time => time < 0 || time > duration + 1e-6))
    throw new Error('Trajectory requirements contain a time outside the plan duration.')
  // The set drops keyframes that fall exactly on an even step.
  return [...new Set(times)].sort((a, b) => a - b)
}
