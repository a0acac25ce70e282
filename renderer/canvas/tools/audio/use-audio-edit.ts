/*
 * Keeps an edit in step with a player that knows just the whole source. The playhead counts
 * seconds of the result: cue turns them into a source time for the player, and the watcher on its
 * `currentTime` turns that back. New segments go through apply, so that `cursor` fits the parts
 * again.
 */
import { clamp } from '@vueuse/core'
import { computed, ref, shallowRef, watch } from 'vue'
import { areValidRanges } from '#renderer/canvas/tools/ffmpeg/audio-operation'
import { lengthOf, partAt, placeParts, startWith, type AudioCuts, type AudioEdit } from './audio-edit.ts'

export type AudioEditing = ReturnType<typeof useAudioEdit>

/** The player of the whole source. */
export type EditPreview = {
  currentTime: number
  playing: boolean
  seekTo: (time: number) => void
  pause: () => void
}

/** Cuts a sound, with a player that skips what is cut. `cuts` may outlast it; their fields are replaced at each step. */
export function useAudioEdit(preview: () => EditPreview | null, sourceLength: () => number, cuts: AudioCuts) {
  const segments = shallowRef<AudioEdit['segments']>([])
  const selected = ref(0)
  const playhead = ref(0)
  const edit = computed(() => ({
    segments: segments.value,
    selected: selected.value,
    playhead: playhead.value,
  }))
  const parts = computed(() => placeParts(segments.value))
  const total = computed(() => lengthOf(parts.value))
  /** The part that the player is in. */
  let cursor = 0

  // Waits while the length is 0. An edit already in `cuts` goes before the whole sound, so
  // reopening goes on where it was.
  watch(sourceLength, end => end && apply(cuts.now ?? startWith([{ start: 0, end }]).now!), {
    immediate: true,
  })

  // With 0-2 and 5-6 kept, time 2.5 is in the second part, at offset 2, so the player goes to 5 +
  // 2.5 - 2 = 5.5.
  function cue(time: number) {
    playhead.value = clamp(time, 0, total.value)
    cursor = partAt(parts.value, playhead.value)
    const part = parts.value[cursor]
    if (!part) return
    selected.value = part.segment
    preview()?.seekTo(part.start + playhead.value - part.offset)
  }

  function seek(time: number) {
    preview()?.pause()
    cue(time)
  }

  // Segments come first, since cue looks the playhead up in them; `selected` comes last, since cue
  // sets it too.
  function apply(next: AudioEdit) {
    segments.value = next.segments
    seek(next.playhead)
    selected.value = next.selected
  }

  // The present edit moves to the other list with its latest selection and playhead, so going back
  // restores those as well.
  function step(from: 'past' | 'future', to: 'past' | 'future') {
    const now = cuts[from].at(-1)
    if (!now) return
    Object.assign(cuts, { [from]: cuts[from].slice(0, -1), [to]: [...cuts[to], edit.value], now })
    apply(now)
  }

  watch(
    () => preview()?.currentTime,
    time => {
      const [part, next] = [parts.value[cursor], parts.value[cursor + 1]]
      if (!part || time === undefined) return
      playhead.value = part.offset + clamp(time - part.start, 0, part.length)
      // A paused player may rest at or past the end of a part without being moved on.
      if (time < part.end || !preview()!.playing) return
      if (!next) return preview()!.pause()
      if (next.start !== part.end) return cue(next.offset)
      selected.value = parts.value[++cursor]!.segment // nothing is cut here, and a seek would be heard
    },
  )

  return {
    edit,
    segments,
    selected,
    playhead,
    total,
    valid: computed(() => areValidRanges(parts.value, sourceLength())),
    canUndo: computed(() => cuts.past.length > 0),
    canRedo: computed(() => cuts.future.length > 0),
    seek,
    /** When the player begins to play. */
    resume: () => cue(playhead.value >= total.value - 0.01 ? 0 : playhead.value),
    commit(next: AudioEdit | undefined) {
      if (!next) return
      Object.assign(cuts, { past: [...cuts.past, edit.value], now: next, future: [] })
      apply(next)
    },
    undo: () => step('past', 'future'),
    redo: () => step('future', 'past'),
  }
}
