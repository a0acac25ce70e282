/*
 * Plays a plan on an offscreen stage and judges it at each sampled time. For each time the player
 * sets the pose, the sample is measured in "checks" mode, and its issues go to a collector that
 * merges those lasting over neighbouring samples into ranges. Subjects' visibility is tallied
 * along the way, and a few pictures are kept. The report is put together once the stage is done.
 */
import { z } from 'zod'
import { inspectionOptionsSchema } from '#director-document/schema/activity'
import type { AnimationPlan } from '#director-document/schema/plan'
import type { DirectorScene } from '#director-document/schema/scene'
import { withOffscreenStage } from '#renderer/director/stage/offscreen'
import { buildPlanAnimation } from '#renderer/director/stage/plan-player'
import type { DirectorStage, StageLook } from '#renderer/director/stage/stage-types'
import { translateUi } from '#renderer/i18n'
import { nextTurn } from '#renderer/page'
import { CHECKS_INCOMPLETE, directorInspectionIssues, isError, type InspectionIssue } from './checks.ts'
import { collisionsBefore, type StagedScene } from './edit-review.ts'
import { captureStageJpeg, setInspectionRaster, type InspectionFrame } from './pictures.ts'
import { sampleTimes } from './sample-times.ts'
import { inspectStageSample, type InspectionSample, type SampleEntry } from './sample.ts'

/**
 * Unknown keys are rejected. The earlier scene in `before` belongs to the type alone and has no
 * place in this schema.
 */
export const trajectoryInspectionSchema = z.strictObject({
  interval: z.number().min(0.05).max(10).optional(),
  annotate: z.boolean().optional(),
  requirements: inspectionOptionsSchema.optional(),
})
export type TrajectoryInspection = z.input<typeof trajectoryInspectionSchema> & { before?: StagedScene }
export type TrajectoryReport = Awaited<ReturnType<typeof inspectTrajectory>>

/** An issue that lasts for samples in a row. */
type FailureRange = InspectionIssue & { startTime: number; endTime: number; sampleCount: number }
type SubjectVisibility = {
  objectId: string
  checkedSamples: number
  minInFrame: number
  maxOccludedFraction: number
  unknownSamples: number
}

const MOST_RANGES = 1000
/**
 * Shared by the first sample, samples where an error begins, and the last one. If errors open at
 * three samples in between, the last gets no picture.
 */
const MOST_FRAMES = 4
const LIMITATION =
  'Ranges span failing sample times. Events between samples remain unproven; increase sampling density for rapid motion. If reportLimited is true, all samples were processed but extra failure ranges are counted in omittedRanges; the result fails validation and requires a simpler or more focused inspection. Surface/visibility coverage limits are the same as single-frame inspection.'

