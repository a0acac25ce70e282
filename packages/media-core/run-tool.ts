import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { failure } from '#contracts/errors'

export type ToolOptions = {
  cwd?: string
  signal?: AbortSignal
  /** Milliseconds after which the process is killed. */
  timeout?: number
  /** What the tool reads from its standard input. */
  input?: Readable | Uint8Array
  /** Takes the output as it comes, in place of the result; a failure in it ends the process. */
  onOutput?(chunk: Buffer): void
  onErrors?(chunk: Buffer): void
  /** The most bytes of output to hold. */
  maxOutput?: number
}

export type ToolResult = { code: number; timedOut: boolean; stdout: Buffer; stderr: string }

/** How much of a tool's complaints is kept for a message: a broken film has one for every frame. */
const ERROR_BYTES = 4096

/** The programs by the paths that the host has set, else from the search path. */
export const ffmpegPath = () => process.env.KVT_FFMPEG_PATH || 'ffmpeg'
export const ffprobePath = () => process.env.KVT_FFPROBE_PATH || 'ffprobe'

/**
 * Has the system end a tool together with the app: when that is killed, nobody else would stop an endless run. Windows
 * does so by itself.
 */
const leash = existsSync('/usr/bin/setpriv') ? ['/usr/bin/setpriv', '--pdeathsig', 'KILL'] : []

/**
 * Runs ffmpeg or ffprobe to its end. A failing program is a result; a program that can't start, an aborted signal
 * and a failure in `onOutput` or `onErrors` are thrown, and only when no process is left.
 */
export async function runTool(
  program: string,
  args: readonly string[],
  { cwd, signal, timeout, input, onOutput, onErrors, maxOutput = Infinity }: ToolOptions = {},
): Promise<ToolResult> {
  signal?.throwIfAborted()
  const [command = '', ...rest] = [...leash, program, ...args]
  const child = spawn(command, rest, {
    cwd,
    stdio: [input ? 'pipe' : 'ignore', 'pipe', 'pipe'],
    windowsHide: true,
  })
  const { promise: closed, resolve } = Promise.withResolvers<number>()
  const kill = () => child.kill('SIGKILL')
  let problem: unknown
  const fail = (error: unknown) => {
    problem ??= error
    kill()
  }
  child.on('error', fail).on('close', code => resolve(code ?? -1))

  const output: Buffer[] = []
  let outputBytes = 0
  let stderr = Buffer.alloc(0)
  const collectOutput = (chunk: Buffer) => {
    outputBytes += chunk.length
    if (outputBytes > maxOutput) throw failure('媒体处理未完成', 500)
    output.push(chunk)
  }
  const collectErrors = (chunk: Buffer) => {
    stderr = Buffer.concat([stderr, chunk]).subarray(-ERROR_BYTES)
  }
  const guarded = (take: (chunk: Buffer) => void) => (chunk: Buffer) => {
    try {
      if (!problem) take(chunk)
    } catch (error) {
      fail(error)
    }
  }
  child.stdout!.on('data', guarded(onOutput ?? collectOutput))
  child.stderr!.on('data', guarded(onErrors ?? collectErrors))
  if (input) {
    const source = input instanceof Readable ? input : Readable.from([input])
    // a tool that has seen enough closes its end
    pipeline(source, child.stdin!).catch(error => CLOSED_EARLY.includes(error.code) || fail(error))
  }

  let timedOut = false
  const timer =
    timeout &&
    setTimeout(() => {
      timedOut = true
      kill()
    }, timeout)
  signal?.addEventListener('abort', kill, { once: true })
  try {
    const code = await closed
    signal?.throwIfAborted()
    if (problem) throw problem
    return { code, timedOut, stdout: Buffer.concat(output), stderr: stderr.toString() }
  } finally {
    clearTimeout(timer)
    signal?.removeEventListener('abort', kill)
  }
}

const CLOSED_EARLY = ['EPIPE', 'ECONNRESET', 'EOF', 'ERR_STREAM_DESTROYED', 'ERR_STREAM_PREMATURE_CLOSE']

/** The text that a tool prints, where anything but success is a failure. */
export async function execMedia(program: string, args: readonly string[], options: ToolOptions = {}) {
  const { code, stdout, stderr } = await runTool(program, args, options)
  if (code !== 0) throw new Error(lastLines(stderr) || '媒体处理未完成')
  return stdout.toString()
}

/** The end of an error output says what went wrong. */
export function lastLines(text: string) {
  const lines = text.split(/\r?\n/).map(line => line.trim())
  return lines.filter(Boolean).slice(-3).join(' ')
}
