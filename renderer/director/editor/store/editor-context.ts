import { fovToFocalLength } from '#director-document/camera/lens'
import { copyJson } from '#director-document/records'
import { viewOf } from '#director-document/schema/camera'
import { isMannequin } from '#director-document/schema/scene'
import { stageBackgroundColor } from '#director-document/schema/stage'
import type { TimelineViewContext } from '#renderer/director/editor/timeline/use-timeline'
import { measureSceneObjects } from '#renderer/director/inspect/measure-objects'
import type { EditorHost } from '#renderer/director/model/editor-host'
import { jointsOf, transformOf } from '#renderer/director/stage/live-objects'
import { translateUi } from '#renderer/i18n'
import type { EditorState } from './editor-state.ts'
import type { Recording } from './recording.ts'
import type { EditorView } from './view.ts'

export type DirectorEditorContext = ReturnType<typeof editorContext>

export const UNAVAILABLE = '请重新打开导演台，确认最新场景'

/** What the editor shows at this moment, as plain data for agents. */
export function editorContext(
  host: EditorHost,
  state: EditorState,
  view: EditorView,
  recording: Recording,
  timeline?: TimelineViewContext,
) {
  const { selectedObject, recordingView, live, inSync } = state
  const anchor = state.timelineCamera ? undefined : state.selectedAnchor
  const selected = live?.stage.objectOf(host.selectedObjectId)
  const ready = state.ready && inSync && !host.documentUnavailable && !host.documentLoading
  return {
    backgroundColor: stageBackgroundColor(host.scene, host.sceneSettings),
    ready,
    sampledState: ready ? measureSceneObjects(live!.stage, host.scene, state.time) : null,
    error: host.documentUnavailable ? translateUi(UNAVAILABLE) : state.loadError,
    playing: state.playing,
    recordingKeyframes: recording.target !== null,
    recordingTarget: recording.target,
    recordingCameraView: recordingView ?? null,
    recordingCameraResolvedView: recordingView ? view.resolved(recordingView) : null,
    recordingCameraError: state.recordingError ?? null,
    selectedPose: selected
      ? {
          objectId: host.selectedObjectId,
          ...transformOf(selected),
          ...(isMannequin(selectedObject) && { joints: jointsOf(selected) }),
        }
      : null,
    framing: view.framing(),
    timeline: (state.timelineVisible && timeline) || null,
    time: state.time,
    duration: state.duration,
    view: live ? view.currentView() : null,
    focalLength: state.focalLength,
    viewMode: state.viewMode,
    selectedObjectIds: host.selectedObjectId ? [host.selectedObjectId] : [],
    activeAnchorId: state.activeAnchorId === state.timelineCameraId ? '' : state.activeAnchorId,
    filmingAnchorId: state.filmingAnchor?.id ?? '',
    selectedTimelineCamera: state.timelineCamera !== undefined,
    selectedAnchorResolvedView: anchor && inSync ? viewOf(view.resolved(anchor)) : null,
    selectedAnchor: anchor ? copyJson(anchor) : null,
    selectedAnchorFocalLength: anchor ? fovToFocalLength(anchor, host.aspect) : null,
    anchorIds: host.anchors.map(({ id }) => id),
  }
}
