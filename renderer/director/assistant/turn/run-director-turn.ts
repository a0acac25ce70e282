/*
 * Runs one model turn on private drafts of the document, the cameras and the stage, then returns
 * their final state with flags for what changed. Tool calls pass through one queue into `call`,
 * which executes the tool, keeps the shown place and the framings steady, informs the review, and
 * puts all three drafts back if anything throws. After the model ends, an edited turn is returned
 * only when the review has no objection. Giving up puts the drafts back to their start and leaves
 * the turn with little more than reading tools.
 */
import { z } from 'zod'
import { failure } from '#contracts/errors'
import { createQueue } from '#contracts/in-turn'
import type { JsonRecord } from '#contracts/json'
import { withShownPlace } from '#director-document/camera/own-view'
import { resolveCameraSnapshots } from '#director-document/camera/tracking'
import { reasonSchema } from '#director-document/schema/activity'
import type { AnimationPlan } from '#director-document/schema/plan'
import { findObject, type DirectorScene } from '#director-document/schema/scene'
import { aspectOf } from '#director-document/schema/stage'
import { createCameraDraft } from '#renderer/director/drafts/camera-draft'
import { createDocumentDraft, type DetachViews } from '#renderer/director/drafts/document-draft'
import { documentTools } from '#renderer/director/drafts/document-tools'
import { draftTool, jsonSchemaOf, type DraftTool } from '#renderer/director/drafts/draft-tool'
import { createStageDraft } from '#renderer/director/drafts/stage-draft'
import {
  LIMITATION_CHOICES,
  toolDescriptions,
  turnNotes,
} from '#renderer/director/assistant/texts/tool-descriptions'
import { translateUi } from '#renderer/i18n'
import { createReview } from './review.ts'
import { DirectorTurnError, type DirectorToolEvent, type DirectorTurnRequest } from './turn-types.ts'

/**
 * Derived from the function itself, so a field added to the returned object shows up here without
 * a second edit.
 */
export type DirectorTurnResult = Awaited<ReturnType<typeof runDirectorTurn>>

/**
 * Compared with error messages by exact equality in `isUnfinished`, so this wording works as a key
 * and not just as text for the user.
 */
const UNFINISHED = '操作未完成，请重试。'
/**
 * `read` and `get` match as prefixes, the other two only as whole names: `readAnything` passes,
 * `inspectDocumentAgain` does not.
 */
const AFTER_GIVING_UP = /^(read|get|inspectDocument$|reportDirectorLimitation$)/

