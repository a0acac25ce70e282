import { failure } from '#contracts/errors'
import { sameJson } from '#contracts/json'
import { withShownPlace } from '#director-document/camera/own-view'
import type { DirectorDocument } from '#director-document/schema/document'
import { animationOf, type AnimationPlan, type StoredPlan } from '#director-document/schema/plan'
import type { DirectorScene } from '#director-document/schema/scene'
import { createDocumentDraft } from '#renderer/director/drafts/document-draft'
import type { DocumentPatchOperation } from '#renderer/director/drafts/patch'
import { OVERTAKEN } from '#renderer/director/assistant/run/run-assistant'
import {
  InspectionFailedError,
  isError,
  type DirectorRequirements,
  type Verdict,
} from '#renderer/director/inspect/checks'
import { compareStaged, subjectsOfEdit } from '#renderer/director/inspect/edit-review'
import { renderInspectionKeyframes } from '#renderer/director/inspect/keyframes'
import { inspectTrajectory } from '#renderer/director/inspect/trajectory'
import type { Director } from '#renderer/director/model/use-director'
import { resolveOwnView } from '#renderer/director/stage/offscreen'
import { assertFree } from './director-tool.ts'

type Built = { plan: AnimationPlan; requirements: DirectorRequirements; receipt: object }

const REFUSED = { saved: false, valid: false, originalScenePreserved: true }

/** Saves a built plan over the selected one, or as a new one, if its whole path passes. */
export function commitCheckedPlan(
  director: Director,
  signal: AbortSignal,
  build: (scene: DirectorScene, plan: Partial<AnimationPlan>) => Built | Promise<Built>,
) {
  const { store, look } = director
  return director.whileBusy(async () => {
    const [base, selected, shown] = [store.modelDocument.value, store.selectedPlan.value, look.value]
    const { plan, requirements, receipt } = await build(base.scene, selected ? animationOf(selected) : {})
    const { checks } = await inspectTrajectory(
      base.scene,
      plan,
      { requirements, before: { scene: base.scene, plan: selected } },
      shown,
      signal,
    )
    if (!checks.passed) return { ...REFUSED, checks, ...receipt }
    const planId = selected?.id ?? crypto.randomUUID()
    await store.commit(
      document => {
        if (
          store.modelDocument.value !== base ||
          store.selectedPlan.value !== selected ||
          !sameJson(look.value, shown)
        )
          throw failure(OVERTAKEN, 409)
        return { ...document, plans: withPlan(document.plans, planId, plan) }
      },
      { selectedPlanId: planId, signal },
    )
    return { saved: true, planId, checks, ...receipt }
  }, signal)
}

/** Saves a batch of patches, if what it has changed passes. */
export async function commitPatches(
  director: Director,
  operations: DocumentPatchOperation[],
  requirements: DirectorRequirements | undefined,
  signal: AbortSignal,
) {
  const { store, look } = director
  const [base, selected] = [store.modelDocument.value, store.selectedPlan.value]
  const draft = createDocumentDraft({ scene: base.scene, plan: selected })
  const { applied, valid, issues } = draft.edit(operations)
  if (!valid && operations.some(({ section }) => section === 'plan'))
    return { applied, valid, issues, saved: false }

  const scene = await withShownPlace(base.scene, draft.state.scene, unchosen =>
    resolveOwnView(unchosen, look.value, signal),
  )
  const plan = draft.playable()
  const planId = plan && (selected?.id ?? crypto.randomUUID())
  const plans = plan ? withPlan(base.plans, planId!, plan) : base.plans
  let checks: Verdict | undefined
  async function validate(next: DirectorDocument, previous: DirectorDocument) {
    checks = await checkDirectorEdit(director, next, previous, planId, requirements, signal)
    if (checks?.passed === false) throw new InspectionFailedError(checks)
  }
  function mutate(): DirectorDocument {
    if (store.modelDocument.value !== base) throw failure(OVERTAKEN, 409)
    return { version: 1, scene, plans }
  }

  assertFree(director.editor.value) // finding the view has taken a while
  try {
    await director.whileBusy(() => store.commit(mutate, { selectedPlanId: planId, validate, signal }), signal)
  } catch (error) {
    if (!(error instanceof InspectionFailedError)) throw error
    return {
      applied: 0,
      ...REFUSED,
      checks: error.checks,
      issues: error.checks.issues.filter(isError).map(({ message }) => message),
    }
  }
  return {
    applied,
    valid: true,
    issues: [],
    saved: true,
    checks,
    planId: planId ?? null,
    planReady: plan !== undefined,
    sceneChanged: draft.sceneChanged(),
    objects: scene.objectList.length,
    plans: plans.length,
  }
}

export const withPlan = (plans: StoredPlan[], id: string, plan: AnimationPlan & Partial<StoredPlan>) =>
  plans.some(stored => stored.id === id)
    ? plans.map(stored => (stored.id === id ? { ...stored, ...plan } : stored))
    : [...plans, { ...plan, id }]

/** Nothing is looked at when nothing stands, moves or is filmed otherwise. */
async function checkDirectorEdit(
  { look }: Director,
  { scene, plans }: DirectorDocument,
  previous: DirectorDocument,
  planId: string | undefined,
  wanted: DirectorRequirements | undefined,
  signal: AbortSignal,
): Promise<Verdict | undefined> {
  const [plan, earlier] = [plans, previous.plans].map(list => list.find(({ id }) => id === planId))
  const [after, before] = [
    { scene, plan },
    { scene: previous.scene, plan: earlier },
  ]
  const { reframed, movesAsBefore } = compareStaged(after, before)
  const isSame = !reframed && scene.objectList.every(({ halvixId }) => movesAsBefore(halvixId))
  if (isSame && !wanted && plan?.duration === earlier?.duration) return undefined
  const requirements = {
    ...wanted,
    subjectObjectIds: wanted?.subjectObjectIds ?? subjectsOfEdit(after, before),
  }
  const { checks } = plan
    ? await inspectTrajectory(scene, plan, { requirements, before }, look.value, signal)
    : await renderInspectionKeyframes(
        scene,
        undefined,
        { timestamps: [0], requirements, before },
        look.value,
        signal,
      )
  return checks
}
