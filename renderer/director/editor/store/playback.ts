/*
 * Moves the playhead through a plan by elapsed real time, and lets it be sought, toggled and sped
 * up. Starting stamps the clock and sets the shared playing flag; beforeFrame then advances the
 * time from stamp to stamp and clears the flag at the end. Losing the window's focus, a visibility
 * change or a video export halts it.
 */
import { useEventListener } from '@vueuse/core'
import { reactive, ref, watch } from 'vue'
import { clamp } from '#director-document/math/vectors'
import type { EditorHost } from '#renderer/director/model/editor-host'
import type { EditorState } from './editor-state.ts'
import type { EditorView } from './view.ts'

export type Playback = ReturnType<typeof usePlayback>

export const playbackRates = [0.25, 0.5, 0.75, 1, 1.25, 1.5, 2]

/** The playhead. */
export function usePlayback(host: EditorHost, state: EditorState, view: EditorView) {
  const rate = ref(1)
  const pickedPlanId = ref('')
  let lastFrame = 0

  function play() {
    if (!state.ready || !host.result) return
    state.halt()
    view.enter('camera')
    // an anchor that films keeps its framing while the objects move
    state.heldView = state.filmingAnchor !== undefined
    if (state.time >= state.duration) state.time = 0
    if (!state.selectedAnchor) state.activeAnchorId = ''
    lastFrame = performance.now()
    state.playing = true
    view.refresh()
  }

  function seekTime(time: number | number[]) {
    state.halt()
    if (host.result) state.heldView = state.cameraRecording || state.filmingAnchor !== undefined
    if (!state.selectedAnchor) state.activeAnchorId = ''
    // Takes the first of several values; a missing one or NaN becomes 0.
    state.time = clamp([time].flat()[0] || 0, 0, state.duration)
    view.refresh()
  }

  // Waits until the picked plan is the loaded result and the editor is ready. The pick is cleared
  // before playing, so a later change of the same result does not start it again.
  watch(
    () => state.ready && host.result !== undefined && host.result.id === pickedPlanId.value,
    arrived => {
      if (!arrived) return
      pickedPlanId.value = ''
      state.time = 0
      play()
    },
    { flush: 'post' },
  )
  watch(
    () => host.exportingVideo,
    exporting => exporting && state.halt(),
  )
  useEventListener(window, 'blur', state.halt)
  useEventListener(document, 'visibilitychange', state.halt)

  return reactive({
    rate,
    seekTime,
    play,
    toggle: () => (state.playing ? state.halt() : play()),
    setRate: (wanted: number) => void (playbackRates.includes(wanted) && (rate.value = wanted)),

    /** Selects a plan, and plays it from its start. */
    pickPlan(planId: string) {
      pickedPlanId.value = planId
      host.selectPlan(planId)
    },

    beforeFrame() {
      if (!state.playing) return
      const now = performance.now()
      // At rate 2 a frame after 16 ms adds 0.032 s. At the end Math.min returns the duration
      // itself, so the equality test below is exact.
      state.time = Math.min(state.duration, state.time + ((now - lastFrame) / 1000) * rate.value)
      lastFrame = now
      view.refresh()
      if (state.time === state.duration) state.playing = false
    },
  })
}
