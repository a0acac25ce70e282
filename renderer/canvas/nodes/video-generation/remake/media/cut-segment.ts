import { clamp } from '@vueuse/core'
import { failure } from '#contracts/errors'
import type { FfmpegCommandFactory } from '#renderer/canvas/node-kit/ffmpeg/browser-ffmpeg'
import { normalizeRemakeRanges } from '#renderer/canvas/nodes/video-generation/remake/remake-ranges'
import { justBefore, shownFrameTime } from '#renderer/canvas/tools/ffmpeg/grab-frame'
import { normalizeMediaPath } from '#renderer/canvas/tools/ffmpeg/media-path'
import { runFfmpegCommand } from '#renderer/canvas/tools/ffmpeg/run-command'
import { remakeLimits, type RemakeRange } from '#renderer/canvas/tools/video/rules/remake-draft'
import {
  ENCODING,
  framesFilter,
  frameTolerance,
  probeRemakeSource,
  probeRemakeVideo,
  sameVideoGeometry,
} from './remake-video.ts'

/** The rates that the model takes. */
const FPS = { least: 23.8, most: 30 }

/** Writes a stretch of a video as a silent clip for the model, and tells what it has become. */
export async function cutRemakeSegment(
  ffmpeg: FfmpegCommandFactory,
  path: string,
  range: RemakeRange,
  output: string,
  signal?: AbortSignal,
) {
  if (normalizeMediaPath(path) === normalizeMediaPath(output)) throw failure('输出文件不能覆盖原视频')
  const source = await probeRemakeSource(ffmpeg, path, signal)
  const { start, end } = normalizeRemakeRanges([range], source.duration)[0]!
  const keepsRate = source.fps >= FPS.least && source.fps <= FPS.most
  const { rate, fps } = keepsRate ? source : { rate: String(FPS.most), fps: FPS.most }

  // from the frame at which the merge puts it back: `fps` takes each to the nearest place
  const from = source.begins + Math.round(start * source.fps) / source.fps
  const latest = from + 0.499 / source.fps
  const shown = start ? await shownFrameTime(ffmpeg, path, source.probe, latest, signal) : source.begins
  const skipped = Math.max(0, Math.round((from - shown) * fps))
  const { shortest, longest } = remakeLimits
  const frames = clamp(Math.round((end - start) * fps), Math.ceil(shortest * fps), Math.floor(longest * fps))
  const command = ffmpeg(path)
    .seekInput(justBefore(shown))
    .output(output)
    .noAudio()
    .videoFilters(framesFilter(rate, skipped, skipped + frames, source))
    .videoCodec('libx264')
    .format('mp4')
    .outputOptions('-map', `0:${source.picture.index}`, '-r', rate, ...ENCODING)
  await runFfmpegCommand(command, signal)

  const clip = await probeRemakeVideo(ffmpeg, output, signal)
  const isRight =
    sameVideoGeometry(clip, source) &&
    clip.duration >= shortest &&
    Math.abs(clip.duration - (end - start)) <= frameTolerance(clip.fps) &&
    Math.abs(clip.fps - fps) <= 0.01 &&
    !clip.sounds.length
  if (!isRight) throw failure('重拍片段实际时长不符合要求，请重新选择范围')
  return { duration: clip.duration, width: clip.geometry.width, height: clip.geometry.height, fps: clip.fps }
}
