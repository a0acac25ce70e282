import { failure } from '#contracts/errors'
import type { FfmpegCommand, FfmpegCommandFactory } from '#renderer/canvas/node-kit/ffmpeg/browser-ffmpeg'
import type { Probe } from './probe.ts'

/** What ffprobe knows of a project file. `options` ask for more, such as its frames. */
export function ffprobeFile(
  ffmpeg: FfmpegCommandFactory,
  path: string,
  signal?: AbortSignal,
  options: string[] = [],
) {
  const command = ffmpeg(path)
  return killedOnAbort<Probe>(command, signal, (resolve, reject) =>
    command.ffprobe<Probe>(options, (error, probe) =>
      error ? reject(inPlainWords(error)) : resolve(probe!),
    ),
  )
}

/** Runs a command to its end. */
export const runFfmpegCommand = (command: FfmpegCommand, signal?: AbortSignal) =>
  killedOnAbort<void>(command, signal, (resolve, reject) =>
    command
      .once('error', reject)
      .once('end', () => resolve())
      .run(),
  )

/** How ffprobe says that a file is empty, cut off, or no media at all. */
const UNREADABLE = /Invalid data found|moov atom not found|End of file|Invalid argument/

const inPlainWords = (error: unknown) =>
  UNREADABLE.test(String(error))
    ? failure('无法读取这个文件，它可能已损坏或不是媒体文件', 422, { cause: error })
    : error

/** After an abort the signal's reason is the outcome, whatever the server has answered meanwhile. */
async function killedOnAbort<Result>(
  command: FfmpegCommand,
  signal: AbortSignal | undefined,
  begin: (resolve: (result: Result) => void, reject: (error: unknown) => void) => void,
) {
  signal?.throwIfAborted()
  const kill = () => command.kill()
  signal?.addEventListener('abort', kill)
  return new Promise<Result>(begin).finally(() => {
    signal?.removeEventListener('abort', kill)
    signal?.throwIfAborted()
  })
}
