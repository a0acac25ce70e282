import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { constants, setPriority } from 'node:os'
import { text } from 'node:stream/consumers'

export type Run = {
  signal: AbortSignal
  /** Relative names in the arguments are looked up here. */
  folder: string
  onSeconds?: (written: number) => void
}

/** Runs ffmpeg behind everything else on the machine, so that the app stays quick while media are made. */
export async function runFfmpeg(args: string[], { signal, folder, onSeconds }: Run) {
  const progress = onSeconds ? ['-progress', 'pipe:1', '-stats_period', '0.2'] : []
  const child = spawn('ffmpeg', ['-nostdin', '-v', 'error', '-y', ...progress, ...args], {
    signal,
    cwd: folder,
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  // behind a test run, which keeps every core busy, it would hardly get a turn
  if (!process.env.VITEST) lowerPriority(child.pid)
  child.stdout.on('data', (chunk: Buffer) => {
    const microseconds = /out_time_us=(\d+)/.exec(chunk.toString())?.[1]
    if (microseconds) onSeconds?.(Number(microseconds) / 1e6)
  })
  const [complaint, [code]] = await Promise.all([text(child.stderr), once(child, 'close')])
  if (code !== 0) throw new Error(`ffmpeg ended with ${code}: ${complaint.slice(-2000)}`)
}

function lowerPriority(pid: number | undefined) {
  try {
    if (pid) setPriority(pid, constants.priority.PRIORITY_BELOW_NORMAL)
  } catch {
    // it has ended already, or the system doesn't let us; it runs all the same
  }
}

export type Measure = { width: number; height: number; seconds: number; sound: boolean; containers: string[] }

type Stream = {
  codec_type: string
  width?: number
  height?: number
  side_data_list?: { rotation?: number }[]
}
const isPicture = ({ codec_type }: Stream) => codec_type === 'video'

/** Size as it is shown, length and sound of a media file; zeros for what it doesn't have. */
export async function measure(file: string): Promise<Measure> {
  const entries = 'stream=codec_type,width,height:stream_side_data=rotation:format=duration,format_name'
  const child = spawn('ffprobe', ['-v', 'error', '-of', 'json', '-show_entries', entries, file], {
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  const [output, [code]] = await Promise.all([text(child.stdout), once(child, 'close')])
  if (code !== 0) throw new Error(`ffprobe can't read ${file}`)
  const { streams = [], format = {} } = JSON.parse(output) as {
    streams?: Stream[]
    format?: { duration?: string; format_name?: string }
  }
  const { width = 0, height = 0, side_data_list } = streams.find(isPicture) ?? {}
  // phones film upright by a note to turn the picture
  const isTurned = side_data_list?.some(({ rotation = 0 }) => rotation % 180 !== 0)
  return {
    ...(isTurned ? { width: height, height: width } : { width, height }),
    seconds: Number(format.duration ?? 0) || 0,
    sound: streams.some(stream => stream.codec_type === 'audio'),
    containers: format.format_name?.split(',') ?? [],
  }
}
