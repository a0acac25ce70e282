/*
 * Converts between times and pixel offsets in the lanes, and keeps a chosen time in place while
 * the zoom or the width changes. The plain variable `scroll` mirrors the element's scrollLeft and
 * isn't reactive, so a computed value that reads it won't update on a scroll. Zoom and resize
 * share one order: read a time with the old layout, change the layout, then call `show` with that
 * time.
 */
import { useEventListener, useResizeObserver } from '@vueuse/core'
import { computed, nextTick, reactive, ref, shallowRef, watch } from 'vue'
import { clamp } from '#director-document/math/vectors'
import type { EditorState } from '#renderer/director/editor/store/editor-state'
import { LANE_GAP, timelineLayout, timelineScrollFor, timelineZoomLevel } from './timeline-geometry.ts'

/** Which part of the time axis is in view. */
export function useTimelineScroll(state: EditorState, isDragging: () => boolean) {
  const viewport = shallowRef<HTMLElement>()
  const width = ref(400)
  const zoom = ref(1)
  const followPlayhead = ref(true)
  const layout = computed(() => timelineLayout(width.value, zoom.value))
  const duration = () => state.duration || 1
  let scroll = 0

  // With a duration of 10, a lane 1000 wide and a scroll of 200, time 5 is at 500 - 200 = 300, and
  // `timeAt(300)` gives 5 again.
  const offsetOf = (time: number) => (time / duration()) * layout.value.laneWidth - scroll
  const timeAt = (offset: number) => ((scroll + offset) / layout.value.laneWidth) * duration()
  const centre = () => layout.value.visibleLaneWidth / 2

  /** After the next render, when the lanes have their new width; the last wish counts. */
  function show(time: number, offset?: number) {
    const { laneWidth, visibleLaneWidth } = layout.value
    scroll = timelineScrollFor(time, duration(), laneWidth, visibleLaneWidth, offset)
    // Kept apart, since a scroll event before the next tick can overwrite `scroll`.
    const wanted = scroll
    void nextTick(() => viewport.value?.scrollTo({ left: (scroll = wanted) }))
  }

  /** What is at the offset stays there: by default the playhead if it is in view, else the centre. */
  function setZoom(wanted: number, anchor?: number) {
    if (isDragging() || timelineZoomLevel(wanted) === zoom.value) return
    const playhead = offsetOf(state.time)
    const offset =
      anchor ?? (playhead >= 0 && playhead <= layout.value.visibleLaneWidth ? playhead : centre())
    // Must be read before the zoom changes, because `timeAt` uses the current layout.
    const time = timeAt(offset)
    zoom.value = timelineZoomLevel(wanted)
    show(time, offset)
  }

  function reveal(time: number) {
    const [offset, visible] = [offsetOf(time), layout.value.visibleLaneWidth]
    if (offset < 0) show(time, 20)
    else if (offset < 12 || offset > visible - 12) show(time, visible - 20)
  }

  useEventListener(viewport, 'scroll', () => (scroll = viewport.value!.scrollLeft), { passive: true })
  useEventListener(
    viewport,
    'wheel',
    event => {
      if (!event.ctrlKey && !event.metaKey) return
      event.preventDefault()
      const { labelWidth, visibleLaneWidth } = layout.value
      const offset = event.clientX - viewport.value!.getBoundingClientRect().left - labelWidth - LANE_GAP / 2
      // Only the sign of the delta counts, so each event moves the zoom by half a step, however
      // far the wheel turned.
      setZoom(zoom.value - Math.sign(event.deltaY) * 0.5, clamp(offset, 0, visibleLaneWidth))
    },
    { passive: false },
  )
  useResizeObserver(viewport, () => {
    // Taken before the width changes. A client width of 0, as of a hidden element, keeps the last
    // width.
    const time = timeAt(centre())
    width.value = viewport.value?.clientWidth || width.value
    show(time)
  })
  watch(
    () => state.time,
    time => state.playing && followPlayhead.value && reveal(time),
  )

  return reactive({
    ...{ viewport, zoom, followPlayhead, layout, setZoom, reveal },
    showPlayhead: () => show(state.time),
    fitAll() {
      zoom.value = 1
      show(0)
    },
    visibleTimeRange: () => ({
      start: Math.max(0, timeAt(0)),
      end: Math.min(duration(), timeAt(layout.value.visibleLaneWidth)),
    }),
  })
}
