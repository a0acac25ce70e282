/*
 * Gives the model its tools for checking and decides whether the drafts of a turn may be saved.
 * The inspection tools have the drafts rendered and then write keys of the present state into one
 * shared record. The pending notes and the objection compare those keys with the state as it is
 * now, the former for the model and the latter for the user. An edit clears nothing: it raises a
 * revision, and the old keys stop matching. Requirements are part of the keys, so changing what
 * must be in the picture also makes a new look necessary.
 */
import { z } from 'zod'
import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import { asChosen } from '#director-document/camera/own-view'
import { membersOf } from '#director-document/edits/assemblies'
import { sampleObjectState } from '#director-document/plans/track-sampling'
import { inspectionOptionsSchema } from '#director-document/schema/activity'
import type { CameraAnchor } from '#director-document/schema/camera'
import type { AnimationPlan } from '#director-document/schema/plan'
import { isMannequin, type DirectorScene } from '#director-document/schema/scene'
import { draftTool } from '#renderer/director/drafts/draft-tool'
import { turnNotes } from '#renderer/director/assistant/texts/tool-descriptions'
import {
  CHECKS_FAILED,
  CHECKS_INCOMPLETE,
  isError,
  withFirstError,
  type DirectorRequirements,
  type Verdict,
} from '#renderer/director/inspect/checks'
import { compareStaged, subjectsOfEdit, type StagedScene } from '#renderer/director/inspect/edit-review'
import { keyframeInspectionSchema } from '#renderer/director/inspect/keyframes'
import { trajectoryInspectionSchema } from '#renderer/director/inspect/trajectory'
import type { CameraMovePlan } from '#renderer/director/motion/camera-move'
import { translateUi } from '#renderer/i18n'
import { DirectorTurnError, type DirectorTurnRequest, type Drafts } from './turn-types.ts'

/**
 * Keeps book of what the model has looked at. Each look is noted under a key of the state that it saw; it counts for as
 * long as the key is the same. The turn runs one tool at a time, so nothing changes during a look.
 */
