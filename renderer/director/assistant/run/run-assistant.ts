/*
 * Takes a snapshot of the stage, lets a model turn work on it, and commits the result only if the
 * stored document still matches that snapshot. Progress lives in the activity record under the
 * run's id, which both the stream's events and the turn's tool calls update. The record's state
 * goes from running to applying just before the write, and the failure path reads it to tell a
 * stopped run from a write with an unknown result. Selection and editor are touched only after the
 * commit has returned.
 */
import { nextTick } from 'vue'
import type { NodeReference } from '#contracts/agent/turn-events'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { sameJson } from '#contracts/json'
import { uniquePlanName } from '#director-document/plans/plan-list'
import type { DirectorActivity, DirectorMode, DirectorToolTrace } from '#director-document/schema/activity'
import { viewOf } from '#director-document/schema/camera'
import { aspectOf } from '#director-document/schema/stage'
import type { StageState } from '#renderer/director/drafts/stage-draft'
import { directorSystemPrompt } from '#renderer/director/assistant/texts/instructions'
import { runDirectorTurn, type DirectorTurnResult } from '#renderer/director/assistant/turn/run-director-turn'
import { DirectorTurnError } from '#renderer/director/assistant/turn/turn-types'
import { renderInspectionKeyframes } from '#renderer/director/inspect/keyframes'
import { inspectTrajectory } from '#renderer/director/inspect/trajectory'
import type { Director } from '#renderer/director/model/use-director'
import { planCameraMove } from '#renderer/director/motion/camera-move'
import { resolveOwnView, resolvePlanViews } from '#renderer/director/stage/offscreen'
import type { NodeTextEvent, NodeTextRequest } from '#renderer/generation'
import { translateUi, userErrorText } from '#renderer/i18n'
import type { ListedTextModel } from '#renderer/models'
import { interruptedSteps, SAVE_STEP, type Activities } from './activities.ts'
import { describeSceneChanges } from './scene-changes.ts'
import { createStepRecorder } from './step-recorder.ts'

/**
 * The caller picks the model and carries the request to it, so this module depends on neither
 * choice. Its signal is one more way to end the run.
 */
export type RunRequest = Pick<DirectorActivity, 'instruction' | 'referenceHistory'> & {
  mode: DirectorMode
  references: NodeReference[]
  signal?: AbortSignal
  chooseModel(): Promise<ListedTextModel>
  generate(request: NodeTextRequest): Promise<{ text: string }>
}

export type RunResult = { ok: boolean; cancelled?: boolean; error?: string; [fact: string]: unknown }
type Start = ReturnType<typeof startOf>

export const OVERTAKEN = '基础模型已被另一条指令更新，请基于当前模型重试。'
const STOPPED = '已停止，未应用本轮修改'
const UNCONFIRMED = '保存结果未确认，请重新打开导演台检查'
const services = {
  inspect: renderInspectionKeyframes,
  inspectTrajectory,
  planCameraMove,
  resolveOwnView,
  resolveViews: resolvePlanViews,
}