/** Judges a whole plan, at even steps and at every keyframe. */
export async function inspectTrajectory(
  scene: DirectorScene,
  plan: AnimationPlan,
  options: TrajectoryInspection,
  look: StageLook,
  signal?: AbortSignal,
) {
  const { annotate, requirements = {}, before } = options
  const { name, duration } = plan
  const times = sampleTimes(plan, options)
  const known = before && (await collisionsBefore({ scene, plan }, before, look, signal))
  // Without required subjects this set is empty rather than undefined, so no visibility masks are
  // drawn at all.
  const subjects = new Set([
    ...(requirements.subjectObjectIds ?? []),
    ...(requirements.subjectSchedule ?? []).flatMap(({ objectIds }) => objectIds),
  ])
  // Keeps just the camera's data of each sample, so that long plans do not hold on to full
  // measurements.
  const samples: Pick<InspectionSample, 'time' | 'camera' | 'cameraInside'>[] = []
  const frames: InspectionFrame[] = []
  const visibility = new Map<string, SubjectVisibility>()
  const failures = createFailureRanges()

  async function inspect(stage: DirectorStage) {
    const player = buildPlanAnimation(stage, plan)
    setInspectionRaster(stage)
    for (const [index, time] of times.entries()) {
      signal?.throwIfAborted()
      // Must come before the measurement, which reads the stage as it is posed now.
      player.setTimeAndCamera(time)
      const sample = await inspectStageSample(stage, scene, time, {
        settings: look.settings,
        signal,
        subjects,
        mode: 'checks',
      })
      samples.push({ time, camera: sample.camera, cameraInside: sample.cameraInside })
      // A subject may be a single object or a whole assembly, so both lists are searched.
      for (const entry of [...sample.objects, ...sample.assemblies])
        if (subjects.has(entry.objectId))
          visibility.set(entry.objectId, tally(entry, visibility.get(entry.objectId)))
      // Called for every sample, even one without issues, because a gap is what ends a range.
      const opened = failures.note(time, directorInspectionIssues([sample], requirements, known).issues)
      if (frames.length < MOST_FRAMES && (!index || opened.some(isError) || index === times.length - 1))
        frames.push(captureStageJpeg(stage, sample, annotate))
      // Gives way to other work after every fourth sample.
      if (index % 4 === 3) await nextTurn()
    }
  }
  await withOffscreenStage(scene, look, inspect, signal)

  // A copy, so the extra issue pushed below does not enter the collector's own list or the count
  // of issues.
  const issues = failures.ranges.slice(0, MOST_RANGES)
  const omittedRanges = failures.ranges.length - issues.length
  const sampleCount = times.length
  // Omitted ranges make the report fail even if they were only warnings, since this entry is
  // itself an error.
  if (omittedRanges)
    issues.push({
      code: 'reportIncomplete',
      severity: 'error',
      time: 0,
      startTime: 0,
      endTime: duration,
      objectIds: [],
      sampleCount,
      message: translateUi(CHECKS_INCOMPLETE),
    })
  // The first time is compared with itself and gives 0. Times of 0, 0.1 and 0.35 give 0.25.
  const maxStepSeconds = times.reduce(
    (most, time, index) => Math.max(most, time - (times[index - 1] ?? time)),
    0,
  )
  // issueCount adds up failing samples and not ranges, and includes the omitted ones: ranges of 3
  // samples and 1 sample count as 4.
  const checks = {
    passed: !issues.some(isError),
    issueCount: failures.ranges.reduce((sum, range) => sum + range.sampleCount, 0),
    issues,
    reportLimited: omittedRanges > 0,
    omittedRanges,
    detailRangeLimit: MOST_RANGES,
    requirements,
    coverage: { sampleCount, maxStepSeconds, includesAllKeyframes: true, continuousCollisionProof: false },
    limitation: LIMITATION,
  }
  const subjectVisibility = [...visibility.values()]
  return {
    checks,
    summary: {
      name,
      duration,
      sampleCount,
      maxStepSeconds,
      sampledFailureRanges: issues,
      subjectVisibility,
      samples,
      checks,
    },
    frames,
  }
}

/**
 * Keeps the ranges still open after the latest sample apart from the full list. An issue at 0 and
 * 0.1, gone at 0.2 and back at 0.3, gives two ranges: 0 to 0.1 with two samples, and 0.3 alone.
 */
function createFailureRanges() {
  const ranges: FailureRange[] = []
  let lasting = new Map<string, FailureRange>()
  return {
    ranges,
    /** Takes the issues of the next sample, and gives the ranges that begin with it. */
    note(time: number, issues: InspectionIssue[]) {
      const [before, known] = [lasting, ranges.length]
      // Starting anew drops each range that this sample does not continue, so an issue that
      // returns later opens another one.
      lasting = new Map()
      for (const issue of issues) {
        // The message is not part of the key, so a range keeps the wording of its first sample.
        const key = JSON.stringify([issue.code, issue.objectIds, issue.severity])
        const range = before.get(key) ?? { ...issue, startTime: time, endTime: time, sampleCount: 0 }
        // A count of 0 marks a range made just now, which alone is added to the list; the same
        // step counts this sample.
        if (!range.sampleCount++) ranges.push(range)
        range.endTime = time
        lasting.set(key, range)
      }
      return ranges.slice(known)
    },
  }
}

/**
 * Starts from the best case, 1 in frame and 0 occluded, so each sample can only make it worse. An
 * occlusion of null counts as 0, and unknownSamples tells when that was for lack of a measurement.
 */
const tally = (
  { objectId, inFrame = 0, visibility }: SampleEntry,
  before?: SubjectVisibility,
): SubjectVisibility => ({
  objectId,
  checkedSamples: (before?.checkedSamples ?? 0) + 1,
  minInFrame: Math.min(before?.minInFrame ?? 1, inFrame),
  maxOccludedFraction: Math.max(before?.maxOccludedFraction ?? 0, visibility?.occludedFraction ?? 0),
  unknownSamples: (before?.unknownSamples ?? 0) + Number(visibility?.status === 'unknown'),
})
