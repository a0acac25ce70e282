/*
 * Turns edits into keyframes of the selected plan. A recording can be started by begin, which
 * selects its target, raises the recording flag and seeks; watchers then keep mode, selection and
 * held view in step with that flag and lower it when its conditions fail. Both record methods go
 * through write, which sends a single operation to the host. Two computed values tell what is
 * being recorded and how the recorded actor stands at the playhead.
 */
import { ElMessage } from 'element-plus'
import { computed, reactive, watch } from 'vue'
import type { ObjectEdit } from '#director-document/edits/objects'
import { wholePose } from '#director-document/library/poses'
import type { TimelineOperation, TimelineTarget } from '#director-document/plans/requests'
import { posePresetHeightAt } from '#director-document/plans/track-sampling'
import { viewOf, type CameraView } from '#director-document/schema/camera'
import {
  asRotation,
  asScale,
  findObject,
  isMannequin,
  rotationVector,
  scaleVector,
} from '#director-document/schema/scene'
import type { EditorHost } from '#renderer/director/model/editor-host'
import { jointsOf, transformOf } from '#renderer/director/stage/live-objects'
import { translateUi } from '#renderer/i18n'
import { BAD_CAMERA_FRAME, type EditorState } from './editor-state.ts'
import type { Playback } from './playback.ts'
import type { EditorView } from './view.ts'

export type Recording = ReturnType<typeof useRecording>

export type RecordingTarget = { planId: string; time: number } & (
  { kind: 'camera'; cameraTrack: true } | { kind: 'actor'; objectId: string }
)

/** While its switch is on, edits become keyframes at the playhead, and the base scene stays as it is. */
export function useRecording(host: EditorHost, state: EditorState, view: EditorView, playback: Playback) {
  // Resolves to false when nothing may be written or the save throws, so callers need no catch for
  // a refused edit; a throw also shows the given message. The view is refreshed after each
  // attempt, whether it succeeded or not.
  async function write(operation: TimelineOperation, refusal: string) {
    if (!host.result || state.editLocked || state.recordingError) return false
    try {
      return await state.save(() => host.editTimeline({ action: 'edit', operations: [operation] }))
    } catch {
      ElMessage.error(translateUi(refusal))
      return false
    } finally {
      view.refresh()
    }
  }

  /** Selects an actor or a camera, and records it from a time on. */
  function begin(selection: { objectId?: string; anchorId?: string }, time: number) {
    host.selectedObjectId = selection.objectId ?? ''
    state.activeAnchorId = selection.anchorId ?? ''
    state.timelineVisible = state.recording = true
    // Seeking comes last because it reads the selection and whether a camera is being recorded to
    // decide if the view stays held.
    playback.seekTime(time)
  }

  const stop = () => void (state.recording = false)
  watch(
    () => state.recording && (host.aiMode === 'scene' || !state.timelineVisible || !state.canRecord),
    over => over && stop(),
  )
  // Stops at once, so that a recording resumed right after a change of plan is not ended by a
  // watcher that runs later.
  watch(() => host.selectedPlanId, stop, { flush: 'sync' })
  watch(
    () => state.recording,
    on => {
      // The mode has to leave 'scene' in the same step, or the watcher above would find it there
      // and stop the new recording.
      if (on) {
        host.aiMode = 'animation'
        state.filmingId = ''
      } else if (state.activeAnchorId === state.timelineCameraId)
        Object.assign(state, { activeAnchorId: '', heldView: false })
    },
    { flush: 'sync' },
  )
  // what is recorded is the plan's camera: a saved one only lends its picture
  watch(
    () => state.cameraRecording && !state.timelineCamera,
    saved => saved && (state.activeAnchorId = state.timelineCameraId),
    { flush: 'sync' },
  )
  watch(
    () => state.cameraRecording,
    on => {
      // A paused camera view keeps its present framing when recording starts, so that it can be
      // recorded; otherwise the view is refreshed.
      if (on && state.viewMode === 'camera' && !state.playing) state.heldView = true
      else view.refresh()
    },
  )

  return reactive({
    recordCamera: (framing: CameraView) =>
      write({ action: 'recordCamera', time: state.time, view: viewOf(framing) }, BAD_CAMERA_FRAME),

    recordPose(objectId: string, { position, rotation, scale, pose, posePresetHeight }: ObjectEdit) {
      const transform = { position, rotation: rotationVector(rotation), scale: scaleVector(scale) }
      return write(
        {
          action: 'recordPose',
          objectId,
          time: state.time,
          ...transform,
          pose: pose && wholePose(pose),
          posePresetHeight,
        },
        '录帧参数无效，请检查位置、角度与缩放',
      )
    },

    /** A keyframe of the camera is edited by recording over it. */
    selectFrame(target: TimelineTarget, time: number) {
      if (state.busy || !host.result) return
      // Only a camera keyframe starts a recording here. Another kind merely ends one of the plan's
      // camera.
      if (target.kind === 'camera') begin({ anchorId: state.timelineCameraId }, time)
      else if (state.timelineCamera) stop()
    },

    target: computed((): RecordingTarget | null => {
      const moment = { planId: host.selectedPlanId, time: state.time }
      if (state.actorRecording) return { kind: 'actor', objectId: host.selectedObjectId, ...moment }
      return state.cameraRecording ? { kind: 'camera', cameraTrack: true, ...moment } : null
    }),

    /** Goes on with a recording in the plan that is selected now. */
    resumeRecordingTarget(target: RecordingTarget) {
      // The target's planId is not compared with the selected plan, so the caller must have
      // selected the right one first. An actor is resumed only if its id belongs to a mannequin in
      // the present scene.
      if (!host.result) return
      if (target.kind === 'actor') {
        if (isMannequin(findObject(host.scene, target.objectId))) begin(target, target.time)
      } else begin({ anchorId: state.timelineCameraId }, target.time)
    },

    /** The scene's objects; the actor who is being recorded, as it stands at the playhead. */
    inspectedObjects: computed(() => {
      const { objectList } = host.scene
      const actor =
        state.actorRecording && state.resolver() && state.live!.stage.objectOf(host.selectedObjectId)
      if (!actor) return objectList
      const { position, rotation, scale } = transformOf(actor)
      const now = {
        ...{ position, rotation: asRotation(rotation), scale: asScale(scale), pose: jointsOf(actor) },
        posePresetHeight: posePresetHeightAt(host.scene, host.result!, host.selectedObjectId, state.time),
      }
      // The object is matched by identity and copied, not changed: the scene keeps its own values
      // while the reader sees those at the playhead.
      return objectList.map(object => (object === state.selectedObject ? { ...object, ...now } : object))
    }),
  })
}
