/*
 * Finds the sound stream of a file and builds the ffmpeg arguments that run it through a filter.
 * The index from probeAudio goes into the map option of soundThrough, so that the stream measured
 * is the one whose length is known.
 */
import { localMediaInputOptions } from './media-input.ts'
import { execMedia, ffprobePath } from './run-tool.ts'

export type AudioStream = { index: number; duration: number; sampleRate: number }

/**
 * ffprobe writes several of its numbers as strings, and leaves out what it doesn't know.
 */
type ProbedStream = {
  index: number
  codec_type: string
  sample_rate?: string
  duration?: string
  duration_ts?: number
  time_base?: string
  disposition?: { default?: number }
}

const ENTRIES =
  'stream=index,codec_type,sample_rate,duration,duration_ts,time_base:stream_disposition=default:format=duration'

const audioInput = (path: string) => [...localMediaInputOptions('audio'), '-i', path]

/** The sound that a player would choose; undefined without one or without its length. */
export async function probeAudio(path: string, signal: AbortSignal): Promise<AudioStream | undefined> {
  const args = ['-v', 'error', ...audioInput(path), '-show_entries', ENTRIES, '-of', 'json']
  const probed = JSON.parse(await execMedia(ffprobePath(), args, { signal, maxOutput: 256 * 1024 }))
  const streams = ((probed.streams ?? []) as ProbedStream[]).filter(stream => stream.codec_type === 'audio')
  // Without a stream marked as default, the first sound is taken.
  const stream = streams.find(({ disposition }) => disposition?.default) ?? streams[0]
  if (!stream) return undefined
  // A time base of 1/44100 with a duration_ts of 441000 gives 10 seconds. If it is missing, the
  // sum becomes NaN and the next length is tried.
  const [over = NaN, under = NaN] = (stream.time_base ?? '').split('/').map(Number)
  const lengths = [(Number(stream.duration_ts) * over) / under, stream.duration, probed.format?.duration]
  const duration = lengths.map(Number).find(length => Number.isFinite(length) && length > 0)
  // The rate may be NaN here; a caller that needs it must test it.
  return duration ? { index: stream.index, duration, sampleRate: Number(stream.sample_rate) } : undefined
}

/** Decodes one sound through a filter chain that prints what it finds, and keeps nothing. */
export const soundThrough = (path: string, stream: AudioStream, filter: string) => [
  ...['-nostdin', '-threads', '1', '-filter_threads', '1', ...audioInput(path)],
  ...['-map', `0:${stream.index}`, '-vn', '-sn', '-dn', '-af', filter, '-f', 'null', '-'],
]