/** Lets a model work on private drafts. They come back changed only if their last state was looked at, and passed. */
export async function runDirectorTurn(request: DirectorTurnRequest) {
  const { mode, services } = request
  request.signal.throwIfAborted()
  // Evaluated at each use, because a stage tool may have changed the draft since the last call.
  // `stage` is declared below, so nothing may call this before that line has run.
  const look = () => request.lookOf(stage.state.stage)
  const document = createDocumentDraft(request)
  const stage = createStageDraft(request.stage, mode === 'scene')
  const view = request.editorView ?? (await services.resolveOwnView(request.scene, look(), request.signal))
  const cameras = createCameraDraft(request.anchors, {
    view,
    selectedAnchorId: request.selectedAnchorId,
    editable: mode === 'scene',
    // The draft gets functions instead of values, so it sees the aspect and the scene as earlier
    // tool calls, or an undo, have left them.
    aspect: () => aspectOf(stage.state.stage.aspectRatio),
    scene: () => document.state.scene,
    resolveView: async (view, signal) =>
      (await services.resolveViews(document.state.scene, [{ view, time: 0 }], look(), signal))[0]!,
  })
  const review = createReview({ document, cameras, stage }, request)

  /** Gives the way back to the drafts as they are now. */
  function checkpoint() {
    // Only references to the states are held. The way back therefore works as long as drafts
    // replace `state` and never alter the held object in place.
    const states = [document, cameras, stage].map(draft => [draft, draft.state] as const)
    return () => states.forEach(([draft, state]) => Object.assign(draft, { state }))
  }
  const startOver = checkpoint()
  let limitation: string | undefined

  const tools = [
    ...documentTools(document, {
      time: request.currentTime ?? 0,
      view,
      planCameraMove: ({ scene, plan }, move, signal) =>
        services.planCameraMove(scene, plan, move, look(), signal),
    }),
    ...cameras.tools,
    ...stage.tools,
    draftTool('reportDirectorLimitation', reasonSchema, ({ reason }) => {
      // The drafts return to the state taken before the first tool ran, and the review drops what
      // it followed, so edits that no longer exist cannot count against the turn.
      startOver()
      review.forget()
      limitation = reason
      return { abandoned: true, originalScenePreserved: true, reason, choices: LIMITATION_CHOICES }
    }),
    ...review.tools,
  ]

  /** Cameras that were bound to a deleted object stay where they were. */
  async function keepFramings(before: DirectorScene, plan: AnimationPlan | undefined, signal: AbortSignal) {
    const { scene } = document.state
    // Leaves early when the scene object is the same, or when each earlier object can still be
    // found. With A and B before and only A after, it goes on.
    if (scene === before || before.objectList.every(({ halvixId }) => findObject(scene, halvixId)))
      return undefined
    // Views are resolved in the scene and plan from before the call, since the deleted object that
    // a camera was bound to exists only there.
    const detach: DetachViews = requests =>
      resolveCameraSnapshots(before, scene, requests, bound =>
        services.resolveViews(
          before,
          bound.map(({ view, time }) => ({ view, time, plan })),
          look(),
          signal,
        ),
      )
    // Bindings of the camera draft and views in the document are counted together: 2 and 1 give 3.
    // A total of 0 yields `false`, which adds nothing when spread into the result.
    const { detachedBindings, anchorIds } = await cameras.reconcileTargets(detach)
    const total = detachedBindings + (await document.reconcileCameraViews(detach))
    return (
      total > 0 && {
        detachedCameraBindings: total,
        detachedAnchorIds: anchorIds,
        sharedSceneEffects: turnNotes.sharedScene,
      }
    )
  }

  // Commits only if `withShownPlace` hands back a different scene object; an identical one means
  // there is nothing to store, and the draft stays untouched.
  async function keepPlace(before: DirectorScene, signal: AbortSignal) {
    const { scene } = document.state
    const shown = await withShownPlace(before, scene, unchosen =>
      services.resolveOwnView(unchosen, look(), signal),
    )
    if (shown !== scene) document.commit({ scene: shown })
  }

  // Treats a tool call as one unit: the tool's own edits and the follow-up edits to place and
  // framings either all stay or are all undone.
  async function call({ name, execute }: DraftTool, args: JsonRecord, signal: AbortSignal) {
    // Taken before the tool runs, as the scene and the plan may be replaced by it and the
    // follow-up steps compare against the old ones.
    const [undo, scene, plan] = [checkpoint(), document.state.scene, document.playable()]
    const [id, startedAt] = [crypto.randomUUID(), Date.now()]
    // Reads the drafts at the moment of telling. The duration is present only with an outcome, and
    // a clock set back during the call gives 0 instead of a negative number.
    const tell = (type: DirectorToolEvent['type'], outcome?: Partial<DirectorToolEvent>) =>
      request.onTool?.({
        type,
        id,
        name,
        args,
        startedAt,
        ...(outcome && { durationMs: Math.max(0, Date.now() - startedAt), ...outcome }),
        scene: document.state.scene,
        anchors: cameras.state.anchors,
        selectedAnchorId: cameras.selectedAnchorId(),
      })
    // Comes before the check for an abandoned turn, so a refused call also reports a start and an
    // end with its error.
    tell('start')
    try {
      if (limitation && !AFTER_GIVING_UP.test(name))
        throw failure(
          'This turn was abandoned and the original scene is preserved. Start a new request to make further changes.',
        )
      const own = await execute(args, signal)
      if (!limitation) await keepPlace(scene, signal)
      const effects = !limitation && (await keepFramings(scene, plan, signal))
      // A call cancelled while its views were being resolved must fail here, before the review
      // hears of it, so that its edits are undone.
      signal.throwIfAborted()
      review.follow(name, own)
      const result = { ...own, ...effects, ...(!limitation && review.pendingNotes()) }
      tell('end', { result })
      return result
    } catch (error) {
      // Undo comes first, so the end event already carries the restored scene and anchors.
      undo()
      tell('end', { error, interrupted: signal.aborted })
      throw error instanceof z.ZodError ? new Error(z.prettifyError(error)) : error
    }
  }

  // Calls must not overlap. If A took its checkpoint, B then committed and A failed, A's undo
  // would wipe out B's change as well.
  const inOrder = createQueue()
  const descriptions = toolDescriptions(mode)
  const { text } = await request
    .runModel(
      tools.map(tool => ({
        name: tool.name,
        description: descriptions[tool.name],
        parameters: jsonSchemaOf(tool.schema),
        // Either signal stops the call: the one of the whole turn or the one the model run passes
        // for this tool.
        execute: (args, signal) => inOrder(() => call(tool, args, AbortSignal.any([request.signal, signal]))),
      })),
      { ...document.summary(), cameras: cameras.summary(), stage: request.stage },
    )
    .catch((error: unknown) => {
      // the server ends a turn whose changes were never checked; the review can say what was missing
      const objection = isUnfinished(error) && review.edited() && review.objection()
      throw objection ? new DirectorTurnError(objection) : error
    })
  // Queued behind calls that are still waiting, so the drafts have settled before they are read
  // below, and a cancelled turn throws instead of returning.
  await inOrder(() => request.signal.throwIfAborted())

  // A turn without edits needs no passed review, so a plain answer to a question gets through.
  const readOnly = !review.edited()
  const objection = !readOnly && review.objection()
  if (objection) throw new DirectorTurnError(objection)
  const changes = {
    sceneChanged: document.sceneChanged(),
    planChanged: document.planChanged(),
    anchorsChanged: cameras.changed(),
    stageChanged: stage.changed(),
  }
  return {
    mode,
    limitation,
    readOnly,
    ...changes,
    changed: Object.values(changes).includes(true),
    incomplete: limitation !== undefined,
    inspected: !limitation && review.inspected(),
    summary: text.trim() || (limitation ?? ''),
    scene: document.state.scene,
    plan: mode === 'animation' && !readOnly ? document.finishedPlan() : undefined,
    selectedObjectIds: document.selected(),
    anchors: cameras.state.anchors,
    selectedAnchorId: cameras.selectedAnchorId(),
    stage: stage.state.stage,
  }
}

const isUnfinished = (error: unknown) =>
  error instanceof Error && [UNFINISHED, translateUi(UNFINISHED)].includes(error.message)
