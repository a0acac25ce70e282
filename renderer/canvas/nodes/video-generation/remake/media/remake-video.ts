import { failure } from '#contracts/errors'
import { filmColours, readColours } from '#contracts/media/film-colours'
import type { FfmpegCommandFactory } from '#renderer/canvas/node-kit/ffmpeg/browser-ffmpeg'
import {
  audioStreams,
  frameRate,
  positive,
  primaryVideoStream,
  type Probe,
  type ProbeStream,
} from '#renderer/canvas/tools/ffmpeg/probe'
import { ffprobeFile } from '#renderer/canvas/tools/ffmpeg/run-command'
import { videoDisplayGeometry } from '#renderer/canvas/tools/ffmpeg/video-geometry'

/** A video that can be cut and joined to the frame. */
export type RemakeVideo = ReturnType<typeof remakeVideoInfo>

const MOST_FPS = 120
export const ENCODING = ['-preset', 'fast', '-crf', '16', '-pix_fmt', 'yuv420p', '-movflags', '+faststart']
const LAYOUTS = 'mono stereo 2.1 3.0 4.0 quad 5.0 5.0(side) 5.1 5.1(side) 6.1 7.1 7.1(wide)'.split(' ')
const LAYOUT_BY_COUNT: Record<number, string> = {
  1: 'mono',
  2: 'stereo',
  3: '2.1',
  4: 'quad',
  5: '5.0',
  6: '5.1',
  8: '7.1',
}

/** In seconds. */
export const frameTolerance = (fps: number) => Math.min(0.05, 1 / fps + 0.005)

export const probeRemakeVideo = async (ffmpeg: FfmpegCommandFactory, path: string, signal?: AbortSignal) =>
  remakeVideoInfo(await ffprobeFile(ffmpeg, path, signal))

/** Fails for all that would fail the merge, so that it does before anything is paid. */
export async function probeRemakeSource(ffmpeg: FfmpegCommandFactory, path: string, signal?: AbortSignal) {
  const video = await probeRemakeVideo(ffmpeg, path, signal)
  video.sounds.forEach(remakeAudioLayout)
  return video
}

function remakeVideoInfo(probe: Probe) {
  const picture = primaryVideoStream(probe)
  if (!picture) throw failure('文件不包含视频画面')
  const shown = videoDisplayGeometry(picture)
  const { text: rate, fps } = frameRate(picture)
  if (fps > MOST_FPS) throw failure('无法读取有效的视频帧率')
  const delay = streamDelay(probe, picture)
  // a frame more or less is only how the file was written; after a longer pause the first frame is held
  const begins = delay <= 1 / fps + 0.005 ? delay : 0
  const duration = delay - begins + streamDuration(probe, picture)
  // H.264 takes no odd side: `framesFilter` leaves out the last line
  const [width, height] = [shown.width - (shown.width % 2), shown.height - (shown.height % 2)]
  const pixelRatio = shown.sarNumerator / shown.sarDenominator
  const geometry = { ...shown, width, height, displayRatio: (width * pixelRatio) / height }
  const colours = filmColours(picture)
  return { probe, picture, sounds: audioStreams(probe), geometry, rate, fps, begins, duration, colours }
}

/** Of a stream, or of the file. */
function startTime({ format }: Probe, stream?: ProbeStream) {
  const start = Number(stream?.start_time ?? format?.start_time ?? 0)
  if (!Number.isFinite(start)) throw failure('无法读取有效的视频时间戳，请先转码')
  return start
}

/** How long after the file's beginning a stream has something to show or to play. */
export const streamDelay = (probe: Probe, stream: ProbeStream) =>
  Math.max(0, startTime(probe, stream) - startTime(probe))

export function streamDuration(probe: Probe, stream: ProbeStream) {
  const duration =
    positive(stream.duration) ?? positive(Number(probe.format?.duration) - streamDelay(probe, stream))
  if (!duration) throw failure('无法读取有效的视频时长')
  return duration
}

export function sameVideoGeometry({ geometry: one }: RemakeVideo, { geometry: other }: RemakeVideo) {
  const sameShape = Math.abs(one.displayRatio - other.displayRatio) <= 0.00001
  return one.width === other.width && one.height === other.height && sameShape
}

export function remakeAudioLayout({
  channels = 0,
  channel_layout: named = '',
  sample_rate,
}: Partial<ProbeStream>) {
  const layout = LAYOUTS.includes(named) ? named : LAYOUT_BY_COUNT[channels]
  if (!layout || channels < 1 || channels > 8) throw failure('暂不支持此音轨布局，请先转码')
  const rate = Number(sample_rate)
  return { channels, layout, rate: Number.isInteger(rate) && rate >= 8000 && rate <= 192_000 ? rate : 48_000 }
}

/**
 * Frames `first` up to `last` of what is at that rate, counted from the file's beginning: a picture that comes late or
 * ends too soon holds its first or last frame.
 */
export const framesFilter = (rate: string, first: number, last: number, { picture, geometry }: RemakeVideo) =>
  `crop=${geometry.width}:${geometry.height}:0:0,fps=${rate}:start_time=0,tpad=stop_mode=clone:stop=-1,trim=start_frame=${first}:end_frame=${last},setpts=PTS-STARTPTS,${readColours(picture)}`
