import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { FfmpegProgress } from '#contracts/media/ffmpeg'
import { colourTags, coloursFor, convertedTo, readColours } from '#contracts/media/film-colours'
import type { Size } from '#renderer/canvas/core/graph/box'
import type { FfmpegCommandFactory } from '#renderer/canvas/node-kit/ffmpeg/browser-ffmpeg'
import type { TimeRange } from './audio-operation.ts'
import { beginReading } from './clip-run-up.ts'
import { clipEditOutputSize, sameShape, scaleClipOutput } from './clip-size.ts'
import {
  audioStreams,
  exactTime,
  positive,
  primaryVideoStream,
  type Probe,
  type ProbeStream,
  soundLayout,
} from './probe.ts'
import { ffprobeFile, runFfmpegCommand } from './run-command.ts'
import { displaySize } from './video-geometry.ts'

export type ClipEditInput = TimeRange & {
  path: string
  /** The film's length in a player, where one has told it. */
  duration?: number
}

export type ClipExportOptions = {
  signal?: AbortSignal
  /** Told how much of the film is made, from 0 to 1. */
  onProgress?: (share: number) => void
}

/** In seconds. */
export const SHORTEST_CLIP = 0.1

/** Joins clips into one MP4: each fitted into the frame with black bars, each with a stereo sound or silence. */
export async function exportClipEdit(
  ffmpeg: FfmpegCommandFactory,
  clips: readonly ClipEditInput[],
  ratio: string,
  resolution: string,
  output: string,
  { signal, onProgress }: ClipExportOptions = {},
): Promise<Size> {
  if (!clips.length) throw failure('请先连接要剪辑的视频')
  const probes = await Promise.all(clips.map(({ path }) => ffprobeFile(ffmpeg, path, signal)))
  const { fps, ...largest } = clipEditOutputSize(probes, ratio)
  const size = scaleClipOutput(largest, resolution)
  const seconds = clips.reduce((sum, { start, end }) => sum + end - start, 0)
  const begins = await Promise.all(
    // what can't be searched is read from its beginning
    clips.map((clip, at) => beginReading(ffmpeg, clip, probes[at]!, signal).catch(() => 0)),
  )
  const filters = clips.flatMap((clip, at) => clipFilters(clip, probes[at]!, at, begins[at]!, size, fps))
  const joining = `${clips.map((_, number) => `[v${number}][a${number}]`).join('')}concat=n=${clips.length}:v=1:a=1[all][a]`

  const command = ffmpeg()
  for (const [number, { path }] of clips.entries()) {
    command.input(path)
    const from = begins[number]
    if (from) command.seekInput(from).inputOptions('-noaccurate_seek')
  }
  command
    .complexFilter([...filters, joining, `[all]${colourTags(coloursFor(size.height))}[v]`])
    .output(output)
    .videoCodec('libx264')
    .audioCodec('aac')
    .outputOptions('-map', '[v]', '-map', '[a]', '-r', String(fps))
    .outputOptions('-pix_fmt', 'yuv420p', '-movflags', '+faststart', '-preset', 'fast')
    .on('progress', ({ frames }: FfmpegProgress) => onProgress?.(Math.min(1, frames / (seconds * fps))))
  await runFfmpegCommand(command, signal)

  const made = await ffprobeFile(ffmpeg, output, signal)
  if (!primaryVideoStream(made) || !positive(made.format?.duration)) throw failure('生成的媒体文件无效')
  return size
}

/**
 * Picture and sound are both filled in before they are cut: a sound that begins late stays late, and a stretch in which
 * the picture stands still has frames, also at the end. The picture's times go on counting from the film's beginning,
 * though the file is read from a later second on, so that its frames are the same as if all of it had been read.
 */
function clipFilters(clip: TimeRange, probe: Probe, number: number, from: number, frame: Size, fps: number) {
  const { width, height } = frame
  const picture = primaryVideoStream(probe)
  const duration = clipLength(probe, picture)
  if (!picture || !duration) throw failure('无法读取有效的视频时长')
  const start = exactTime(Math.min(clip.start, duration))
  const end = exactTime(Math.min(Math.max(start, clip.end), duration))
  const length = exactTime(end - start)
  if (!(length >= SHORTEST_CLIP)) throw failure(msg`片段 ${number + 1} 太短`)

  const range = `start=${start}:end=${end}`
  const bars = sameShape(displaySize(picture), frame)
    ? ''
    : ':force_original_aspect_ratio=decrease:force_divisible_by=2'
  // a browser's WebM doesn't tell where its picture ends
  const endsBefore = picture.duration ? duration > Number(picture.duration) : !picture.tags?.DURATION
  const held = endsBefore ? `,tpad=stop_mode=clone:stop_duration=${end}` : ''
  const pictureFilters = [
    `setpts=round(PTS+${from}/TB),fps=${fps}:start_time=0${held},trim=${range},setpts=PTS-STARTPTS,${readColours(picture)}`,
    `scale=iw*sar:ih,scale=${width}:${height}${bars}:${convertedTo(coloursFor(height))}`,
    `pad=${width}:${height}:(ow-iw)/2:(oh-ih)/2,setsar=1`,
  ]
  const [sound] = audioStreams(probe)
  const soundFilters = sound
    ? [
        `[${number}:${sound.index}]atrim=start=0,aresample=48000:async=1:first_pts=0`,
        // counted anew, for the silence after a sound that has ended before
        `apad=whole_dur=${exactTime(end - from)},asetpts=N,atrim=start=${exactTime(start - from)}:duration=${length}`,
        `asetpts=PTS-STARTPTS,${soundLayout(sound, 'stereo')}`,
      ]
    : [`anullsrc=r=48000:cl=stereo,atrim=duration=${length},asetpts=PTS-STARTPTS`]
  return [
    `[${number}:${picture.index}]${pictureFilters.join()}[v${number}]`,
    `${soundFilters.join()}[a${number}]`,
  ]
}

/** Most sounds end a moment after their picture. One that goes on belongs to a recording that stands still at its end. */
function clipLength({ format }: Probe, picture?: ProbeStream) {
  const whole = positive(format?.duration)
  const shown = positive(picture?.duration) ?? whole
  return whole && shown && whole - shown > 0.25 ? whole : shown
}
