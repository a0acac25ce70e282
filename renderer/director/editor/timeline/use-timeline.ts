/*
 * Turns the plan in `host.result` into rows of keyframes and sends changes of them to the host.
 * Edits pass through `edit` and `request`, which refuse while the state is locked, save, wait for
 * the next render and only then run the follow-up that sets selection, playhead or focus. The
 * selection is held by row key and time, not by index, so `selected` finds the frame again in each
 * new result. When another plan is selected, selection and drag are cleared and the zoom is reset.
 */
import { computed, nextTick, reactive, shallowRef, watch } from 'vue'
import { jointLabels } from '#director-document/library/poses'
import { roundTo } from '#director-document/math/vectors'
import {
  timelineTrackKey,
  type OperationOf,
  type TimelineOperation,
  type TimelineTarget,
} from '#director-document/plans/requests'
import { sameTime } from '#director-document/plans/segments'
import { fewestFrames } from '#director-document/plans/timeline-operations'
import type { CameraFrame } from '#director-document/schema/camera'
import type { MannequinJoint } from '#director-document/schema/mannequin'
import type { Keyframe } from '#director-document/schema/plan'
import { findObject } from '#director-document/schema/scene'
import type { EditorState } from '#renderer/director/editor/store/editor-state'
import type { Playback } from '#renderer/director/editor/store/playback'
import type { Recording } from '#renderer/director/editor/store/recording'
import { showDirectorError } from '#renderer/director/errors'
import type { EditorHost } from '#renderer/director/model/editor-host'
import { translateUi } from '#renderer/i18n'
import { useTimelineScroll } from './use-timeline-scroll.ts'

/**
 * The key is 'camera' for the camera's row and comes from `timelineTrackKey` for the others. The
 * label is already translated.
 */
export type TimelineRow = {
  key: string
  target: TimelineTarget
  label: string
  frames: (CameraFrame | Keyframe)[]
}
export type TimelineViewContext = ReturnType<ReturnType<typeof useTimeline>['getViewContext']>

