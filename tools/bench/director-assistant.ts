/*
 * Checks that the cost of editing a draft and of inspecting a trajectory grows about as fast as
 * its input. Each row sets a large case against one a tenth its size, so a ratio near 10 is linear
 * growth and the limit of 12 leaves a little room. `stageOf` supplies the scenes and plans for
 * both kinds of measurement.
 */
import { libraryBox } from '#director-document/library/templates'
import { vector } from '#director-document/math/vectors'
import { newCameraPlan } from '#director-document/plans/plan-list'
import { emptyDirectorDocument } from '#director-document/schema/document'
import { createDocumentDraft } from '#renderer/director/drafts/document-draft'
import { openDirectorDesk } from '#tests/support/director-desk'
import { fastest, type Comparison } from './comparison.ts'

/** How the assistant's drafts and inspections grow with their work. */
export async function compareDirectorAssistant(): Promise<Comparison[]> {
  const patching = [await patchTime(200), await patchTime(20)]
  await using desk = await openDirectorDesk()

  async function inspectionTime(objects: number, duration: number) {
    // Each combination gets a stage of its own; the duration is multiplied so that the id has no
    // decimal point: `stage-10-4`, `stage-10-49`.
    const nodeId = `stage-${objects}-${duration * 10}`
    const { scene, plan } = stageOf(objects, duration)
    // The plan's id is replaced by a fixed one, which `selectedPlanId` must match.
    await desk.beginStage(nodeId, { version: 1, scene, plans: [{ ...plan, id: 'plan' }] }, nodeId, {
      selectedPlanId: 'plan',
    })
    // Both ends are sampled: 0.4 at steps of 0.1 gives 5 samples, 4.9 gives 50.
    const args = { interval: 0.1, requirements: { subjectObjectIds: [scene.objectList[0]!.halvixId] } }
    return fastest(
      () => desk.conversation()('nodeTools', { nodeId, name: 'node:inspectDirectorTrajectory', args }),
      3,
    )
  }
  // Baseline of both trajectory rows, which raise either the samples or the objects and leave the
  // other as it is.
  const small = await inspectionTime(10, 0.4)
  const row = (name: string, ours: number, bare: number) => ({
    name,
    unit: 'ms',
    ours,
    bare,
    goal: 'at most 12',
  })
  return [
    row('A patch on 200 animated objects, against 20', patching[0]!, patching[1]!),
    row('A trajectory of 50 samples, against 5', await inspectionTime(10, 4.9), small),
    row('Samples of 100 objects, against 10', await inspectionTime(100, 0.4), small),
  ]
}

function stageOf(objects: number, duration: number) {
  const { scene } = emptyDirectorDocument()
  // Rows of ten, one unit apart: object 23 is given [3, 0.25, 2].
  scene.objectList = Array.from({ length: objects }, (_, n) =>
    libraryBox('Box', [n % 10, 0.25, Math.floor(n / 10)], [0.5, 0.5, 0.5]),
  )
  return { scene, plan: newCameraPlan(scene.sceneConfig, 'Plan', duration) }
}

/** 200 objects make a draft of about 450 KB. */
function patchTime(objects: number) {
  const { scene, plan } = stageOf(objects, 9)
  // Thirds have many digits when written out, which makes the draft large.
  const long = vector(1 / 3, 2 / 3, 0.5)
  // Ten frames at times 0 to 9, which fill the plan's duration of 9.
  const frames = Array.from({ length: 10 }, (_, time) => ({
    time,
    position: long,
    rotation: long,
    scale: long,
  }))
  plan.tracks = scene.objectList.map(({ halvixId }) => ({ objectId: halvixId, frames }))
  const draft = createDocumentDraft({ scene, plan })
  // Changes one short name and no track, so whatever time grows with the objects comes from the
  // size of the draft and not from the edit.
  const rename = () => draft.edit([{ section: 'plan', op: 'replace', path: ['name'], value: 'New' }])
  return fastest(rename, 50) // the first ones run before the engine has compiled them
}
