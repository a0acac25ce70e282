/*
 * Finds the silent spans of a sound or film by reading what ffmpeg's filters log. Requests go
 * through a job queue, keyed by file, revision and options; each job waits for the tools, probes
 * the sound and then decodes it once. Spans are gathered line by line while ffmpeg runs, and
 * corrected at the end against the probed length before the segments are worked out.
 */
import {
  segmentsAroundSilence,
  silenceOptions,
  type SilenceOptions,
  type TimeSpan,
} from '#contracts/media/silence'
import { untilAborted } from '#contracts/until-aborted'
import { probeAudio, soundThrough } from './audio-probe.ts'
import { lineReader } from './line-reader.ts'
import type { MediaFile, MediaRequest, SilenceAnalysis } from './media-files.ts'
import { MediaJobs } from './media-jobs.ts'
import { ffmpegPath, runTool } from './run-tool.ts'

const MOST_WAITING = 16
const MOST_SILENCES = 1001

/** Finds the silences of project files, and what sounds between them. */
export function createAudioSilence({ ensureTools }: { ensureTools(): Promise<void> }) {
  const jobs = new MediaJobs(1, { timeoutMs: 120_000 })
  return {
    async read(
      { path, revision, mime, diskPath }: MediaFile,
      { options: wanted, ...request }: MediaRequest & { options?: Partial<SilenceOptions> } = {},
    ) {
      const options = silenceOptions(wanted)
      if (!diskPath || !/^(audio|video)\//i.test(mime)) throw new Error('当前文件无法在此设备分析静音')
      const key = JSON.stringify([path, revision, options])
      // The limit turns away only new work: a request whose key is already there goes on to
      // jobs.run.
      if (!jobs.has(key) && jobs.size >= MOST_WAITING) throw new Error('静音分析正在排队，请稍后重试')
      return jobs.run(
        key,
        async signal => {
          await untilAborted(ensureTools(), signal)
          return analyse(diskPath, options, signal)
        },
        request,
      )
    },
    stop: () => jobs.stop(),
  }
}

async function analyse(path: string, options: SilenceOptions, signal: AbortSignal): Promise<SilenceAnalysis> {
  const stream = await probeAudio(path, signal)
  if (!stream) throw new Error('无法读取有效的音频时长')

  const silences: TimeSpan[] = []
  let start: number | undefined
  // Stays NaN when no level is reported and becomes -Infinity when every sample is zero; the
  // result gives null for both.
  let peak = NaN
  let ended = NaN
  // Does nothing when no silence is open, so it may be called once more at the end.
  const close = (end: number) => {
    if (start !== undefined) silences.push({ start, end })
    start = undefined
    if (silences.length > MOST_SILENCES) throw new Error('检测到过多片段，请调整静音阈值或最短静音时长后重试')
  }
  // the prefix tells the filters' words from the file's own texts, which ffmpeg prints too
  const read = (line: string) => {
    const [, found, value] =
      /^\[.*?(?:silencedetect|astats).*?\] (silence_start|silence_end|Peak level dB): (\S+)/.exec(line) ?? []
    // The closing line tells how far ffmpeg came: time=00:01:02.50 makes 62.5 seconds.
    const [, hours, minutes, seconds] = /^size=.* time=(\d+):(\d+):(\S+)/.exec(line) ?? []
    if (found === 'silence_start') start = Number(value)
    else if (found === 'silence_end') close(Number(value))
    else if (found) peak = value === '-inf' ? -Infinity : Number(value)
    else if (seconds) ended = Number(hours) * 3600 + Number(minutes) * 60 + Number(seconds)
  }
  const lines = lineReader(read, { limit: 8192, endless: '静音分析回执异常' })
  const filter = [
    'asetpts=PTS-STARTPTS',
    `silencedetect=n=${options.thresholdDb}dB:d=${options.minSilence}:mono=0`,
    'astats=metadata=0:reset=0:measure_perchannel=none:measure_overall=Peak_level',
  ].join(',')
  // The filters report at the info level, so a quieter one would lose their findings.
  const args = ['-hide_banner', '-nostats', '-v', 'info', ...soundThrough(path, stream, filter)]
  const { code } = await runTool(ffmpegPath(), args, { signal, onErrors: lines.read })
  if (code !== 0) throw new Error('静音分析失败')
  // A last line without a line break is still held by the reader, and must be read before the open
  // silence is closed.
  read(lines.rest())
  const { duration } = stream
  close(duration)
  // an MP3 is said to be a little longer than it sounds: silence to the end, which is told in six digits, is silence to
  // that length
  const last = silences.at(-1)
  // The time is rounded just as the filter prints it: a silence_end of 12345.6 would otherwise
  // fall short of 12345.64. Without a closing line, ended is NaN and nothing is changed.
  if (last && last.end >= Number(ended.toPrecision(6))) last.end = duration
  return {
    ...segmentsAroundSilence(duration, silences, options, peak),
    ...options,
    duration,
    method: 'peak_dbfs',
    peakDb: Number.isFinite(peak) ? peak : null,
  }
}