/** The selected plan as rows of keyframes, and what can be done to them. */
export function useTimeline(host: EditorHost, state: EditorState, playback: Playback, recording: Recording) {
  /** By its time, so that it stays with a keyframe that passes another; while that is being moved, also by the next. */
  const selection = shallowRef<{ key: string; time: number; next?: number }>()
  // While this holds a value, `setZoom` does nothing, so the scale can't change under a keyframe
  // that is being moved.
  const drag = shallowRef<{ key: string; index: number; time: number }>()
  const disabled = computed(() => state.editLocked)
  const scroll = useTimelineScroll(state, () => drag.value !== undefined)

  const rows = computed((): TimelineRow[] => {
    if (!host.result) return []
    const tracks = host.result.tracks.map(({ objectId, joint, frames }) => {
      const target = { kind: 'object' as const, objectId, joint }
      const name = findObject(host.scene, objectId)?.name || translateUi('物体')
      return {
        key: timelineTrackKey(target),
        target,
        label: `${name} · ${translateUi(joint ? jointLabels[joint] : '整体变换')}`,
        frames,
      }
    })
    return [
      {
        key: 'camera',
        target: { kind: 'camera' },
        label: translateUi('镜头'),
        frames: host.result.cameraFrames,
      },
      ...tracks,
    ]
  })

  const selected = computed(() => {
    const row = rows.value.find(({ key }) => key === selection.value?.key)
    const { time = 0, next = time } = selection.value ?? {}
    const indexAt = (wanted: number) => row?.frames.findIndex(frame => sameTime(frame.time, wanted)) ?? -1
    // For a move from 2 to 5 the selection is { time: 2, next: 5 }. Until the new result arrives
    // the frame is found at 2; after that nothing is at 2 and it is found at 5.
    const index = indexAt(time) < 0 ? indexAt(next) : indexAt(time)
    return row && index >= 0 ? { row, index, frame: row.frames[index]! } : undefined
  })

  const deselect = () => void (selection.value = undefined)

  function goTo(key: string, time: number) {
    // Leaves out `next`, which also ends the double lookup of a finished move.
    selection.value = { key, time }
    playback.seekTime(time)
  }

  /** One request at a time. `then` runs once its change is on the screen. */
  async function request(send: () => Promise<boolean>, then?: () => void) {
    if (disabled.value) return
    // A failed save is shown to the user and leaves `made` undefined, so the follow-up is skipped
    // just as when the host answers false.
    const made = await state
      .save(send)
      .catch(error => showDirectorError(error, '时间轴修改失败，原方案已保留'))
    await nextTick()
    if (made) then?.()
  }

  const edit = (operation: TimelineOperation, then?: () => void) =>
    request(() => host.editTimeline({ action: 'edit', operations: [operation] }), then)

  /** A keyframe that goes takes the focus with it. The next press of Delete would be for the stage, and its actor. */
  function focusFrame(key: string, index: number) {
    // Relies on the lanes being rendered in the order of the rows. A key without a row gives index
    // -1, hence no lane, and nothing is focused.
    const lane = scroll.viewport?.querySelectorAll('.lane')[rows.value.findIndex(row => row.key === key)]
    const frames = lane?.querySelectorAll<HTMLElement>('.keyframe')
    // When the last of four keyframes goes, index 3 is cut to 2, the new last one.
    frames?.[Math.min(index, frames.length - 1)]?.focus()
  }

  function select({ key, target }: TimelineRow, time: number) {
    if (disabled.value) return
    goTo(key, time)
    recording.selectFrame(target, time)
    scroll.reveal(time)
  }

  watch(
    () => host.selectedPlanId,
    () => {
      selection.value = drag.value = undefined
      scroll.fitAll()
    },
  )

  return reactive({
    ...{ rows, selected, drag, disabled, scroll, select },
    // The first keyframe stays in any row; another may go only while the row has more than the
    // fewest its target allows.
    canRemove: ({ target, frames }: TimelineRow, index: number) =>
      index > 0 && frames.length > fewestFrames(target),

    create: () => request(() => host.editTimeline({ action: 'create' }), deselect),
    manage: (action: 'copy' | 'remove') =>
      request(() => host.managePlan({ action, planId: host.selectedPlanId }), deselect),
    rename: (name: string) => edit({ action: 'rename', name }),

    setDuration(duration: number) {
      // All three are read before the request, since the ratio needs the old duration. From 4 to 6
      // seconds it is 1.5, and a selected keyframe at 2 is looked for at 3; rounding cuts off the
      // floating-point tail.
      const [ratio, playhead, kept] = [duration / state.duration, state.time, selection.value]
      return edit({ action: 'duration', duration, rescale: true }, () => {
        selection.value = kept && { ...kept, time: roundTo(kept.time * ratio, 9) }
        playback.seekTime(playhead * ratio)
      })
    },

    addTrack: (objectId: string, joint?: MannequinJoint) =>
      edit({ action: 'addTrack', objectId, joint }, () =>
        goTo(timelineTrackKey({ kind: 'object', objectId, joint }), 0),
      ),
    // The camera's target has no objectId, so this is for object rows only.
    removeTrack: ({ target: { objectId, joint } }: TimelineRow) =>
      edit({ action: 'removeTrack', objectId: objectId!, joint }, deselect),

    // The row dates from before the insertion, which does no harm: only its key and target are
    // read afterwards. A camera frame also goes to `recording` and is scrolled into view.
    insert: (row: TimelineRow, time: number) =>
      edit({ action: 'insert', target: row.target, time }, () =>
        row.target.kind === 'camera' ? select(row, time) : goTo(row.key, time),
      ),
    move({ key, target, frames }: TimelineRow, index: number, time: number) {
      // Set before the request, so that the frame stays selected whether the rows still have the
      // old time or already the new one.
      if (!disabled.value) selection.value = { key, time: frames[index]!.time, next: time }
      return edit({ action: 'move', target, index, time }, () => goTo(key, time))
    },
    remove: ({ key, target }: TimelineRow, index: number) =>
      edit({ action: 'remove', target, index }, () => {
        deselect()
        focusFrame(key, index)
      }),
    update: (
      { target, frames }: TimelineRow,
      index: number,
      values: Omit<OperationOf<'update'>, 'action' | 'target' | 'index'>,
    ) => edit({ action: 'update', target, index, ...values }, () => playback.seekTime(frames[index]!.time)),

    getViewContext() {
      if (!host.result) return undefined
      // `selected` gives row, index and frame together or nothing, so testing `row` below is
      // enough for all three.
      const { row, index, frame } = selected.value ?? {}
      return {
        zoom: scroll.zoom,
        followPlayhead: scroll.followPlayhead,
        visibleTimeRange: scroll.visibleTimeRange(),
        selectedFrame: row && { target: row.target, index: index!, time: frame!.time, label: row.label },
      }
    },
  })
}
