/*
 * Judges measured samples against requirements and words each breach as a translated issue with a
 * severity. `directorInspectionIssues` parses the requirements once, runs `issuesOf` on each
 * sample and passes when no issue is an error, so warnings alone don't fail it. Collisions known
 * from before an edit can lower an error to a warning. `withFirstError` and
 * `InspectionFailedError` put the resulting verdict into a message.
 */
import type { z } from 'zod'
import { type Message, msg } from '#contracts/i18n/message'
import { roundTo } from '#director-document/math/vectors'
import { inspectionOptionsSchema, type InspectionRequirements } from '#director-document/schema/activity'
import { translateUi } from '#renderer/i18n'
import type { InspectionSample, SampleEntry } from './sample.ts'

export type DirectorRequirements = z.input<typeof inspectionOptionsSchema>
export type InspectionIssue = {
  code: string
  objectIds: string[]
  message: string
  severity: 'error' | 'warning'
  time: number
}
/** What the checks of frames and of trajectories have in common. */
export type Verdict = { passed: boolean; issues: InspectionIssue[] }

/** What an edit has found and left as it was. */
export type KnownCollisions = { depthOf(objectIds: string[]): number; holdsCamera(objectId: string): boolean }

/** In metres. */
const HARMLESS_DEPTH = 0.02

export const CHECKS_FAILED = '画面检查仍未通过，本轮修改未保存。可调整要求、手动修改或更换文本模型'
export const CHECKS_INCOMPLETE = '无法完成当前画面的几何校验，请重新回看后再保存'

export const isError = ({ severity }: InspectionIssue) => severity === 'error'

/** A key, worded, and after it what was wrong first. */
export const withFirstError = (key: string, checks?: Verdict) =>
  `${translateUi(key)} ${checks?.issues.find(isError)?.message ?? ''}`.trim()

export class InspectionFailedError extends Error {
  checks: Verdict
  constructor(checks: Verdict) {
    super(withFirstError(CHECKS_FAILED, checks))
    this.checks = checks
  }
}

export function directorInspectionIssues(
  samples: InspectionSample[],
  wanted: DirectorRequirements = {},
  known?: KnownCollisions,
) {
  // Throws on requirements that don't fit the schema, before any sample is judged.
  const requirements = inspectionOptionsSchema.parse(wanted)
  const issues = samples.flatMap(sample => issuesOf(sample, requirements, known))
  return {
    passed: !issues.some(isError),
    issues,
    requirements,
    coverage: samples.map(({ time, analysisCoverage }) => ({ time, ...analysisCoverage })),
    limitation:
      'Checks cover the reported sample times. Triangle BVH checks cover surface crossings. Closed-volume parity also checks containment; open surfaces carry a restricted coverage flag. Intrusion depth is a detected lower bound, not a full minimum-translation solution. A ground-support bounding candidate is reported as a warning for visual review. So are a mannequin that sinks into what carries it, and collisions that an edit has found and not worsened.',
  }
}

function issuesOf(sample: InspectionSample, requirements: InspectionRequirements, known?: KnownCollisions) {
  const {
    subjectObjectIds = [],
    subjectSchedule = [],
    groundedObjectIds = [],
    maxOcclusion,
    expectedActorCount,
  } = requirements
  // Assemblies come last, so they win over an object with the same id.
  const entries = new Map([...sample.objects, ...sample.assemblies].map(entry => [entry.objectId, entry]))
  const name = (id: string) => entries.get(id)?.name || id
  const time = roundTo(sample.time, 3)
  const issues: InspectionIssue[] = []
  const report = (code: string, objectIds: string[], text: Message, serious = true) =>
    issues.push({
      code,
      objectIds,
      message: translateUi(text),
      severity: serious ? 'error' : 'warning',
      time,
    })

  // An entry applies to a sample within 0.00001 seconds of its time, so a scheduled time is judged
  // only if it was sampled.
  const scheduled = subjectSchedule.filter(entry => Math.abs(entry.time - sample.time) <= 1e-5)
  for (const id of new Set([...subjectObjectIds, ...scheduled.flatMap(({ objectIds }) => objectIds)])) {
    // An id without an entry has no `inFrame` and is therefore reported as out of frame. An
    // unknown visibility only warns, and a hidden share equal to the maximum still passes.
    const { inFrame, visibility } = entries.get(id) ?? {}
    const hidden = visibility?.occludedFraction ?? 0
    if (!inFrame || visibility?.status === 'outOfFrame')
      report('outOfFrame', [id], msg`物体“${name(id)}”在 ${time} 秒未入镜，请调整镜头或轨迹`)
    else if (visibility?.status === 'unknown')
      report(
        'visibilityUnknown',
        [id],
        msg`无法确认物体“${name(id)}”的遮挡比例，请结合实际画面检查材质`,
        false,
      )
    else if (hidden > maxOcclusion)
      report(
        'occluded',
        [id],
        msg`物体“${name(id)}”在 ${time} 秒被遮挡 ${Math.round(hidden * 100)}%，请升高机位或移开遮挡物`,
      )
  }
  // An error, unless the edit left both the camera and this object as they were.
  for (const id of sample.cameraInside)
    report(
      'cameraInside',
      [id],
      msg`镜头在 ${time} 秒穿入物体“${name(id)}”，请调整路径或距离`,
      !known?.holdsCamera(id),
    )
  for (const { objectIds, detectedDepth, carries } of sample.intersections.filter(
    ({ confirmed }) => confirmed,
  )) {
    const [one, other] = objectIds.map(name)
    // With a known depth of 0.05 the pair is an error only beyond 0.07; with nothing known, beyond
    // 0.02. If one carries the other, it stays a warning at any depth.
    report(
      'penetration',
      objectIds,
      msg`“${one!}”与“${other!}”在 ${time} 秒发生穿插，请调整位置或比例`,
      !carries && detectedDepth > HARMLESS_DEPTH + (known?.depthOf(objectIds) ?? 0),
    )
  }
  const actors = sample.objects.filter(({ type }) => type === 'mannequin').length
  if (expectedActorCount !== undefined && actors !== expectedActorCount)
    report('actorCount', [], msg`场景有 ${actors} 个人物，要求为 ${expectedActorCount} 个，请核对人物列表`)
  for (const id of groundedObjectIds) {
    const entry = entries.get(id)
    // Passes over entries without a measured gap and gaps of up to 5 cm.
    if (!entry?.groundGap || entry.groundGap <= 0.05) continue
    // Something that could carry it lowers the issue to a warning, because bounding boxes alone
    // don't prove support.
    const supported = sample.objects.some(other => couldSupport(other, entry))
    report(
      'groundGap',
      [id],
      msg`物体“${name(id)}”在 ${time} 秒离地 ${roundTo(entry.groundGap, 3)} 米，请核对支撑面`,
      !supported,
    )
  }
  return issues
}

function couldSupport({ objectId, bounds: below }: SampleEntry, { bounds: above, ...carried }: SampleEntry) {
  // Neither the object itself nor a member of the assembly can be what it stands on.
  if (!below || !above || objectId === carried.objectId || carried.objectIds?.includes(objectId)) return false
  const overlap = (axis: 'x' | 'z') =>
    below.min[axis] <= above.max[axis] && below.max[axis] >= above.min[axis]
  // The lower top may be up to 3 cm under the upper bottom, but not above the upper top. For a
  // bottom at 0.80, a table top at 0.78 counts and one at 0.76 doesn't.
  return below.max.y >= above.min.y - 0.03 && below.max.y <= above.max.y && overlap('x') && overlap('z')
}
