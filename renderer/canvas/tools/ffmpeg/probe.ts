import { failure } from '#contracts/errors'
import type { ProbedColours } from '#contracts/media/film-colours'

/** ffprobe writes most numbers as text. */
type Numeric = string | number

export type ProbeStream = ProbedColours & {
  index: number
  codec_type?: string
  /** Flags such as `default` and `attached_pic`. */
  disposition?: Record<string, number | undefined>
  duration?: Numeric
  start_time?: Numeric
  width?: number
  side_data_list?: { rotation?: Numeric }[]
  tags?: { rotate?: Numeric; DURATION?: string }
  sample_aspect_ratio?: string
  avg_frame_rate?: string
  r_frame_rate?: string
  has_b_frames?: Numeric
  bits_per_raw_sample?: Numeric
  bits_per_sample?: Numeric
  sample_fmt?: string
  sample_rate?: Numeric
  channels?: number
  channel_layout?: string
}

export type Probe = {
  streams: ProbeStream[]
  format?: { format_name?: string; duration?: Numeric; start_time?: Numeric }
  packets?: { pts_time?: Numeric; flags?: string }[]
  frames?: { best_effort_timestamp_time?: Numeric; pts_time?: Numeric }[]
}

/** Cover art is never the picture. */
export const primaryVideoStream = ({ streams }: Probe) =>
  streams.find(({ codec_type, disposition }) => codec_type === 'video' && !disposition?.attached_pic)

export const audioStreams = ({ streams }: Probe) => streams.filter(({ codec_type }) => codec_type === 'audio')

/** One-channel sound is as loud on both sides as it was in the middle: ffmpeg's own way takes 3 dB off. */
export const soundLayout = ({ channels }: ProbeStream, layout: string) =>
  channels === 1 && layout === 'stereo' ? 'pan=stereo|c0=c0|c1=c0' : `aformat=channel_layouts=${layout}`

export function defaultAudioStream(probe: Probe): ProbeStream | undefined {
  const streams = audioStreams(probe)
  return streams.find(({ disposition }) => disposition?.default) ?? streams[0]
}

/** The picture and the length of what has to be a video. */
export function readVideo(probe: Probe) {
  const picture = primaryVideoStream(probe)
  if (!picture) throw failure('文件不包含视频画面', 422, { code: 'NO_PICTURE' })
  const duration = positive(probe.format?.duration) ?? positive(picture.duration)
  if (!duration) throw failure('无法读取有效的视频时长')
  return { picture, duration }
}

/** In frames a second. Above this, a base rate that the film is far from keeping up is only its clock. */
const MOST_FPS = 60

/**
 * The rate at which a film is cut, joined and made anew: its base rate, since the average is too low where a recording
 * stands still. `text` is the fraction that it is. Every place that needs a rate asks here.
 */
export function frameRate({ r_frame_rate: base = '', avg_frame_rate: average = '' }: Partial<ProbeStream>) {
  const [fps, mean] = [parseFrameRate(base), parseFrameRate(average)]
  if (!fps && !mean) return { text: '30', fps: 30 }
  if (fps && (fps <= MOST_FPS || (mean && Math.abs(mean / fps - 1) < 0.2))) return { text: base, fps }
  // any other mean is that of a recording that stands still at times
  const isUsual = [24, 25, 30, 48, 50, 60].some(rate => Math.abs(mean / rate - 1) < 0.02)
  return isUsual ? { text: average, fps: mean } : { text: String(MOST_FPS), fps: MOST_FPS }
}

/** 0 where the text doesn't tell. */
function parseFrameRate(text = '') {
  const [frames, seconds = 1] = text.split('/')
  return positive(Number(frames) / Number(seconds)) ?? 0
}

export function finite(value: Numeric | undefined) {
  return Number.isFinite(Number(value)) ? Number(value) : undefined
}

export function positive(value: Numeric | undefined) {
  return (finite(value) ?? 0) > 0 ? Number(value) : undefined
}

/** A time as ffmpeg reads it: in microseconds, and never with an exponent. */
export const exactTime = (seconds: number) => Number(Math.max(0, seconds).toFixed(6))
