import type { TimeRange } from '#renderer/canvas/tools/ffmpeg/audio-operation'

/** Ranges of the source that are shown and selected as one block. */
export type AudioClipSegment = readonly TimeRange[]

/** What is kept of a sound, in order. The playhead counts seconds of the result. */
export type AudioEdit = { segments: readonly AudioClipSegment[]; selected: number; playhead: number }

/** An edit with its undo steps. Until something is cut there's no `now`: then it is all of the sound. */
export type AudioCuts = { past: readonly AudioEdit[]; now?: AudioEdit; future: readonly AudioEdit[] }

/** Each range is a segment of its own. */
export const startWith = (ranges: readonly TimeRange[]): AudioCuts => ({
  past: [],
  now: ranges.length ? { segments: ranges.map(range => [range]), selected: 0, playhead: 0 } : undefined,
  future: [],
})

/** A range of the source at its place in the result. */
export type PlacedPart = TimeRange & { segment: number; offset: number; length: number }

/** No split leaves less than this, in seconds; a hair is allowed for rounding. */
const SHORTEST = 0.01 - 1e-9

export const lengthOf = (parts: readonly TimeRange[]) =>
  parts.reduce((sum, { start, end }) => sum + end - start, 0)

export const offsetOf = (segments: AudioEdit['segments'], index: number) =>
  lengthOf(segments.slice(0, index).flat())

export function placeParts(segments: AudioEdit['segments']): PlacedPart[] {
  let end = 0
  return segments.flatMap((parts, segment) =>
    parts.map(part => {
      const placed = { ...part, segment, offset: end, length: part.end - part.start }
      end += placed.length
      return placed
    }),
  )
}

/** Which of the parts plays at a time of the result; the last one at its end. */
export function partAt(parts: readonly PlacedPart[], time: number) {
  const index = parts.findIndex(({ offset, length }) => offset + length > time + 1e-9)
  return index < 0 ? parts.length - 1 : index
}

/** Cuts the selected segment in two at the playhead; nothing where that is too near to one of its ends. */
export function splitSegment({ segments, selected, playhead }: AudioEdit): AudioEdit | undefined {
  const parts = segments[selected] ?? []
  const cut = playhead - offsetOf(segments, selected)
  if (cut < SHORTEST || lengthOf(parts) - cut < SHORTEST) return
  const placed = placeParts([parts]).map(({ start, end, offset }) => ({
    start,
    end,
    at: start + cut - offset,
  }))
  const isLong = ({ start, end }: TimeRange) => end - start > 1e-6
  const left = placed.map(({ start, end, at }) => ({ start, end: Math.min(end, at) })).filter(isLong)
  const right = placed.map(({ start, end, at }) => ({ start: Math.max(start, at), end })).filter(isLong)
  return { segments: segments.toSpliced(selected, 1, left, right), selected: selected + 1, playhead }
}

/** Joins the selected segment to the one before it, the first one to the second. */
export function glueSegment({ segments, selected, playhead }: AudioEdit): AudioEdit | undefined {
  if (segments.length < 2) return
  const first = Math.max(0, selected - 1)
  return {
    segments: segments.toSpliced(first, 2, segments.slice(first, first + 2).flat()),
    selected: first,
    playhead,
  }
}

export function deleteSegment({ segments, selected }: AudioEdit): AudioEdit | undefined {
  if (!segments[selected]) return
  const rest = segments.toSpliced(selected, 1)
  const next = Math.max(0, Math.min(selected, rest.length - 1))
  return { segments: rest, selected: next, playhead: offsetOf(rest, next) }
}

/** To a hundredth of a second, as 1:05.50. */
export function editTime(seconds: number) {
  const hundredths = Number.isFinite(seconds) ? Math.round(Math.max(0, seconds) * 100) : 0
  return `${Math.floor(hundredths / 6000)}:${((hundredths % 6000) / 100).toFixed(2).padStart(5, '0')}`
}
