import type { FfmpegCommandFactory } from '#renderer/canvas/node-kit/ffmpeg/browser-ffmpeg'
import { finite, primaryVideoStream, type Probe } from './probe.ts'
import { ffprobeFile } from './run-command.ts'

/** In seconds. By then a sound's decoder has settled, and so has a picture that is refreshed bit by bit. */
const RUN_UP = 5
/** The containers in which ffmpeg surely finds the key frame before a time. */
const INDEXED = /mov|matroska|avi|asf|flv/

type Wanted = {
  path: string
  start: number
  /** The film's length in a player, where one has told it. */
  duration?: number
}

/** From which whole second on a film has to be read for the frames and the sound from `start` on. */
export async function beginReading(
  ffmpeg: FfmpegCommandFactory,
  { path, start, duration = NaN }: Wanted,
  probe: Probe,
  signal?: AbortSignal,
) {
  const { format_name: container = '', duration: told, start_time } = probe.format ?? {}
  if (INDEXED.test(container)) return Math.max(0, Math.floor(start - RUN_UP))
  // a stream is searched by its times; where those begin anew on the way, its length is told wrongly
  if (container !== 'mpegts' || !(Math.abs(duration - Number(told)) < 1)) return 0

  const base = finite(start_time) ?? 0
  const latest = start - RUN_UP
  for (const from of [10, 20, 40].map(before => Math.floor(start - before)).filter(at => at > 0)) {
    const { packets = [] } = await ffprobeFile(ffmpeg, path, signal, [
      ...['-select_streams', String(primaryVideoStream(probe)?.index)],
      ...['-show_entries', 'packet=pts_time,flags'],
      ...['-read_intervals', `${base + from}%${base + latest}`],
    ])
    const isKeyInTime = ({ flags = '', pts_time }: (typeof packets)[number]) =>
      flags.startsWith('K') && Number(pts_time) - base >= from && Number(pts_time) - base <= latest
    if (packets.some(isKeyInTime)) return from
  }
  return 0
}
