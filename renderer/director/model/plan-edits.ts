/*
 * Creates, edits, copies and removes the plans of a director document. Each operation builds a
 * function from the current document to a new list of plans and passes it to one shared commit,
 * which also sets the selected plan. New ids are made before the commit, so the same id can go
 * into the plan and into the selection. When a new or copied plan has been saved, the editor, if
 * one is open, is sent back to time zero.
 */
import { nextTick } from 'vue'
import { failure } from '#contracts/errors'
import {
  editPlanList,
  editStoredPlan,
  newAnchorMotion,
  newManualPlan,
} from '#director-document/plans/plan-list'
import {
  planEditSchema,
  planManageSchema,
  type PlanEditRequest,
  type PlanManageRequest,
} from '#director-document/plans/requests'
import type { CameraView, Easing } from '#director-document/schema/camera'
import type { DirectorDocument } from '#director-document/schema/document'
import type { StoredPlan } from '#director-document/schema/plan'
import { translateUi } from '#renderer/i18n'
import type { DirectorState } from './director-state.ts'

/** What plans need of the editor, while it is open. */
export type PlanEditor = {
  getContext(): Record<'recordingCameraView' | 'selectedAnchor' | 'view', CameraView | null>
  seekTime(time: number): void
}

/** With `byTool`, an edit that isn't made fails in place of answering false. */
export function planEdits(
  { data, store, commitDirectorEdit, ownView }: DirectorState,
  editor: () => PlanEditor | undefined,
) {
  // Answers with what commitDirectorEdit gives back. An error it hands to onFailure is kept, so
  // that a caller who passed toolFailure gets the real cause thrown, and that text only when no
  // cause was handed over.
  async function commitPlans(
    change: (document: DirectorDocument) => StoredPlan[],
    selectedPlanId?: string,
    toolFailure?: string,
  ) {
    let cause: unknown
    const onFailure = (error: unknown) => (cause = error)
    const made = await commitDirectorEdit(document => ({ ...document, plans: change(document) }), {
      selectedPlanId,
      onFailure,
    })
    if (!made && toolFailure) throw cause ?? failure(toolFailure)
    return made
  }

  // Waits for Vue's next tick, so that the editor has been updated with the newly selected plan
  // before it seeks. Without an open editor nothing happens.
  const rewind = () => void nextTick(() => editor()?.seekTime(0))

  // Takes the first view there is: the one being recorded, then the selected anchor, then what the
  // editor shows, and the stage's own view when the editor is closed or has none.
  async function startingView() {
    const context = editor()?.getContext()
    return context?.recordingCameraView ?? context?.selectedAnchor ?? context?.view ?? ownView()
  }

  return {
    async createMotion(duration: number, easing: Easing) {
      const [id, anchors] = [crypto.randomUUID(), store.anchors.value]
      const saved = await commitPlans(
        ({ plans }) => [...plans, newAnchorMotion(plans, { id, anchors, duration, easing }, translateUi)],
        id,
      )
      return saved ? { saved, planId: id, duration, cameraCount: anchors.length } : { saved }
    },

    async editTimeline(request: PlanEditRequest, byTool = false) {
      // A request that doesn't fit the schema throws here, with or without byTool. Without a
      // planId, the selected plan is meant.
      const { name, duration, operations, planId = data.selectedPlanId } = planEditSchema.parse(request)
      // The presence of operations decides the case: with them an existing plan is edited, without
      // them a new manual plan is made under a fresh id. The view is fetched in the second case
      // alone, and change branches on it.
      const id = operations ? planId : crypto.randomUUID()
      const view = operations ? undefined : await startingView()
      const change = (document: DirectorDocument) =>
        view
          ? [...document.plans, newManualPlan(document.plans, { id: id!, view, name, duration }, translateUi)]
          : editStoredPlan(document, id, operations!, translateUi)
      const made = await commitPlans(change, id, byTool ? '时间轴修改失败，原方案已保留' : undefined)
      if (made && !operations) rewind()
      return made
    },

    async managePlan(request: PlanManageRequest, byTool = false) {
      const { action, planId } = planManageSchema.parse(request)
      const copyId = crypto.randomUUID()
      // What is left after a removal. With plans a, b and c, removing the selected b selects c,
      // the last of the others. Removing a plan that isn't selected passes undefined as the
      // selection.
      const others = store.plans.value.filter(({ id }) => id !== planId)
      // agents are told that the base scene comes back
      const next = (!byTool && others.at(-1)?.id) || ''
      const selection =
        action === 'copy' ? copyId : action === 'remove' && planId === data.selectedPlanId ? next : undefined
      // The id is handed in as a generator, so the copy carries the id that selection already
      // names.
      const change = ({ plans }: DirectorDocument) =>
        editPlanList(plans, planId, request, translateUi, () => copyId).plans
      const made = await commitPlans(change, selection, byTool ? '方案管理失败，原内容已保留' : undefined)
      if (made && action === 'copy') rewind()
      return made
    },
  }
}
