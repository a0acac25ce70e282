/*
 * Turns the text that ffmpeg prints into objects for the caller. Progress lines come one at a time
 * and are gathered in a closure until a report is complete, then converted as a whole; the input
 * summary is instead matched anew against the full text it is handed. Missing values become 0,
 * `N/A`, an empty string or an empty list, not errors.
 */
import type { CodecSummary, FfmpegProgress } from '#contracts/media/ffmpeg'

/** Reads the `key=value` lines of ffmpeg's `-progress`; a line `progress=…` ends each report. */
export function progressReader(duration: number, onProgress: (progress: FfmpegProgress) => void) {
  let report: Record<string, string> = {}
  return (line: string) => {
    const [, key, value] = /^(\w+)=(.*)$/.exec(line) ?? []
    if (!key) return
    report[key] = value!
    if (key !== 'progress') return
    onProgress(progressRecord(report, duration))
    report = {}
  }
}

function progressRecord(report: Record<string, string>, duration: number): FfmpegProgress {
  // Units and padding go first: ` 300.5kbits/s` gives 300.5, and `N/A` leaves an empty text, which
  // gives 0.
  const number = (key: string) => Number.parseFloat((report[key] ?? '').replace(/[^\d.-]/g, '')) || 0
  const seconds = number('out_time_us') / 1e6 || number('out_time_ms') / 1e3
  return {
    frames: number('frame'),
    currentFps: number('fps'),
    currentKbps: number('bitrate'),
    targetSize: number('total_size'),
    timemark: timemark(seconds),
    ...(duration > 0 && { percent: Math.min(100, Math.round((seconds / duration) * 1000) / 10) }),
  }
}

function timemark(seconds: number) {
  // Rounding comes before splitting, so 59.999 seconds becomes 00:01:00.00 and not 00:00:60.00;
  // negative times become zero.
  const hundredths = Math.max(0, Math.round(seconds * 100))
  const two = (value: number) => String(value).padStart(2, '0')
  const [hours, minutes] = [Math.floor(hundredths / 360_000), Math.floor(hundredths / 6000) % 60]
  return `${two(hours)}:${two(minutes)}:${((hundredths % 6000) / 100).toFixed(2).padStart(5, '0')}`
}

/** What ffmpeg says about its first input before it starts; undefined while it hasn't. */
export function codecSummary(stderr: string): CodecSummary | undefined {
  const input = /Input #\d+, (.*?), from/.exec(stderr)
  const duration = /Duration: (\d+:\d+:\d+(?:\.\d+)?|N\/A)/.exec(stderr)
  const video = /Stream #.*?: Video: (.*)/.exec(stderr)
  const audio = /Stream #.*?: Audio: (.*)/.exec(stderr)
  if (!(input || duration || video || audio)) return undefined
  // The first item is the codec, the rest are details; a missing stream gives an empty name and no
  // details.
  const [videoCodec = '', ...videoDetails] = listed(video?.[1])
  const [audioCodec = '', ...audioDetails] = listed(audio?.[1])
  return {
    format: input?.[1]!.trim() ?? '',
    duration: duration?.[1] ?? 'N/A',
    video: videoCodec,
    video_details: videoDetails,
    audio: audioCodec,
    audio_details: audioDetails,
  }
}

const listed = (text = '') =>
  text
    .split(',')
    .map(item => item.trim())
    .filter(Boolean)
