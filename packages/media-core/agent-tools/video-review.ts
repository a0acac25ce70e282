/*
 * Lets a model see a film through a few still frames. The tool checks its arguments, and
 * sampleVideo then finds the file, waits for the media tools, probes the film once and runs ffmpeg
 * once for each moment. The probe's stream index, colours and length decide what is cut and how
 * late a frame may be sought. Both programs run through output, which limits their time and size
 * and turns a failure into words for the user.
 */
import type { ExecutableAgentTool } from '#contracts/agent/tool-definition'
import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import { AS_JPEG, readColours } from '#contracts/media/film-colours'
import { mapAsync } from '#contracts/sequential'
import { untilAborted } from '#contracts/until-aborted'
import { ffmpegPath, ffprobePath, runTool } from '#media-core/run-tool'
import {
  frameRate,
  imagePart,
  isJpeg,
  type MediaSource,
  onDisk,
  type ProbedMedia,
  reviewResult,
  textPart,
} from './model-media.ts'
import { NOTES, videoReviewDefinition } from './tool-texts.ts'

/** How many frames spread over the film, or those at these seconds. */
export type Sampling = { path: string; frameCount?: number; timestamps?: number[] }

/** Films only: a playlist would lead ffmpeg to other files. */
const INPUT = [
  ...['-protocol_whitelist', 'file,pipe'],
  ...['-format_whitelist', 'mov,matroska,webm,avi,flv,mpeg,mpegvideo,mpegts,ogg,asf,mxf,h264,hevc'],
]

/** One call shows a model no more. */
const MAX_FRAMES = 8

/** `inspectVideo`: models can't watch a film, so they get small frames of it with their times. */
export function createVideoReviewTool(source: MediaSource) {
  return {
    ...videoReviewDefinition(MAX_FRAMES),
    async execute(args, { signal = source.signal } = {}) {
      // A signal given with the call replaces the source's own, and must be in the source, as
      // sampleVideo takes it from there.
      const { summary, frames } = await sampleVideo({ ...source, signal }, readSampling(args, MAX_FRAMES))
      // Frames and samples have the same order and length, so the index pairs each picture with
      // the time it was sought at.
      const timed = frames.flatMap((frame, index) => [
        textPart(NOTES.frame(index + 1, summary.samples[index]!.seekSeconds)),
        frame,
      ])
      return reviewResult(summary, timed)
    },
  } satisfies ExecutableAgentTool
}

/**
 * Checks again what the schema asks, as well as what it only describes: that a count and times
 * don't come together.
 */
function readSampling({ path, frameCount, timestamps }: JsonRecord, most: number): Sampling {
  if (typeof path !== 'string' || !path.trim() || path.length > 1024) throw failure('请选择工作区视频')
  if (frameCount !== undefined && timestamps !== undefined) throw failure('采样帧数与时间点请任选一种')
  const fits = (count: unknown): count is number =>
    Number.isInteger(count) && Number(count) >= 1 && Number(count) <= most
  if (frameCount !== undefined && !fits(frameCount)) throw failure('每次可查看1–8帧画面')
  // An undefined count is passed on as it is, and the default in sampleVideo makes it 6.
  if (timestamps === undefined) return { path, frameCount }
  // The length goes through the same test as a count, so an empty list fails; the Set is smaller
  // than the list when a time comes twice.
  const sound =
    Array.isArray(timestamps) &&
    fits(timestamps.length) &&
    new Set(timestamps).size === timestamps.length &&
    timestamps.every(time => Number.isFinite(time) && time >= 0)
  if (!sound) throw failure('采样时间点无效')
  return { path, timestamps }
}

export async function sampleVideo(source: MediaSource, { path, frameCount = 6, timestamps }: Sampling) {
  const { workspaceFiles, signal } = source
  const file = await workspaceFiles.locate(path)
  await untilAborted(Promise.resolve(source.ensureMediaTools?.()), signal)

  return onDisk(file, async film => {
    const { stream, colours, ...facts } = await probe(film, signal)
    // there is no frame at the very end
    const last = Math.max(0, rounded(facts.duration - Math.max(0.1, facts.fps && 1 / facts.fps)))
    // Sorting a copy leaves the caller's list as it was and gives the frames in the order of the
    // film.
    const moments = timestamps?.toSorted((one, other) => one - other) ?? spread(frameCount, last)
    if (moments.some(moment => moment >= facts.duration)) throw failure('采样时间点超出视频时长')
    // A time within the film but after its last frame is moved back: of 10 seconds at 25 frames a
    // second, last is 9.9, so 9.95 is sought at 9.9. The summary keeps both times.
    const samples = moments.map(moment => ({ requestedSeconds: moment, seekSeconds: Math.min(moment, last) }))
    return {
      frames: await mapAsync(samples, ({ seekSeconds }) =>
        frameAt(film, stream, colours, seekSeconds, signal),
      ),
      summary: { path: file.path, ...facts, frameCount: samples.length, samples, limitation: NOTES.sampled },
    }
  })
}