/** Carries one instruction to a model and its result into the document, as one step of undo or not at all. It never fails. */
export async function runAssistant(
  director: Director,
  activities: Activities,
  request: RunRequest,
): Promise<RunResult> {
  const { store, data, editor } = director
  const { mode, instruction, referenceHistory } = request
  editor.value?.pauseForAgent()
  // The snapshot must come before begin, which adds this run to the tasks; otherwise the run would
  // appear in its own conversation history.
  const start = startOf(director)
  const id = crypto.randomUUID()
  const stopped = activities.begin({
    id,
    instruction,
    mode,
    state: 'running',
    referenceHistory,
    traces: [],
    status: translateUi('正在连接 Agent…'),
  })
  // The user's stop, the end of the director and the caller's own signal all count alike: the
  // first to abort ends the model call, the preview and the commit.
  const signal = AbortSignal.any([stopped, director.lifetime, ...(request.signal ? [request.signal] : [])])
  // Updates replace the record, so it is looked up afresh each time; a kept reference would still
  // show the old state.
  const own = () => activities.find(id)!
  const update = (changes: Partial<DirectorActivity>) => activities.update(id, changes)
  // Once the state has left running, late stream events can't overwrite the text about stopping or
  // saving. A repeated text causes no update.
  const tell = (status: string) => own().state === 'running' && own().status !== status && update({ status })
  const steps = createStepRecorder(start, start.selectedObjectIds, traces => update({ traces }))
  // Lays the draft's lighting, settings and aspect over the current look, so that a preview shows
  // the draft. The panorama's address is put back because startOf takes it out of the settings
  // that the turn works on.
  const lookOf = ({ lighting, settings, aspectRatio }: StageState) => ({
    ...director.look.value,
    aspect: aspectOf(aspectRatio),
    lighting,
    settings: { ...settings, panoramaUrl: director.settings.value.panoramaUrl },
  })

  function onEvent(event: NodeTextEvent) {
    if (event.type === 'status') return tell(event.message)
    // Whatever is neither a status nor a tool call, such as streamed text, is shown as planning.
    if (event.type !== 'toolStart' && event.type !== 'toolEnd')
      return tell(translateUi('Agent 正在规划下一步…'))
    steps.fromStream(event)
    tell(
      translateUi(
        event.type === 'toolStart'
          ? '正在读取与校验草稿…'
          : event.isError
            ? '工具返回原因，Agent 正在修正…'
            : '草稿操作完成，继续校验…',
      ),
    )
  }

  // The order matters: render the preview, compare with the snapshot, write, then move the
  // selection. An error in the first two steps leaves the state at running, so it is reported as
  // an ordinary failure or a stop.
  async function save(turn: DirectorTurnResult, summary: string) {
    const { stage, stageChanged, sceneChanged, anchorsChanged, anchors } = turn
    tell(translateUi('正在渲染预览…'))
    const scene = sceneChanged ? turn.scene : start.scene
    // The plan takes the run's id, by which the code after the commit recognises it. Its name is
    // made unique among the plans stored now, not those of the snapshot.
    const plan = turn.plan && {
      ...turn.plan,
      name: uniquePlanName(store.plans.value, turn.plan.name, translateUi),
      id,
      instruction,
      summary,
    }
    await director.previewOf(scene, plan, lookOf(stage), signal)
    const objects = scene.objectList.length
    // Taken before the save step is added, so that the final update replaces the running step with
    // the finished one instead of listing both.
    const earlier = own().traces
    const step: DirectorToolTrace = {
      id: `${id}:apply`,
      name: SAVE_STEP,
      label: plan ? '保存动画方案' : '保存场景',
      status: 'running',
      startedAt: Date.now(),
      details: [translateUi(msg`${objects} 个物体`), translateUi(msg`${anchors.length} 个机位`)],
    }
    await store.commit(
      ({ plans }) => {
        // The scene is compared by identity, so a replaced scene object counts as a change even
        // with equal content. Anchors are compared by content.
        if (store.scene.value !== start.scene || !sameJson(store.anchors.value, start.anchors))
          throw failure(OVERTAKEN, 409)
        // Checked only when the turn changed the stage, since otherwise no stage is passed to the
        // commit and another edit of it survives.
        if (stageChanged && !sameJson(store.stage.value, start.storedStage))
          throw failure('灯光或环境已被另一处修改，请基于当前设置重试。', 409)
        // The new plan is appended to the plans handed in by the store, so plans added during the
        // run are kept.
        return { version: 1, scene, plans: plan ? [...plans, plan] : plans }
      },
      {
        anchors,
        signal,
        stage: stageChanged
          ? { lighting: stage.lighting, sceneSettings: stage.settings, aspectRatio: stage.aspectRatio }
          : undefined,
        // From here on a stop is refused, because it needs the state running, and an error means
        // that the result is unknown.
        beforeWrite: () =>
          update({
            state: 'applying',
            status: translateUi('正在保存场景与动画方案…'),
            traces: [...earlier, step],
          }),
      },
    )
    if (director.isDisposed()) return { ok: false, cancelled: true }

    director.selectedObjectId.value = turn.selectedObjectIds[0] ?? ''
    // Follows the run only if the user hasn't picked another plan meanwhile. A change without a
    // plan clears the selection.
    if ((data.selectedPlanId ?? '') === start.selectedPlanId) data.selectedPlanId = plan?.id ?? ''
    const status = translateUi(plan ? '动画方案已保存' : '场景已更新')
    update({
      state: 'succeeded',
      status,
      summary,
      traces: [
        ...earlier,
        { ...step, status: 'success', outcome: status, durationMs: Math.max(0, Date.now() - step.startedAt) },
      ],
    })
    // Lets Vue pass on the new selection before the editor is told to resume or select.
    await nextTick()
    const recorded = start.context?.recordingTarget
    // The recording target comes from the snapshot and is resumed only while the new plan is still
    // the selected one.
    if (recorded && data.selectedPlanId === id) editor.value?.resumeRecordingTarget(recorded)
    if (anchorsChanged && turn.selectedAnchorId && turn.selectedAnchorId !== start.selectedAnchorId)
      editor.value?.selectAnchor(turn.selectedAnchorId)
    await nextTick()
    if (!recorded) editor.value?.layout.showRight('assistant') // a selection turns to its properties, away from the reply
    return { ok: true, changed: true, mode, summary, planId: plan?.id, sceneChanged, anchorsChanged, objects }
  }

  // Sorts an error by how far the run had got. If the caller's signal aborts during the preview,
  // the run is cancelled; if it aborts while applying, the run is interrupted instead, since the
  // write may have been made. Otherwise it has failed, with the cause put in words for the user.
  function fail(cause: unknown) {
    if (director.isDisposed()) return { ok: false, cancelled: true }
    const applying = own().state === 'applying'
    const cancelled = signal.aborted && !applying
    const error =
      applying || cancelled
        ? translateUi(applying ? UNCONFIRMED : STOPPED)
        : cause instanceof DirectorTurnError
          ? cause.message
          : userErrorText(cause)
    if (applying) store.modelError.value = UNCONFIRMED
    update({
      state: applying ? 'interrupted' : cancelled ? 'cancelled' : 'failed',
      status: error,
      error: cancelled ? undefined : error,
      traces: interruptedSteps(own(), Date.now()),
    })
    return { ok: false, cancelled, error }
  }

  try {
    // Choosing the model lies inside the try, so a failure here also ends up in the activity
    // record.
    const { providerId, modelId } = await request.chooseModel()
    const turn = await runDirectorTurn({
      ...start,
      mode,
      signal,
      services,
      lookOf,
      onTool: steps.fromTurn,
      // The turn supplies the tools and the document. The request's references are the node's
      // materials, while the references inside the prompt are the scene's anchors.
      runModel: (tools, document) =>
        request.generate({
          providerId,
          modelId,
          tools,
          signal,
          onEvent,
          references: request.references,
          systemPrompt: directorSystemPrompt(mode),
          prompt: JSON.stringify({ mode, instruction, ...briefOf(start), document }),
        }),
    })
    const { readOnly, limitation: error } = turn
    // After a deletion the computed description replaces the model's own summary; without one it
    // is undefined and the model's summary stands.
    const summary =
      describeSceneChanges(start.scene, turn.scene, start.anchors, start.plans, turn.anchors.length) ??
      turn.summary
    // The await is needed: without it a rejected save would leave this function past the catch
    // below.
    if (turn.changed) return await save(turn, summary)
    if (turn.incomplete) {
      update({ state: 'failed', status: translateUi(STOPPED), error, summary })
      return { ok: false, changed: false, readOnly, error, summary }
    }
    update({
      state: 'succeeded',
      status: translateUi(
        !readOnly ? '没有需要应用的修改' : turn.inspected ? '已查看，未修改场景' : '仅回复，未操作场景',
      ),
      summary,
    })
    return { ok: true, changed: false, readOnly, mode, summary }
  } catch (cause) {
    return fail(cause)
  }
}

