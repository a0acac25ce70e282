import { failure } from '#contracts/errors'
import { readColours, WITHOUT_TAGS } from '#contracts/media/film-colours'
import type { FfmpegCommandFactory } from '#renderer/canvas/node-kit/ffmpeg/browser-ffmpeg'
import { normalizeMediaPath } from './media-path.ts'
import { exactTime, finite, positive, primaryVideoStream, type Probe } from './probe.ts'
import { ffprobeFile, runFfmpegCommand } from './run-command.ts'

export type VideoFrameChoice = 'current' | 'first' | 'last'

/** Times that differ by less are the same frame's. */
const SAME_TIME = 0.0000001

/** Writes one frame as a PNG: the one shown at `time`, the first or the last. Tells its size and its own time. */
export async function grabVideoFrame(
  ffmpeg: FfmpegCommandFactory,
  source: string,
  output: string,
  frame: VideoFrameChoice,
  time: number,
  signal?: AbortSignal,
) {
  if (normalizeMediaPath(output) === normalizeMediaPath(source)) throw failure('截图不能覆盖原视频')
  const probe = await ffprobeFile(ffmpeg, source, signal)
  const { picture } = pictureSpan(probe)
  if (frame === 'current' && !Number.isFinite(time)) throw failure('无法读取有效的播放时间')
  const wanted = frame === 'last' ? Infinity : Math.max(0, time)
  const shown = frame === 'first' ? 0 : await shownFrameTime(ffmpeg, source, probe, wanted, signal)

  let written = false // a run that finds no frame ends well, without a file
  const command = ffmpeg(source)
    .seekInput(justBefore(shown))
    .output(output)
    .outputOptions('-map', `0:${picture.index}`, '-frames:v', '1')
    .noAudio()
    .videoFilters(`${readColours(picture)},${WITHOUT_TAGS}`)
    .videoCodec('png')
    .format('image2')
    .on('filenames', (paths: string[]) => (written = paths.length > 0))
  await runFfmpegCommand(command, signal)
  const made = written ? primaryVideoStream(await ffprobeFile(ffmpeg, output, signal)) : undefined
  const { width, height } = made ?? {}
  if (!width || !height) throw failure('截图未产生有效画面')
  return { width, height, time: shown }
}

/** Where to seek, so that rounding doesn't skip the frame of this time. */
export const justBefore = (frameTime: number) => exactTime(frameTime - 0.000001)

/**
 * When the frame began that is on the screen at a time. Rates vary and recordings stand still, so the frames are listed,
 * in a window around the time that doubles until it holds the answer.
 */
export async function shownFrameTime(
  ffmpeg: FfmpegCommandFactory,
  source: string,
  probe: Probe,
  time: number,
  signal?: AbortSignal,
) {
  const { picture, base, start, end } = pictureSpan(probe)
  for (let window = 1; ; window *= 2) {
    const from = Math.max(0, Math.min(time, end) - window)
    const to = Math.max(time, start) + window
    const interval = [from, to < end ? to : undefined].map(at =>
      at === undefined ? '' : (at + base).toFixed(6),
    )
    const listed = await ffprobeFile(ffmpeg, source, signal, [
      ...['-threads', '1', '-select_streams', String(picture.index), '-show_frames'],
      ...[
        '-show_entries',
        'frame=best_effort_timestamp_time,pts_time',
        '-read_intervals',
        interval.join('%'),
      ],
    ])
    const times = (listed.frames ?? [])
      .map(frame => (finite(frame.best_effort_timestamp_time ?? frame.pts_time) ?? NaN) - base)
      .filter(Number.isFinite)
    // frames are stored out of order: at the window's end, some that come earlier may not have been read
    const reordered = Math.max(0, finite(listed.streams?.[0]?.has_b_frames ?? picture.has_b_frames) ?? 0)
    if (to < end && !times.slice(0, -reordered - 1).some(at => at > time)) continue
    const earlier = times.filter(at => at <= time + SAME_TIME)
    if (earlier.length) return earlier.reduce((latest, at) => Math.max(latest, at), 0)
    if (from > 0) continue
    if (!times.length) throw failure('截图未产生有效画面')
    return times.reduce((first, at) => Math.min(first, at))
  }
}

/** From when to when a file has a picture, counted from the file's own beginning, `base`. */
function pictureSpan(probe: Probe) {
  const picture = primaryVideoStream(probe)
  const base = finite(probe.format?.start_time) ?? 0
  const start = (finite(picture?.start_time) ?? base) - base
  const length = positive(picture?.duration)
  const end = positive(length ? start + length : probe.format?.duration)
  if (!picture || !end) throw failure('原片不包含有效视频画面')
  return { picture, base, start, end }
}
