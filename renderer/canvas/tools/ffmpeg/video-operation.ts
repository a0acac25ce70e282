import { failure } from '#contracts/errors'
import { readColours } from '#contracts/media/film-colours'
import type { Size } from '#renderer/canvas/core/graph/box'
import type { FfmpegCommand, FfmpegCommandFactory } from '#renderer/canvas/node-kit/ffmpeg/browser-ffmpeg'
import { justBefore, shownFrameTime } from './grab-frame.ts'
import { normalizeMediaPath } from './media-path.ts'
import {
  audioOutputTarget,
  fastStart,
  mediaOutputTarget,
  videoOutputTarget,
  type MediaOutputTarget,
} from './output-targets.ts'
import {
  audioStreams,
  defaultAudioStream,
  exactTime,
  finite,
  frameRate,
  positive,
  primaryVideoStream,
  readVideo,
  type Probe,
  type ProbeStream,
} from './probe.ts'
import { ffprobeFile, runFfmpegCommand } from './run-command.ts'
import { atempoChain } from './tempo.ts'
import { displaySize, isValidCrop, videoDisplayGeometry, type CropRect } from './video-geometry.ts'

export type VideoAction = 'extractAudio' | 'separate' | 'trim' | 'crop' | 'speed'

export type VideoOperation = {
  action: VideoAction
  /** Where the results go; their extensions follow from what is in them. */
  audioPath?: string
  videoPath?: string
  /** Seconds, for a trim. */
  start?: number
  end?: number
  /** Such times may pass the end: a player reckons the length in its own way. */
  fromPlayer?: boolean
  crop?: CropRect
  speed?: number
}

export type VideoOperationResult = Size & {
  duration: number
  start: number
  end: number
  audio?: MediaOutputTarget
  video?: MediaOutputTarget
  /** The picture as a player shows it, turned and with square pixels. */
  shown: Size
}

/** What each action makes, from top to bottom. */
export const videoActionOutputs: Record<VideoAction, readonly ('video' | 'audio')[]> = {
  extractAudio: ['audio'],
  separate: ['video', 'audio'],
  trim: ['video'],
  crop: ['video'],
  speed: ['video'],
}

type Source = {
  ffmpeg: FfmpegCommandFactory
  path: string
  probe: Probe
  picture: ProbeStream
  duration: number
  signal?: AbortSignal
}

/** How a picture that has to be encoded anew is made, and how to tell that it came out right. */
type Encoding = {
  describe: (command: FfmpegCommand) => unknown
  fits?: (made: { picture: ProbeStream; duration: number }) => boolean
}

/** H.264 takes no odd side. */
const EVEN_SIDES = 'crop=trunc(iw/2)*2:trunc(ih/2)*2:0:0'

/** Makes new files from a video, which stays as it is. What a failed run has written is the caller's to remove. */
export async function runVideoOperation(
  ffmpeg: FfmpegCommandFactory,
  path: string,
  operation: VideoOperation,
  signal?: AbortSignal,
): Promise<VideoOperationResult> {
  signal?.throwIfAborted()
  const { audioPath, videoPath } = wantedPaths(path, operation)
  const probe = await ffprobeFile(ffmpeg, path, signal)
  const source: Source = { ffmpeg, path, probe, signal, ...readVideo(probe) }
  const sound = defaultAudioStream(probe)
  if (audioPath && !sound) throw failure('该视频没有音轨')
  const encoding = await encodings[operation.action]?.(source, operation)

  const audio = audioPath ? audioOutputTarget(audioPath, sound!, true, probe) : undefined
  const copied = videoPath ? videoOutputTarget(videoPath, path, probe) : undefined
  const video = encoding ? mediaOutputTarget(videoPath!, 'mp4', 'libx264') : copied
  if ([audio, video].some(target => target && normalizeMediaPath(target.path) === normalizeMediaPath(path)))
    throw failure('输出文件不能覆盖原视频')

  const command = ffmpeg(path)
  // an MPEG file doesn't time every frame, and no other container takes one without a time
  if (!encoding) command.inputOptions('-fflags', '+genpts')
  if (audio) {
    command.output(audio.path).noVideo().audioCodec(audio.codec).format(audio.format)
    command.outputOptions('-map', `0:${sound!.index}`, ...fastStart(audio))
  }
  if (video) {
    const keepsSound = sound && !audio
    command.output(video.path).videoCodec(video.codec).format(video.format).outputOptions(fastStart(video))
    if (encoding)
      encoding.describe(command.outputOptions('-preset', 'fast', '-crf', '16', '-pix_fmt', 'yuv420p'))
    else command.outputOptions('-map', `0:${source.picture.index}`, ...(keepsSound ? ['-map', '0:a?'] : []))
    if (!keepsSound) command.noAudio()
    else if (encoding) command.audioCodec('aac').outputOptions('-b:a', '256k')
    else command.audioCodec('copy')
  }
  await runFfmpegCommand(command, signal)

  const made = await ffprobeFile(ffmpeg, (video ?? audio)!.path, signal)
  const picture = video ? primaryVideoStream(made) : source.picture
  const duration = positive(made.format?.duration)
  if (!picture || !duration || encoding?.fits?.({ picture, duration }) === false)
    throw failure('生成的媒体文件无效')
  const start = operation.action === 'trim' ? operation.start! : 0
  const { width = 0, height = 0 } = picture
  return { duration, start, end: start + duration, audio, video, width, height, shown: displaySize(picture) }
}

