/*
 * Makes new sound files with ffmpeg: changed in speed, cut and joined, or converted. A run checks
 * the request, probes the source, picks a target, runs one command and probes what came out.
 * extractAudioForNode uses the same run for sounds that the page can't play, and for video
 * containers that turn out to hold no picture.
 */
import { failure, StatusError } from '#contracts/errors'
import { bareType } from '#contracts/media/media-formats'
import type { FfmpegCommandFactory } from '#renderer/canvas/node-kit/ffmpeg/browser-ffmpeg'
import {
  audioExportFormats,
  isBrowserPlayableAudio,
  playableFormatFor,
  type AudioFormat,
} from './audio-types.ts'
import { normalizeAudioPath, withoutExtension } from './media-path.ts'
import { audioOutputTarget, fastStart, mediaOutputTarget } from './output-targets.ts'
import { defaultAudioStream, exactTime, positive } from './probe.ts'
import { ffprobeFile, runFfmpegCommand } from './run-command.ts'
import { atempoChain } from './tempo.ts'
import { runVideoOperation } from './video-operation.ts'

/** Seconds of a source. */
export type TimeRange = { start: number; end: number }

export type AudioChange =
  | { action: 'speed'; speed: number }
  /** Joined in this order. Times `fromPlayer` may pass the end: a player reckons the length in its own way. */
  | { action: 'clip'; segments: readonly TimeRange[]; fromPlayer?: boolean }
  | { action: 'convert'; format: AudioFormat }

/** The result's extension takes the place of the path's own. */
export type AudioOperation = AudioChange & { outputPath: string }
export type AudioOperationResult = { duration: number; path: string; mimeType: string }

/** Makes a new file from a sound. Changed sounds are WAV, so that working on them again loses nothing. */
export async function runAudioOperation(
  ffmpeg: FfmpegCommandFactory,
  source: string,
  operation: AudioOperation,
  signal?: AbortSignal,
): Promise<AudioOperationResult> {
  signal?.throwIfAborted()
  const { action, outputPath } = operation
  assertOtherFile(source, outputPath)
  if (!['speed', 'clip', 'convert'].includes(action)) throw failure('未知的音频处理操作')
  // `hasOwn` keeps inherited names such as `toString` from passing as a format.
  if (action === 'convert' && !Object.hasOwn(audioExportFormats, operation.format))
    throw failure('不支持的音频格式')
  const tempo = action === 'speed' ? atempoChain(operation.speed, '音频速度须在 0.1 至 4 倍之间') : []

  const probe = await ffprobeFile(ffmpeg, source, signal)
  const sound = defaultAudioStream(probe)
  if (!sound) throw failure('文件不包含音轨')
  // Either length may be missing, so the longer one counts: none for the stream and 12.5 for the
  // container gives 12.5. Zero means that neither is usable.
  const duration = Math.max(positive(sound.duration) ?? 0, positive(probe.format?.duration) ?? 0)
  if (!duration) throw failure('无法读取有效的音频时长')
  // Against Infinity an end may lie past the sound, where atrim simply stops, but each start must
  // still come before its end.
  if (action === 'clip' && !areValidRanges(operation.segments, operation.fromPlayer ? Infinity : duration))
    throw failure('每个片段须满足 0 ≤ 开始时间 < 结束时间 ≤ 音频时长')

  const unchanged = action === 'speed' && operation.speed === 1
  const target =
    action === 'convert'
      ? mediaOutputTarget(outputPath, operation.format, audioExportFormats[operation.format].codec)
      : audioOutputTarget(outputPath, sound, unchanged, probe)
  // Asked again because the target's extension can differ from that of `outputPath`, and so may
  // name the source after all.
  assertOtherFile(source, target.path)

  const command = ffmpeg(source).output(target.path).noVideo().audioCodec(target.codec).format(target.format)
  // A clip takes the output of its filter graph, by label; the others take the source's stream
  // directly, by its index in the file.
  command.outputOptions('-map', action === 'clip' ? '[result]' : `0:${sound.index}`, ...fastStart(target))
  if (action === 'convert') command.outputOptions(audioExportFormats[operation.format].options)
  else if (action === 'clip') command.complexFilter(joiningFilters(operation.segments, sound.index))
  else if (!unchanged) command.audioFilters(tempo)
  await runFfmpegCommand(command, signal)

  // The length returned is measured on the new file, not reckoned from the request, and a file
  // without sound or length counts as a failure.
  const made = await ffprobeFile(ffmpeg, target.path, signal)
  const length = positive(made.format?.duration)
  if (!length || !defaultAudioStream(made)) throw failure('生成的音频文件无效')
  return { duration: length, path: target.path, mimeType: target.mimeType }
}

/** A sound that the page can play, beside a video or a sound that it can't; nothing where the file is one already. */
export async function extractAudioForNode(
  ffmpeg: FfmpegCommandFactory,
  source: string,
  mimeType: string,
  signal?: AbortSignal,
): Promise<{ path: string; mimeType: string } | undefined> {
  if (isBrowserPlayableAudio(mimeType)) return
  const outputPath = `${withoutExtension(source)}-audio.m4a`
  const change = (wanted: AudioChange) => runAudioOperation(ffmpeg, source, { ...wanted, outputPath }, signal)
  // The format's extension replaces `.m4a`, so a lossless source ends up as FLAC.
  if (!bareType(mimeType).startsWith('video/'))
    return change({ action: 'convert', format: playableFormatFor(mimeType) })
  try {
    return (
      await runVideoOperation(ffmpeg, source, { action: 'extractAudio', audioPath: outputPath }, signal)
    ).audio
  } catch (error) {
    // Anything else, an abort included, goes on to the caller. Speed 1 adds no tempo filter, so
    // this just takes the sound out.
    if (!(error instanceof StatusError && error.code === 'NO_PICTURE')) throw error
    return change({ action: 'speed', speed: 1 }) // a sound in a film's container
  }
}

/**
 * An empty list is invalid, and so is NaN, which fails each comparison. Ranges may overlap or come
 * in any order, since they're joined as listed.
 */
export const areValidRanges = (ranges: readonly TimeRange[], duration: number) =>
  ranges.length > 0 && ranges.every(({ start, end }) => start >= 0 && start < end && end <= duration)

function assertOtherFile(source: string, output: string) {
  if (normalizeAudioPath(source) === normalizeAudioPath(output)) throw failure('输出文件不能覆盖原音频')
}

/**
 * Each part's clock is set back to zero, because concat expects its inputs to begin there. Two
 * ranges end in `[part0][part1]concat=n=2:v=0:a=1[result]`, and `[result]` is the label that the
 * command maps.
 */
const joiningFilters = (segments: readonly TimeRange[], stream: number) => [
  ...segments.map(
    ({ start, end }, number) =>
      `[0:${stream}]atrim=start=${exactTime(start)}:end=${exactTime(end)},asetpts=PTS-STARTPTS[part${number}]`,
  ),
  `${segments.map((_, number) => `[part${number}]`).join('')}concat=n=${segments.length}:v=0:a=1[result]`,
]
