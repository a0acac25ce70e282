import { clamp } from '@vueuse/core'
import { computed, ref, shallowReactive, shallowRef, watch } from 'vue'
import { areValidRanges, type TimeRange } from '#renderer/canvas/tools/ffmpeg/audio-operation'
import { lengthOf, partAt, placeParts, type AudioEdit } from './audio-edit.ts'

export type AudioEditing = ReturnType<typeof useAudioEdit>

/** The player of the whole source. */
export type EditPreview = {
  currentTime: number
  playing: boolean
  seekTo: (time: number) => void
  pause: () => void
}

/**
 * An edit with its undo steps, and a player that skips what is cut. It begins once the source's length is known: with
 * the given ranges, or else with all of the source.
 */
export function useAudioEdit(
  preview: () => EditPreview | null,
  sourceLength: () => number,
  ranges: readonly TimeRange[],
) {
  const segments = shallowRef<AudioEdit['segments']>([])
  const selected = ref(0)
  const playhead = ref(0)
  const past = shallowReactive<AudioEdit[]>([])
  const future = shallowReactive<AudioEdit[]>([])
  const edit = computed(() => ({
    segments: segments.value,
    selected: selected.value,
    playhead: playhead.value,
  }))
  const parts = computed(() => placeParts(segments.value))
  const total = computed(() => lengthOf(parts.value))
  /** The part that the player is in. */
  let cursor = 0

  watch(
    sourceLength,
    end => {
      const first = ranges.length ? ranges : [{ start: 0, end }]
      if (end && !past.length && !future.length)
        apply({ segments: first.map(range => [range]), selected: 0, playhead: 0 })
    },
    { immediate: true },
  )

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

  function apply(next: AudioEdit) {
    segments.value = next.segments
    seek(next.playhead)
    selected.value = next.selected
  }

  function step(from: AudioEdit[], to: AudioEdit[]) {
    if (!from.length) return
    to.push(edit.value)
    apply(from.pop()!)
  }

  watch(
    () => preview()?.currentTime,
    time => {
      const [part, next] = [parts.value[cursor], parts.value[cursor + 1]]
      if (!part || time === undefined) return
      playhead.value = part.offset + clamp(time - part.start, 0, part.length)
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
    canUndo: computed(() => past.length > 0),
    canRedo: computed(() => future.length > 0),
    seek,
    /** When the player begins to play. */
    resume: () => cue(playhead.value >= total.value - 0.01 ? 0 : playhead.value),
    commit(next: AudioEdit | undefined) {
      if (!next) return
      past.push(edit.value)
      future.length = 0
      apply(next)
    },
    undo: () => step(past, future),
    redo: () => step(future, past),
  }
}