const rounded = (seconds: number) => Number(seconds.toFixed(3))

/**
 * Both ends are included: six frames up to 9.9 lie at 0, 1.98, 3.96, 5.94, 7.92 and 9.9. A single
 * frame is taken from the middle, which also avoids dividing by zero.
 */
const spread = (count: number, last: number) =>
  Array.from({ length: count }, (_none, index) =>
    rounded(count === 1 ? last / 2 : (last * index) / (count - 1)),
  )

async function probe(film: string, signal?: AbortSignal) {
  const args = ['-v', 'error', ...INPUT, '-show_streams', '-show_format', '-of', 'json', film]
  const { format, streams = [] }: ProbedMedia = JSON.parse(String(await output(ffprobePath(), args, signal)))
  // Cover art is listed as a video stream too, but is no film.
  const video = streams.find(
    ({ codec_type, disposition }) => codec_type === 'video' && !disposition?.attached_pic,
  )
  // A missing or unreadable length becomes NaN, which gives way to the length of the whole file;
  // the test below refuses NaN as well as zero.
  const duration = Number(video?.duration) || Number(format?.duration)
  if (!video?.width || !video.height || !(duration > 0)) throw failure('素材中没有可采样的视频画面')
  const { index: stream, width, height } = video
  // Area and longer side are limited separately: 16384 wide passes with a height of up to 4096,
  // while a very long thin strip fails despite its small area.
  if (width * height > 8192 * 8192 || Math.max(width, height) > 16_384)
    throw failure('视频尺寸过大，请选择较小尺寸的参考视频')
  const hasAudio = streams.some(({ codec_type }) => codec_type === 'audio')
  const colours = readColours(video)
  return { stream, colours, duration, width, height, fps: frameRate(video.avg_frame_rate), hasAudio }
}

async function frameAt(film: string, stream: number, colours: string, seconds: number, signal?: AbortSignal) {
  // With -ss before -i, ffmpeg seeks in the input rather than decoding everything up to that time.
  // The frame is fitted into 512 by 512, so 1920×1080 becomes 512×288.
  const args = [
    ...['-nostdin', '-v', 'error', '-ss', String(seconds), ...INPUT, '-i', film, '-map', `0:${stream}`],
    ...['-frames:v', '1', '-vf', `${colours},scale=512:512:force_original_aspect_ratio=decrease:${AS_JPEG}`],
    ...['-q:v', '4', '-f', 'image2pipe', '-vcodec', 'mjpeg', 'pipe:1'],
  ]
  const bytes = await output(ffmpegPath(), args, signal)
  // ffmpeg can end well without having written a frame, so the exit code alone doesn't prove that
  // there is a picture.
  if (!isJpeg(bytes)) throw failure('未取到这个时间点的画面，请选择更早的时间点')
  return imagePart(bytes, 'image/jpeg')
}

async function output(program: string, args: string[], signal?: AbortSignal) {
  const chunks: Buffer[] = []
  let size = 0
  function onOutput(chunk: Buffer) {
    // Counted before the chunk is kept, so that no more than 1 MiB of one run's output gathers in
    // memory.
    if ((size += chunk.length) > 1024 * 1024) throw failure('采样画面超过读取上限', 413)
    chunks.push(chunk)
  }
  const { code, timedOut } = await runTool(program, args, { signal, timeout: 30_000, onOutput })
  // Tested before the exit code, because a stopped program has no good code either and would be
  // told as a broken film.
  if (timedOut) throw failure('视频读取暂未完成，请稍后重新分析同一素材', 504)
  if (code !== 0) throw failure('无法读取这段视频，请检查素材是否完整或选择其他视频')
  return Buffer.concat(chunks)
}