export function createReview(
  { document, cameras, stage }: Drafts,
  { mode, services, lookOf }: DirectorTurnRequest,
) {
  let requirements: DirectorRequirements = {}
  // Counted apart from the drafts, because new requirements leave these untouched and still have
  // to outdate earlier looks.
  let requirementsRevision = 0
  // Turns true once the model has named requirements itself, and stays so for the rest of the
  // turn; from then on follow() no longer adjusts the subjects.
  let explicit = false
  // A function rather than a constant, since the maps and the set are filled in place and a fresh
  // start needs new ones. The map of anchors goes from camera id to key, the map of poses from
  // time in seconds to key.
  const nothingSeen = () => ({
    passedAt: '',
    lastView: undefined as { key: string; checks: Verdict } | undefined,
    trajectoryAt: '',
    trajectoryChecks: undefined as Verdict | undefined,
    anchors: new Map<string, string>(),
    poses: new Map<number, string>(),
    posedTimes: new Set<number>(),
  })
  // Replaced as a whole by forget(), so the functions below must read this variable at each call
  // and not keep the object.
  let seen = nothingSeen()
  // How often each set of errors has come up. forget() doesn't reset it, so a repeated failure is
  // still recognised afterwards.
  const failures = new Map<string, number>()

  // Document revision 3, stage revision 1 and no requirements yet give "3,1,0". Cameras are left
  // out here and added by stateKey, which makes "3,1,0,2" for camera revision 2.
  const sceneKey = () => [document.state.revision, stage.state.revision, requirementsRevision].join()
  const stateKey = () => `${sceneKey()},${cameras.state.revision}`
  // Holds the content of this one camera instead of the revision of all, so editing one camera
  // doesn't outdate the looks through the others.
  const anchorKey = (anchor: CameraAnchor) => sceneKey() + JSON.stringify(anchor)
  const actors = () => document.state.scene.objectList.filter(isMannequin)
  // Made from where the mannequins are at this time, so moving a chair or a far-off keyframe
  // doesn't outdate a look at a pose that stayed the same. Without a playable plan there is
  // nothing to sample, and the document revision stands in.
  function poseKey(time: number) {
    const plan = document.playable()
    const poses =
      plan && actors().map(({ halvixId }) => sampleObjectState(document.state.scene, plan, halvixId, time))
    return JSON.stringify([stage.state.revision, poses ?? document.state.revision])
  }

  const edited = () => document.state.revision > 0 || cameras.changed() || stage.changed()
  const inspected = () => seen.passedAt === stateKey()
  // Lighting or camera edits alone don't call for this check. Once it is due, though, they outdate
  // it, as the key covers them.
  const trajectoryPending = () =>
    mode === 'animation' &&
    (document.sceneChanged() || document.planChanged()) &&
    seen.trajectoryAt !== stateKey()
  const pendingAnchors = () =>
    cameras
      .changedAnchors()
      .filter(anchor => seen.anchors.get(anchor.id) !== anchorKey(anchor))
      .map(({ id }) => id)
  // A posed time no longer counts when no track has a frame at exactly that time. A look up to
  // 0.01 seconds away is enough: one at 2.005 covers a pose at 2, and its key is worked out again
  // for 2.005, the time that was seen.
  const pendingPoses = () =>
    [...seen.posedTimes]
      .filter(time =>
        document.state.plan.tracks?.some(({ frames }) => frames.some(frame => frame.time === time)),
      )
      .filter(
        time => ![...seen.poses].some(([at, key]) => Math.abs(at - time) <= 0.01 && key === poseKey(at)),
      )
      .sort((a, b) => a - b)

  // Leaves the plan out in scene mode, so that the comparison rests on the scene alone.
  const staged = ({ scene, plan }: StagedScene) => ({ scene, plan: mode === 'animation' ? plan : undefined })
  const before = staged(document.start)

  /** Unless subjects were named. With actors selected, a new framing is for them alone. */
  function inForce(): DirectorRequirements {
    // An empty list counts as named too, and then no subjects are derived from the edit.
    if (requirements.subjectObjectIds) return requirements
    const after = staged(document.state)
    const reframed =
      cameras.changed() ||
      compareStaged(after, before).reframed ||
      stage.state.stage.aspectRatio !== stage.start.stage.aspectRatio
    const selected = document.selected()
    // With only 'a' selected, a new camera makes 'a' a subject but not 'b'; with nothing selected
    // it holds for both.
    const isFramedAnew = (id: string) => reframed && (!selected.length || selected.includes(id))
    return { ...requirements, subjectObjectIds: subjectsOfEdit(after, before, isFramedAnew) }
  }

  function demand(wanted: DirectorRequirements) {
    requirements = wanted
    requirementsRevision++
  }

  function recoveryFrom({ passed, issues }: Verdict) {
    if (passed) return undefined
    // Warnings are left out, so a look with the same errors counts as a repeat even if its
    // warnings differ.
    const signature = JSON.stringify(
      issues.filter(isError).map(({ code, objectIds, time }) => [code, objectIds, time]),
    )
    // The first failure gives 1 and no advice; the same errors again give 2, and the advice to
    // change the method is added.
    const repeatedChecks = (failures.get(signature) ?? 0) + 1
    failures.set(signature, repeatedChecks)
    return (
      repeatedChecks > 1 && {
        recovery: {
          repeatedChecks,
          changeMethod: true,
          originalSceneSaved: false,
          instruction: turnNotes.recovery,
        },
      }
    )
  }

  // Requirements may hold the id of a whole asset as well as of a single object, so this asks for
  // members instead of comparing ids.
  const exists = (id: string) => membersOf(document.state.scene.objectList, id).length > 0
  const setRequirements = draftTool('setDirectorRequirements', inspectionOptionsSchema, wanted => {
    const { subjectObjectIds = [], groundedObjectIds = [], subjectSchedule = [] } = wanted
    // Checked before anything is changed, so a refused call leaves the earlier requirements in
    // force.
    if (
      ![
        ...subjectObjectIds,
        ...groundedObjectIds,
        ...subjectSchedule.flatMap(({ objectIds }) => objectIds),
      ].every(exists)
    )
      throw failure('Requirements contain unknown object IDs. Read the current scene first.')
    explicit = true
    demand(wanted)
    return { requirements, mustInspectAgain: true }
  })

  // In scene mode the only list of times that passes is [0]. The cast is needed because the
  // conditional spread hides the shape from the type checker.
  const inspectionSchema = keyframeInspectionSchema.extend({
    ...(mode === 'scene' && { timestamps: z.array(z.number().min(0).max(0)).length(1) }),
    anchorId: z.string().min(1).optional(),
  }) as z.ZodObject<typeof keyframeInspectionSchema.shape & { anchorId: z.ZodOptional<z.ZodString> }>

  const inspectDocument = draftTool(
    'inspectDocument',
    inspectionSchema,
    async ({ anchorId, ...request }, signal) => {
      // A scene is seen through the selected camera by default, an animation through the shots of
      // its plan.
      anchorId ??= mode === 'scene' ? cameras.selectedAnchorId() : undefined
      const anchor = cameras.state.anchors.find(({ id }) => id === anchorId)
      if (anchorId && !anchor) throw failure('机位不存在，请先 readCameras')
      const { scene, plan } = seenThrough(anchor, { scene: document.state.scene, plan: document.playable() })
      // The same camera as it was at the start of the turn. One that was added since has no
      // earlier state, and the old scene is then compared in its own view.
      const anchorBefore = cameras.start.anchors.find(({ id }) => id === anchorId)
      const report = await services.inspect(
        scene,
        plan,
        { ...request, requirements: inForce(), before: seenThrough(anchorBefore, before) },
        lookOf(stage.state.stage),
        signal,
      )
      // Has to come before the notes below, so that a cancelled look counts for nothing.
      signal?.throwIfAborted()
      if (!report.summary.samples.length) throw new DirectorTurnError(translateUi(CHECKS_INCOMPLETE))
      const { checks } = report
      // Noted for every view and even when checks fail: this only records that the pose was looked
      // at.
      for (const time of request.timestamps) seen.poses.set(time, poseKey(time))
      if ((request.view ?? 'camera') === 'camera') {
        // Failures are kept as well, so that objection() can tell the user the actual error.
        seen.lastView = { key: stateKey(), checks }
        seen.passedAt = checks.passed ? stateKey() : ''
        if (anchor && checks.passed) seen.anchors.set(anchor.id, anchorKey(anchor))
      }
      return { ...report, ...recoveryFrom(checks) }
    },
  )

  const inspectTrajectory = draftTool(
    'inspectTrajectory',
    trajectoryInspectionSchema.omit({ requirements: true }),
    async (request, signal) => {
      const plan = document.playable()
      if (!plan) throw failure('Complete the animation plan before checking its trajectory.')
      const report = await services.inspectTrajectory(
        document.state.scene,
        plan,
        { ...request, requirements: inForce(), before },
        lookOf(stage.state.stage),
        signal,
      )
      signal?.throwIfAborted()
      seen.trajectoryChecks = report.checks
      // a finer look that fails outweighs a coarser one that passed
      seen.trajectoryAt = report.checks.passed ? (seen.passedAt = stateKey()) : ''
      if (report.checks.passed)
        for (const { time } of report.summary.samples) seen.poses.set(time, poseKey(time))
      return report
    },
  )

  return {
    edited,
    inspected,
    tools: [setRequirements, inspectDocument, ...(mode === 'animation' ? [inspectTrajectory] : [])],
    // Requirements and failure counts stay; only the looks and the posed times go.
    forget: () => void (seen = nothingSeen()),

    /** What a tool has made must be in the picture, unless the model has said what must. */
    follow(name: string, result: JsonRecord) {
      if (name === 'applyActorPose' && result.changed && typeof result.time === 'number')
        seen.posedTimes.add(result.time)
      if (explicit) return
      const { subjectObjectIds: subjects } = requirements
      // The camera move knows its own subjects and when each is due, so its requirements replace
      // the former ones instead of adding to them.
      if (name === 'planCameraMove') {
        const { requiredSubjectObjectIds, subjectSchedule } = result as CameraMovePlan
        demand({ subjectObjectIds: requiredSubjectObjectIds, subjectSchedule })
      } else if (name === 'buildStageAsset' || name === 'animateStageAsset')
        demand({
          ...requirements,
          subjectObjectIds: [...new Set([...(subjects ?? []), String(result.assetId)])],
        })
      // what the model has taken away again could never be found in the picture
      else if (subjects && !subjects.every(exists))
        demand({ ...requirements, subjectObjectIds: subjects.filter(exists) })
    },

    /** What is still to be looked at, for the model. */
    pendingNotes() {
      const [anchors, poses] = [pendingAnchors(), pendingPoses()]
      return {
        ...(edited() &&
          !inspected() && { pendingSceneCameraCheck: true, pendingSceneCameraCheckNote: turnNotes.scene }),
        ...(anchors.length > 0 && {
          pendingCameraChecks: anchors,
          pendingCameraChecksNote: turnNotes.anchors,
        }),
        ...(trajectoryPending() && {
          pendingTrajectoryCheck: true,
          pendingTrajectoryCheckNote: turnNotes.trajectory,
        }),
        ...(poses.length > 0 && { pendingPoseChecks: poses, pendingPoseChecksNote: turnNotes.poses }),
      }
    },

    /** Why the drafts can't be saved as they are, for the user. */
    objection() {
      // Goes from the most specific reason to the most general, poses last. A failed look is only
      // quoted if the drafts haven't changed since.
      const { lastView, trajectoryChecks } = seen
      if (trajectoryPending())
        return withFirstError('动画轨迹尚未通过完整检查，本轮修改未保存', trajectoryChecks)
      if (lastView?.key === stateKey() && !lastView.checks.passed)
        return withFirstError(CHECKS_FAILED, lastView.checks)
      if (!inspected() || pendingAnchors().length)
        return translateUi('最新修改尚未完成画面检查，原场景已保留，请重试')
      return pendingPoses().length ? translateUi('最新姿势尚未在对应时间回看，原方案已保留') : undefined
    },
  }
}

/**
 * Works on copies, so the drafts keep their own view. The plan's shots give way to a single frame
 * at 0, which holds to the end, while its tracks stay and the figures still move.
 */
function seenThrough<Plan extends Partial<AnimationPlan>>(
  anchor: CameraAnchor | undefined,
  { scene, plan }: { scene: DirectorScene; plan?: Plan },
) {
  if (!anchor) return { scene, plan }
  const view = asChosen(anchor)
  return {
    scene: { ...scene, sceneConfig: { ...scene.sceneConfig, ...view } },
    plan: plan && { ...plan, cameraFrames: [{ time: 0, view, easing: 'smooth' as const }] },
  }
}