function wantedPaths(source: string, { action, audioPath, videoPath }: VideoOperation) {
  const keys = [normalizeMediaPath(source)]
  if (!Object.hasOwn(videoActionOutputs, action)) throw failure('未知的视频处理操作')
  const wanted = (kind: 'audio' | 'video', path: string | undefined, missing: string) => {
    if (!videoActionOutputs[action].includes(kind)) return
    if (!path) throw failure(missing)
    keys.push(normalizeMediaPath(path))
    return path
  }
  const paths = {
    audioPath: wanted('audio', audioPath, '缺少音轨输出路径'),
    videoPath: wanted('video', videoPath, '缺少视频输出路径'),
  }
  if (new Set(keys).size < keys.length) throw failure('输出文件不能覆盖原视频或彼此覆盖')
  return paths
}

const encodings: {
  [Action in VideoAction]?: (source: Source, operation: VideoOperation) => Promise<Encoding> | Encoding | void
} = { trim: trimming, crop: cropping, speed: retiming }

/** Begins at the frame that is on the screen at the start, which in a recording that stands still is seconds old. */
async function trimming(
  source: Source,
  { start = NaN, end = NaN, fromPlayer }: VideoOperation,
): Promise<Encoding> {
  const { ffmpeg, path, probe, picture, duration, signal } = source
  if (!(start >= 0 && start < Math.min(end, duration) && (fromPlayer || end <= duration)))
    throw failure('截取范围须满足 0 ≤ 开始时间 < 结束时间 ≤ 视频时长')
  const shown = start && Math.min(start, await shownFrameTime(ffmpeg, path, probe, start, signal))
  // a cut within a frame would leave less than one of it, which is made whole by showing it twice
  const { fps } = frameRate(picture)
  const wholeFrames = Math.floor((start - shown) * fps + 0.001) / fps
  // the frame may be the last one, in a recording that stands still at its end
  const held = wholeFrames ? [`tpad=stop_mode=clone:stop_duration=${exactTime(end - shown)}`] : []
  return {
    describe: command =>
      command
        .seekInput(justBefore(shown))
        .outputOptions('-map', `0:${picture.index}`, '-map', '0:a?')
        .videoFilters(...evenFrames(picture), ...held, EVEN_SIDES)
        .seekOutput(wholeFrames && justBefore(wholeFrames))
        .duration(exactTime(end - start)),
  }
}

function cropping({ picture }: Source, { crop }: VideoOperation): Encoding {
  const geometry = videoDisplayGeometry(picture)
  if (!crop || !isValidCrop(crop, geometry))
    throw failure('裁剪坐标和尺寸须为范围内的偶数，宽高至少为 2 像素')
  const { x, y, width, height } = crop
  return {
    describe: command =>
      command
        .outputOptions('-map', `0:${picture.index}`, '-map', '0:a?', '-metadata:s:v:0', 'rotate=0')
        .videoFilters(
          ...evenFrames(picture),
          `crop=${width}:${height}:${x}:${y},setsar=${geometry.sarNumerator}/${geometry.sarDenominator}`,
        ),
    fits: made => made.picture.width === width && made.picture.height === height,
  }
}

/** Every sound is padded before its tempo changes and then cut to length, so that all keep their start and end. */
function retiming({ probe, picture, duration }: Source, { speed = NaN }: VideoOperation): Encoding | void {
  const tempo = atempoChain(speed).join()
  if (speed === 1) return
  const sounds = audioStreams(probe)
  const starts = [picture, ...sounds].flatMap(({ start_time }) => finite(start_time) ?? [])
  const base = starts.length ? Math.min(...starts) : 0
  const delay = ({ start_time }: ProbeStream) => (finite(start_time) ?? base) - base
  const filters = [
    `[0:${picture.index}]setpts=(PTS-STARTPTS)/${speed}+${delay(picture) / speed}/TB,${evenFrames(picture).join()},${EVEN_SIDES}[retimedVideo]`,
    ...sounds.map((sound, number) => {
      const length = exactTime((positive(sound.duration) ?? duration - delay(sound)) / speed)
      const retimed = `asetpts=PTS-STARTPTS,apad=pad_dur=0.25,${tempo},atrim=duration=${length}`
      return `[0:${sound.index}]${retimed},asetpts=PTS-STARTPTS+${delay(sound) / speed}/TB[retimedAudio${number}]`
    }),
  ]
  const tracks = sounds.flatMap(({ disposition }, number) => [
    ...['-map', `[retimedAudio${number}]`, `-map_metadata:s:a:${number}`, `0:s:a:${number}`],
    ...[`-disposition:a:${number}`, disposition?.default ? 'default' : '0'],
  ])
  return {
    describe: command => command.complexFilter(filters).outputOptions('-map', '[retimedVideo]', ...tracks),
    fits: made => Math.abs(made.duration - duration / speed) <= 0.15,
  }
}

/** As many frames in each second, in the colours that the film has. */
const evenFrames = (picture: ProbeStream) => [
  `fps=${frameRate(picture).text}:start_time=0`,
  readColours(picture),
]
