/*
 * Builds one MP4 from a source video and the clips that replace its ranges, then measures the
 * written file against the source. Source and clips are probed first, and the probed durations
 * decide which clips take part. The remaining ones become frame-counted pieces, from which the
 * picture and sound filters of a single ffmpeg command are made. The final check probes the output
 * anew, so the ids of the clips left out are returned only after that check has passed.
 */
import { failure } from '#contracts/errors'
import type { FfmpegCommandFactory } from '#renderer/canvas/node-kit/ffmpeg/browser-ffmpeg'
import { normalizeRemakeRanges } from '#renderer/canvas/nodes/video-generation/remake/remake-ranges'
import type { RemakeAudio } from '#renderer/canvas/nodes/video-generation/remake/remake-run'
import { normalizeMediaPath } from '#renderer/canvas/tools/ffmpeg/media-path'
import type { ProbeStream } from '#renderer/canvas/tools/ffmpeg/probe'
import { runFfmpegCommand } from '#renderer/canvas/tools/ffmpeg/run-command'
import type { RemakeRange } from '#renderer/canvas/tools/video/rules/remake-draft'
import { mergePieces, pictureFilters, soundFilters } from './merge-filters.ts'
import {
  ENCODING,
  frameTolerance,
  probeRemakeSource,
  probeRemakeVideo,
  sameVideoGeometry,
  streamDelay,
  streamDuration,
  type RemakeVideo,
} from './remake-video.ts'

export type Merge = {
  source: string
  parts: readonly (RemakeRange & { path: string })[]
  output: string
  audio: RemakeAudio
}

/** Models keep only roughly to a length. So many seconds too few are held on the last frame; what is too long is cut. */
const MOST_FITTED = 1 + 1e-6
const SOUND_TOLERANCE = 0.05
/**
 * The dispositions carried from a source track to the merged one; a flag that isn't listed here is
 * dropped.
 */
const DISPOSITIONS =
  'default dub original comment lyrics karaoke forced hearing_impaired visual_impaired clean_effects'.split(
    ' ',
  )

/** Whether MP4 takes the sound as it is. */
const isCopied = ({ codec_name = '' }: ProbeStream) => /^(aac|mp3|alac|ac3|eac3|opus)$/.test(codec_name)

/**
 * Writes the source with the clips in place of their ranges. Every other frame stays where it was. Clips that are much
 * too short or too long are left out, and their ids come back; where no clip fits, nothing is written.
 */
export async function mergeRemakeSegments(ffmpeg: FfmpegCommandFactory, merge: Merge, signal?: AbortSignal) {
  const { output, audio } = merge
  const inputs = [merge.source, ...merge.parts.map(({ path }) => path)].map(path => normalizeMediaPath(path))
  // Paths are compared in normalized form, so another spelling of an input's path is still caught
  // before ffmpeg could write over it.
  if (!merge.parts.length || inputs.includes(normalizeMediaPath(output)))
    throw failure('输出文件不能覆盖原视频或彼此覆盖')
  const source = await probeRemakeSource(ffmpeg, merge.source, signal)
  const parts = await Promise.all(
    normalizeRemakeRanges(merge.parts, source.duration).map(async range => {
      // Normalizing sorts the ranges by start, so a clip is found by its id and not by its place
      // in the list.
      const { path } = merge.parts.find(({ id }) => id === range.id)!
      return { range, path, clip: await probeRemakeVideo(ffmpeg, path, signal) }
    }),
  )
  // For a range of 4.10 s, a clip of 4.04 s is 0.06 s off and stays, while one of 3 s is 1.10 s
  // off and is left out.
  const isFitting = ({ range, clip }: (typeof parts)[number]) =>
    Math.abs(clip.duration - (range.end - range.start)) <= MOST_FITTED
  const fitting = parts.filter(isFitting)
  const misfits = parts.filter(part => !isFitting(part)).map(({ range }) => range.id)
  if (!fitting.length) return misfits

  const pieces = mergePieces(
    source,
    fitting.map(({ range }) => range),
    fitting.map(({ clip }) => clip),
  )
  // Generated sound gets one filtered track for each track of the source, and one even where the
  // source is silent. Original sound needs no filter: the list stays empty and `soundOptions` maps
  // the source's tracks directly.
  const tracks = audio === 'generated' ? [...Array(Math.max(1, source.sounds.length)).keys()] : []
  // The clips must be added in the same order as they were given to `mergePieces`, which numbers
  // its inputs from that order.
  const command = fitting
    .reduce((command, { path }) => command.input(path), ffmpeg(merge.source))
    .complexFilter([
      ...pictureFilters(source, pieces),
      ...tracks.flatMap(track => soundFilters(source, pieces, track)),
    ])
    .output(output)
    .videoCodec('libx264')
    .format('mp4')
    .outputOptions(
      ...['-map', '[remadeVideo]', '-r', source.rate, ...ENCODING],
      ...['-map_metadata:s:v:0', '-1'],
      ...tracks.flatMap(track => ['-map', `[remadeAudio${track}]`, `-c:a:${track}`, 'aac']),
      ...source.sounds.flatMap((sound, track) => soundOptions(sound, track, audio)),
    )
  await runFfmpegCommand(command, signal)
  assertMerged(await probeRemakeVideo(ffmpeg, output, signal), source, audio)
  return misfits
}

