/*
 * Lets agents read the track, set trims and output, and start or stop the export. Each tool
 * answers with a fresh description of the state, or throws a refusal that says what to do next.
 * Trims and output can't be changed during an export, and a list of trims is checked in full
 * before any of it is stored.
 */
import { failure } from '#contracts/errors'
import type { TimeRange } from '#renderer/canvas/tools/ffmpeg/audio-operation'
import { SHORTEST_CLIP } from '#renderer/canvas/tools/ffmpeg/clip-export'
import { clipEditRatios, clipEditResolutions } from '#renderer/canvas/tools/ffmpeg/clip-size'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import { exportClipTool, getClipTool, setClipOutputTool, setClipTrimTool } from './clip-tools.ts'
import type { ClipExport } from './use-clip-export.ts'
import { trimmedLength, type Clip, type ClipTrack } from './use-clip-track.ts'

type WantedTrim = TimeRange & { source: string; sourceHandle: string }

/**
 * Milliseconds are enough, and this removes floating-point residue: 0.3 - 0.2 is
 * 0.09999999999999998 and becomes 0.1.
 */
const rounded = (seconds: number) => Number(seconds.toFixed(3))

/** The clip editor as agents use it. Only they read its refusals. */
export function useClipFunctions({ nodeTools }: NodeContext, track: ClipTrack, exporter: ClipExport) {
  const describeClipEdit = () => ({
    clips: track.clips.value.map((clip, index) => ({
      index: index + 1,
      source: clip.reference.source,
      sourceHandle: clip.reference.sourceHandle,
      label: clip.label,
      durationSeconds: clip.duration ?? null,
      trim: clip.trim ? { ...clip.trim } : null,
      trimmedSeconds: clip.trim ? rounded(trimmedLength(clip)!) : null,
    })),
    totalSeconds: rounded(track.total.value),
    ratio: track.ratio.value,
    resolution: track.resolution.value,
    ratios: clipEditRatios,
    resolutions: clipEditResolutions,
    ready: track.ready.value,
    export: exporter.status(),
  })

  function assertIdle() {
    if (exporter.running.value)
      throw failure(
        'A clip export is running. Wait for getClip export.status to finish, or call exportClip with cancel=true.',
        409,
      )
  }

  nodeTools.register({
    ...getClipTool,
    execute() {
      // Described before the lengths are asked for again, because that drops failed readings: the
      // agent sees 0 for a video that couldn't be read, not the null of one still loading.
      const summary = describeClipEdit()
      track.readDurations()
      return summary
    },
  })

  nodeTools.register({
    ...setClipTrimTool,
    execute({ trims }) {
      assertIdle()
      track.readDurations()
      // `checkedTrims` throws before anything is stored. Clips that aren't in the list keep their
      // trims.
      track.setTrims(checkedTrims(track.clips.value, trims))
      return describeClipEdit()
    },
  })

  nodeTools.register({
    ...setClipOutputTool,
    execute({ ratio, resolution }) {
      assertIdle()
      if (!ratio && !resolution) throw failure('Provide ratio or resolution.')
      if (ratio) track.ratio.value = ratio
      if (resolution) track.resolution.value = resolution
      return describeClipEdit()
    },
  })

  nodeTools.register({
    ...exportClipTool,
    execute({ cancel }) {
      // Stopping comes first in the object, so the status beside it already says cancelled.
      if (cancel) return { cancelled: exporter.stop(), export: exporter.status() }
      if (exporter.running.value) return { started: false, export: exporter.status() }
      // Clips that failed to load are read anew, so the call is refused as still loading and can
      // be repeated.
      track.readDurations()
      if (!track.clips.value.length) throw failure('Connect at least one video before exporting.')
      if (!track.ready.value)
        throw failure('Clip durations are still loading; call getClip until ready is true.', 409)
      exporter.start()
      return { started: true, export: exporter.status() }
    },
  })
}

/** By the clips' keys. One bad entry refuses them all. */
function checkedTrims(clips: readonly Clip[], wanted: readonly WantedTrim[]) {
  // Looks up each wanted trim among the present clips and collects the results apart from the
  // stored ones.
  const trims: Record<string, TimeRange> = {}
  for (const { source, sourceHandle, start, end } of wanted) {
    const clip = clips.find(
      ({ reference }) => reference.source === source && reference.sourceHandle === sourceHandle,
    )
    if (!clip)
      throw failure(`No clip for source ${source} / ${sourceHandle}; read the current clips with getClip.`)
    const { key, duration } = clip
    // Covers a length not yet read as well as the 0 of an unreadable video.
    if (!duration)
      throw failure(`The duration of clip ${source} is not loaded yet; call getClip again shortly.`, 409)
    // A little excess is allowed and then cut off: for a duration of 10, an end of 10.04 is stored
    // as 10, while 10.06 is refused.
    if (end > duration + 0.05) throw failure(`Clip ${source}: end ${end} exceeds its duration ${duration}.`)
    // Measured after the end is limited to the duration, and rounded so that 0.2 to 0.3 counts as
    // a full 0.1. An end before the start gives a negative length and fails too.
    if (rounded(Math.min(end, duration) - start) < SHORTEST_CLIP)
      throw failure(`Clip ${source}: end must be at least 0.1 seconds after start.`)
    if (key in trims) throw failure(`Clip ${source} / ${sourceHandle} is listed more than once.`)
    trims[key] = { start, end: Math.min(end, duration) }
  }
  return trims
}
