// i18n-ignore-file: models read this
import { z } from 'zod'
import { failure } from '#contracts/errors'
import { distance, roundTo } from '#director-document/math/vectors'
import type { AnimationPlan } from '#director-document/schema/plan'
import type { DirectorScene } from '#director-document/schema/scene'
import { withOffscreenStage } from '#renderer/director/stage/offscreen'
import { buildPlanAnimation } from '#renderer/director/stage/plan-player'
import type { DirectorStage, StageLook } from '#renderer/director/stage/stage-types'
import { directorInspectionIssues, type DirectorRequirements } from './checks.ts'
import { collisionsBefore, type StagedScene } from './edit-review.ts'
import {
  captureStageJpeg,
  frameOverviewCamera,
  setInspectionRaster,
  type InspectionFrame,
} from './pictures.ts'
import { inspectStageSample, type InspectionSample, type SampleEntry } from './sample.ts'

/**
 * Bounds the number of times only; whether they lie within the plan's duration is checked when
 * rendering. Unknown keys are refused.
 */
export const keyframeInspectionSchema = z.strictObject({
  timestamps: z.array(z.number().min(0)).min(1).max(4),
  view: z.enum(['camera', 'top', 'front', 'side']).optional(),
  annotate: z.boolean().optional(),
})
export type KeyframeInspection = z.infer<typeof keyframeInspectionSchema> & {
  requirements?: DirectorRequirements
  /** The stage before the edit that is looked at. */
  before?: StagedScene
}
export type InspectionReport = Awaited<ReturnType<typeof renderInspectionKeyframes>>

const LIMITATION =
  '这是当前场景在指定时间的实际渲染；需与参考画面比较，不代表已验证动作一致。screenLabel 对应图中编号，screenBounds 为画面左上角原点的归一化范围。inFrame 仅为包围盒入画比例；visibility 用同一镜头的物体编号与深度遮罩计算回看分辨率下的遮挡像素比例，明确标注抗锯齿边缘和透明材质的覆盖限制。joints 使用真实关节世界坐标，contacts 分开报告关节枢轴距离和手脚子树实际三角面之间的表面距离，以 5 毫米公差标记接触，并报告穿插。intersections 使用三角面 BVH 和封闭体内外校验，并标明开放曲面等覆盖限制；detectedDepth 是检测到的侵入深度下界。'

/** How things were measured: the first to bear such a note speaks for all others. */
const NOTES = ['limitation', 'method', 'contactCoverage']

/** A model pays for each word and digit; those beyond a thousandth of a millimetre are only how computers count. */
function withoutNoise(sample: InspectionSample): InspectionSample {
  // Made anew for each sample, so that every sample carries a note's text once.
  const said = new Set<unknown>()
  // The round trip leaves the measured sample untouched and gives a copy to change. Returning
  // undefined from the reviver removes the key.
  return JSON.parse(JSON.stringify(sample), (key, value: unknown) => {
    // 1.23456789 becomes 1.234568, while `time` keeps all its digits.
    if (typeof value === 'number' && key !== 'time') return roundTo(value, 6)
    if (!NOTES.includes(key)) return value
    return said.has(value) ? undefined : (said.add(value), value)
  })
}

/** In full, 190 objects are 300 KB for a model to read. */
const MOST_IN_FULL = 24

/** In full whoever is asked for, people and what is near; of the rest what and where it is, and if it is seen. */
function inFewerWords(sample: InspectionSample, asked: string[] = []): InspectionSample {
  const { position: eye } = sample.camera
  // An object without a position counts as farthest away, so it is among the first to be shortened
  // within its rank.
  const far = ({ position }: SampleEntry) => (position ? distance(position, eye) : Infinity)
  const rank = ({ objectId, type }: SampleEntry) =>
    asked.includes(objectId) ? 0 : type === 'mannequin' ? 1 : 2
  // Rank decides first, then the distance from the camera. Of 30 objects with 2 asked for and 3
  // other people, the 19 nearest of the rest stay in full and 6 are shortened.
  const ranked = sample.objects.toSorted((a, b) => rank(a) - rank(b) || far(a) - far(b))
  const inFull = new Set(ranked.slice(0, MOST_IN_FULL))
  // Goes through the original list, so the order of the objects doesn't change.
  const objects = sample.objects.map(entry => {
    if (inFull.has(entry)) return entry
    const { objectId, name, type, available, position, visible, inFrame, pixelVisible, screenLabel } = entry
    return { objectId, name, type, available, position, visible, inFrame, pixelVisible, screenLabel }
  })
  return { ...sample, objects }
}

/** Draws, measures and judges up to four moments. */
export async function renderInspectionKeyframes(
  scene: DirectorScene,
  plan: AnimationPlan | undefined,
  { timestamps: times, view = 'camera', annotate = true, requirements, before }: KeyframeInspection,
  look: StageLook,
  signal?: AbortSignal,
) {
  // Without a plan the duration is 0, which leaves 0 as the only valid time.
  const duration = plan?.duration ?? 0
  // NaN fails these comparisons as well and is refused.
  if (!times.length || times.length > 4 || !times.every(time => time >= 0 && time <= duration))
    throw failure(plan ? '请选择动画时长内的 1–4 个时间点' : '静态场景请使用 timestamps: [0]')
  // Finished before the new stage is set up. Without `before`, nothing is known and every
  // collision is judged as new.
  const known = before && (await collisionsBefore({ scene, plan }, before, look, signal))
  const samples: InspectionSample[] = []
  const frames: InspectionFrame[] = []

  async function inspect(stage: DirectorStage) {
    const player = plan && buildPlanAnimation(stage, plan)
    setInspectionRaster(stage)
    for (const time of times) {
      signal?.throwIfAborted()
      // Time and camera come first, then an overview replaces the plan's camera if one was asked
      // for. Both must precede measuring and drawing, so that numbers and picture show the same
      // moment.
      player?.setTimeAndCamera(time)
      if (view !== 'camera') frameOverviewCamera(stage, view)
      const sample = await inspectStageSample(stage, scene, time, { settings: look.settings, signal })
      samples.push(sample)
      // Needs the finished sample, which is handed over together with the wish for annotations.
      frames.push(captureStageJpeg(stage, sample, annotate))
    }
  }
  await withOffscreenStage(scene, look, inspect, signal)

  // The checks read the samples in full; only the summary gets the shortened and rounded copies.
  return {
    checks: directorInspectionIssues(samples, requirements, known),
    summary: {
      name: plan?.name ?? '静态场景',
      duration,
      objects: scene.objectList.length,
      times,
      samples: samples.map(sample => withoutNoise(inFewerWords(sample, requirements?.subjectObjectIds))),
      view,
      annotated: annotate,
      limitation: LIMITATION,
    },
    frames,
  }
}