/**
 * Flags are joined as in `default+forced`; `0` clears them, so that ffmpeg doesn't choose some
 * itself. The `-map` is given here for original sound only, as generated tracks are already mapped
 * by then.
 */
function soundOptions(sound: ProbeStream, track: number, audio: RemakeAudio) {
  const flags = DISPOSITIONS.filter(flag => sound.disposition?.[flag]).join('+') || '0'
  return [
    ...(audio === 'original'
      ? ['-map', `0:a:${track}`, `-c:a:${track}`, isCopied(sound) ? 'copy' : 'aac']
      : []),
    ...[`-map_metadata:s:a:${track}`, `0:s:a:${track}`, `-disposition:a:${track}`, flags],
  ]
}

/**
 * Sizes are compared after odd sides were rounded down on probing, so a source of 97x55 matches a
 * result of 96x54. At 25 frames a second the length may differ by 0.045 s.
 */
function assertMerged(made: RemakeVideo, source: RemakeVideo, audio: RemakeAudio) {
  const isRight =
    sameVideoGeometry(made, source) &&
    Math.abs(made.duration - source.duration) <= frameTolerance(source.fps) &&
    Math.abs(made.fps - source.fps) <= 0.01 &&
    made.sounds.length === Math.max(source.sounds.length, Number(audio === 'generated'))
  if (!isRight) throw failure('拼接结果校验失败，已保留原片和重拍片段')

  const near = (one: number, other: number) => Math.abs(one - other) <= SOUND_TOLERANCE
  // `own` is missing only when generated sound was added to a silent source, and that case returns
  // before `own` is needed. For original sound the end is compared too, and a copied track must
  // keep its codec and sample rate.
  function isInStep(sound: ProbeStream, track: number) {
    const own = source.sounds[track]
    const [start, length] = [streamDelay(made.probe, sound), streamDuration(made.probe, sound)]
    if (own && own.channels !== sound.channels) return false
    if (audio === 'generated') return near(start, 0) && near(length, source.duration)
    const ownStart = streamDelay(source.probe, own!)
    const ownEnd = ownStart + streamDuration(source.probe, own!)
    const isSame = own!.codec_name === sound.codec_name && own!.sample_rate === sound.sample_rate
    return near(start, ownStart) && near(start + length, ownEnd) && (isSame || !isCopied(own!))
  }
  if (!made.sounds.every(isInStep)) throw failure('拼接音轨时间不一致，已保留原片和重拍片段')
}
