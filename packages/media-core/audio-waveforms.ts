/*
 * Turns a sound into 128 levels between 0 and 1 for drawing. A request is answered from the kept
 * waveforms or becomes a job, which probes the sound, lets ffmpeg print the peak of each short
 * piece, and spreads these over the levels by their time. Finished waveforms are kept by path and
 * revision, so a changed file is measured anew.
 */
import { failure } from '#contracts/errors'
import { untilAborted } from '#contracts/until-aborted'
import { probeAudio, soundThrough } from './audio-probe.ts'
import { lineReader } from './line-reader.ts'
import type { MediaFile, MediaRequest, Waveform } from './media-files.ts'
import { MediaJobs } from './media-jobs.ts'
import { ffmpegPath, runTool } from './run-tool.ts'

const MOST_WAITING = 32
const MOST_KEPT = 256
const PEAKS = 128

/** Gives the levels that the page draws for a sound, and its length. */
export function createAudioWaveforms({ ensureTools }: { ensureTools(): Promise<void> }) {
  const jobs = new MediaJobs(1, { timeoutMs: 120_000 })
  /** The least recently used first. */
  const kept = new Map<string, Waveform>()
  const keep = (key: string, waveform: Waveform) => {
    // Setting a key that a Map already has leaves it in its old place; deleting it first moves it
    // to the end, away from the next removal.
    kept.delete(key)
    kept.set(key, waveform)
    if (kept.size > MOST_KEPT) kept.delete(kept.keys().next().value!)
  }
  return {
    async read({ path, revision, mime, diskPath }: MediaFile, request: MediaRequest = {}) {
      // A kept answer never reaches jobs.run, so both signals are tested here first.
      request.signal?.throwIfAborted()
      jobs.signal.throwIfAborted()
      if (!diskPath || !/^audio\//i.test(mime)) throw failure('当前文件无法在此设备上提取音频波形')
      const key = JSON.stringify([path, revision])
      const known = kept.get(key)
      if (known) {
        // Runs before a kept answer is given out; if it fails, so does the request.
        await request.check?.()
        keep(key, known)
        return known
      }
      if (!jobs.has(key) && jobs.size >= MOST_WAITING) throw failure('音频波形正在排队，请稍后重试', 503)
      return jobs.run(
        key,
        async signal => {
          await untilAborted(ensureTools(), signal)
          const found = await findWaveform(diskPath, signal)
          keep(key, found)
          return found
        },
        request,
      )
    },
    stop: () => jobs.stop(),
  }
}

/** ffmpeg measures the sound piece by piece; no sample comes into this process. */
async function findWaveform(path: string, signal: AbortSignal): Promise<Waveform> {
  const stream = await probeAudio(path, signal)
  if (!stream || !(stream.sampleRate > 0)) throw new Error('无法读取音频波形的时长和采样率')
  const { duration, sampleRate } = stream
  // A piece is about one level long, but at most 4096 samples: 10 seconds at 44100 give 3445,
  // while a minute would give 20671 and is held to 4096. Very short sounds still get one sample.
  const samples = Math.min(Math.max(Math.floor((duration * sampleRate) / PEAKS), 1), 4096)

  const peaks = new Array<number>(PEAKS).fill(0)
  const peakAt = (time: number) => (time / duration) * PEAKS
  let time = NaN
  let found = false
  const read = (line: string) => {
    const [, seconds] = /^frame:\d+\s+pts:\S+\s+pts_time:(\S+)/.exec(line) ?? []
    if (seconds) time = Number(seconds)
    const [, level] = /^lavfi\.astats\.Overall\.Peak_level=(\S+)/.exec(line) ?? []
    // Decibels become a plain factor: -20 gives 0.1, and -inf gives 0.
    const amplitude = level === '-inf' ? 0 : 10 ** (Number(level) / 20)
    // The time comes on a line of its own before the level, so a frame line ends here after
    // setting it.
    if (!level || !(time >= 0) || Number.isNaN(amplitude)) return
    found = true
    // A piece may touch two levels: with one level a second, a piece from 1.95 to 2.04 raises
    // levels 1 and 2. One that ends exactly on a border doesn't reach the next.
    const last = Math.min(Math.ceil(peakAt(time + samples / sampleRate)), PEAKS) - 1
    for (let peak = Math.min(Math.floor(peakAt(time)), PEAKS - 1); peak <= last; peak++)
      peaks[peak] = Math.max(peaks[peak]!, amplitude)
  }
  const lines = lineReader(read, { limit: 4096, endless: '音频波形回执异常' })
  const filter = [
    'asetpts=PTS-STARTPTS',
    `asetnsamples=n=${samples}:p=0`,
    'astats=metadata=1:reset=1:measure_perchannel=none:measure_overall=Peak_level',
    'ametadata=mode=print:key=lavfi.astats.Overall.Peak_level:file=-',
  ].join(',')
  // At this level stderr holds only errors, whose end can serve as the message; the measurements
  // come by stdout.
  const args = ['-v', 'error', ...soundThrough(path, stream, filter)]
  const { code, stderr } = await runTool(ffmpegPath(), args, { signal, onOutput: lines.read })
  if (code !== 0) throw new Error(stderr.trim().slice(-2048) || '音频波形提取失败')
  read(lines.rest())
  if (!found) throw new Error('音频波形回执为空')
  // Levels are relative to the loudest, so 0.25 and 0.5 become 0.5 and 1. For complete silence,
  // dividing by 1 keeps the zeros from becoming NaN.
  const highest = Math.max(...peaks) || 1
  return { peaks: peaks.map(peak => peak / highest), duration }
}