/** The stage as a run finds it. */
function startOf({
  store,
  data,
  editor,
  tasks,
  lighting,
  settings: shown,
  aspectRatio,
  selectedObjectIds,
}: Director) {
  // Without a mounted editor the context is null, and the selected anchor, view and time stay
  // undefined.
  const context = editor.value?.getContext() ?? null
  const { panoramaUrl, ...settings } = shown.value
  // The stage holds the values on display, which the turn works on; storedStage is the store's own
  // value, kept for the comparison before the write.
  return {
    scene: store.scene.value,
    plan: store.selectedPlan.value,
    plans: store.plans.value,
    anchors: store.anchors.value,
    stage: { lighting: lighting.value, settings, aspectRatio: aspectRatio.value },
    storedStage: store.stage.value,
    selectedPlanId: data.selectedPlanId ?? '',
    selectedObjectIds: selectedObjectIds.value,
    selectedAnchorId: context?.selectedAnchor?.id,
    editorView: context?.view ?? undefined,
    currentTime: context?.time,
    context,
    earlier: tasks.value.slice(-6),
  }
}

/**
 * Shortens the snapshot for the prompt: texts are cut at 4000 characters and each earlier run
 * keeps its last 12 steps. The order counts from 1, so the first anchor is 1.
 */
const briefOf = ({ anchors, selectedPlanId, selectedObjectIds, context, earlier }: Start) => ({
  references: anchors.map((anchor, index) => ({
    anchorId: anchor.id,
    name: anchor.name,
    order: index + 1,
    ...viewOf(anchor),
  })),
  selectedPlanId,
  context: { selectedObjectIds, editor: context },
  conversation: earlier.map(({ instruction, state, mode, summary, referenceHistory, traces }) => ({
    instruction: instruction.slice(0, 4000),
    state,
    mode,
    summary: summary?.slice(0, 4000),
    references: referenceHistory,
    steps: traces
      .slice(-12)
      .map(({ label, target, status, outcome }) => ({ action: label, target, status, outcome })),
  })),
})
