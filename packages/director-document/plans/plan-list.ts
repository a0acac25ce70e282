/*
 * Creates, renames, copies, removes and edits the animation plans of a scene, and returns new
 * values instead of altering the list it is given. Names for plans pass through `uniquePlanName`,
 * which numbers a wanted name that is taken. The functions for new plans return just the plan and
 * leave adding it to the caller. An edit without effect returns the same array, so callers can
 * tell by identity that nothing changed.
 */
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { sameJson } from '#contracts/json'
import { copyJson, firstFreeName, withSuffix, type Translate } from '#director-document/records'
import {
  easingNames,
  viewOf,
  type CameraAnchor,
  type CameraView,
  type Easing,
} from '#director-document/schema/camera'
import {
  animationOf,
  animationPlanSchema,
  LONGEST_PLAN_NAME,
  type AnimationPlan,
  type StoredPlan,
} from '#director-document/schema/plan'
import type { DirectorScene } from '#director-document/schema/scene'
import { planManageSchema, type PlanManageRequest, type TimelineOperation } from './requests.ts'
import { applyTimelineOperations } from './timeline-operations.ts'

type Named = { name: string }
/**
 * `plan` is the one renamed or copied, and is absent after a removal. `changed` is false only for
 * a rename that ends in the name the plan already had.
 */
export type PlanListResult = {
  plans: StoredPlan[]
  selectedPlanId: string
  changed: boolean
  plan?: StoredPlan
}

/**
 * Trims and cuts the name first, and a blank one gets the default. The suffix has to fit within
 * the limit too, so a long name loses its end to make room.
 */
export function uniquePlanName(plans: Named[], wanted: string, translate: Translate) {
  const base = wanted.trim().slice(0, LONGEST_PLAN_NAME) || translate('动画方案')
  return firstFreeName(
    plans.map(({ name }) => name),
    n => (n > 1 ? withSuffix(base, ` · ${n}`, LONGEST_PLAN_NAME) : base),
  )
}

/** By id. Names that repeat are all numbered, and none looks like another's. */
export function uniqueDisplayNames(list: (Named & { id: string })[]) {
  const alike = Map.groupBy(list, ({ name }) => name)
  const shown = new Map<string, string>()
  for (const { id, name } of list) {
    const repeats = alike.get(name)!.length > 1
    // A candidate has to avoid the real names as well as those already given out. With A, A and A
    // · 1, the first becomes A · 2 and the second A · 3, as A · 1 belongs to the third.
    shown.set(id, repeats ? firstFreeName([...alike.keys(), ...shown.values()], n => `${name} · ${n}`) : name)
  }
  return shown
}

export function editPlanList(
  plans: StoredPlan[],
  selectedPlanId: string,
  request: PlanManageRequest,
  translate: Translate,
  makeId: () => string = () => crypto.randomUUID(),
): PlanListResult {
  const { action, planId, name } = planManageSchema.parse(request)
  const index = plans.findIndex(({ id }) => id === planId)
  const original = plans[index]
  // An unknown id gives index −1, and so no plan, which ends here before the index is used to
  // replace anything.
  if (!original) throw failure('方案已不存在，请重新选择')
  // Leaves out the plan itself, or renaming it to its own name would number it.
  const others = plans.toSpliced(index, 1)

  if (action === 'remove')
    return { plans: others, selectedPlanId: selectedPlanId === planId ? '' : selectedPlanId, changed: true }
  if (action === 'rename') {
    const plan = { ...original, name: uniquePlanName(others, name!, translate) }
    const changed = plan.name !== original.name
    return { plans: changed ? plans.with(index, plan) : plans, selectedPlanId, changed, plan }
  }
  const wanted = name ?? withSuffix(original.name, ` · ${translate('副本')}`, LONGEST_PLAN_NAME)
  // The copied fields come first so that id, source and name override them. The name is checked
  // against all plans, the original included.
  const plan: StoredPlan = {
    ...copyJson(original),
    id: makeId(),
    source: 'manual',
    name: uniquePlanName(plans, wanted, translate),
  }
  if (plans.some(({ id }) => id === plan.id)) throw failure('方案 ID 不能重复')
  return { plans: [...plans, plan], selectedPlanId: plan.id, changed: true, plan }
}

/** A plan in which nothing moves yet. */
export const newCameraPlan = (view: CameraView, name: string, duration = 4): AnimationPlan =>
  animationPlanSchema.parse({
    name,
    duration,
    tracks: [],
    cameraFrames: [{ time: 0, view: viewOf(view), easing: 'smooth' }],
  })

export function newManualPlan(
  plans: StoredPlan[],
  { id, view, name, duration }: { id: string; view: CameraView; name?: string; duration?: number },
  translate: Translate,
): StoredPlan {
  // The number is only a proposal. After a removal it may be in use, and `uniquePlanName` then
  // adds a suffix.
  const free = uniquePlanName(plans, name ?? translate(msg`手动动画 ${plans.length + 1}`), translate)
  return {
    ...newCameraPlan(view, free, duration),
    id,
    instruction: translate('手动关键帧编辑'),
    source: 'manual',
  }
}

/**
 * The camera visits the anchors in their order, at even times. A move ends as it comes to the last one; with cuts, that one
 * is seen for as long as the others.
 */
export function newAnchorMotion(
  plans: StoredPlan[],
  {
    id,
    anchors,
    duration,
    easing,
  }: { id: string; anchors: CameraAnchor[]; duration: number; easing: Easing },
  translate: Translate,
): StoredPlan {
  // With a single anchor a move would have 0 steps, and its only frame would land at the end
  // instead of at 0.
  if (anchors.length < 2) throw failure('请先记录至少两个机位')
  // Three anchors in 3 seconds: a move has 2 steps and frames at 0, 1.5 and 3; cuts have 3 steps
  // and frames at 0, 1 and 2. The last frame of a move takes the duration itself, so rounding
  // cannot put it past the end.
  const steps = easing === 'cut' ? anchors.length : anchors.length - 1
  const plan = animationPlanSchema.parse({
    name: uniquePlanName(plans, translate(msg`机位运镜 ${plans.length + 1}`), translate),
    duration,
    tracks: [],
    cameraFrames: anchors.map((anchor, index) => ({
      time: index === steps ? duration : (index * duration) / steps,
      view: viewOf(anchor),
      easing,
    })),
  })
  const instruction = translate(
    msg`${anchors.length} 个机位 · ${duration} 秒 · ${translate(easingNames[easing])}`,
  )
  return { ...plan, id, instruction, source: 'camera' }
}

/** The list with one plan edited; the same list when the operations change nothing. */
export function editStoredPlan(
  { scene, plans }: { scene: DirectorScene; plans: StoredPlan[] },
  planId: string | undefined,
  operations: TimelineOperation[],
  translate: Translate,
) {
  const index = plans.findIndex(({ id }) => id === planId)
  const plan = plans[index]
  if (!plan) throw failure('请先选择动画方案')
  const others = plans.toSpliced(index, 1)
  // Renames are made unique before they are applied, as the timeline operations get no list of the
  // other plans.
  const batch = operations.map(operation =>
    operation.action === 'rename'
      ? { ...operation, name: uniquePlanName(others, operation.name, translate) }
      : operation,
  )
  const edited = applyTimelineOperations(scene, plan, batch)
  // Compared by content, since the edited plan may be a new object with equal values. A real edit
  // marks the plan as manual, whatever its source was.
  return sameJson(edited, animationOf(plan))
    ? plans
    : plans.with(index, { ...plan, ...edited, source: 'manual' })
}
