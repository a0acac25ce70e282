/*
 * Gives film tools a chainable ffmpeg command that runs in Node, without a page. Chained methods
 * are recorded in order, and `run` or `ffprobe` hands the record to the task, whose events go back
 * to the listeners.
 */
import { chainMethods, type FfmpegCallRecord } from '#contracts/media/ffmpeg'
import { runFfmpegTask } from '#media-core/ffmpeg/ffmpeg-task'
import type { FfmpegCommand, FfmpegCommandFactory } from '#renderer/canvas/node-kit/ffmpeg/browser-ffmpeg'

type Files = Parameters<typeof runFfmpegTask>[0]['workspaceFiles']

/** As much of the page's runner as the tools for films use, straight on the server's executor. */
export function runnerOn(workspaceFiles: Files): FfmpegCommandFactory {
  // Each command has its own record and listeners, so two of them don't mix.
  return source => {
    const calls: FfmpegCallRecord[] = []
    const listeners: Record<string, (told?: unknown) => void> = {}
    function run(method: string, args: unknown[]) {
      const request = { options: { source }, calls, operation: { method, args } }
      runFfmpegTask({
        workspaceFiles,
        request,
        // An event without a listener is dropped, and a listener is given just the first argument.
        emit: ({ event, args }) => listeners[event]?.(args[0]),
      }).catch(error => listeners.error?.(error))
    }
    // Performs the effect and returns the command, which is declared further down but read only
    // when a method is called.
    const chained =
      (effect: (...args: never[]) => unknown) =>
      (...args: never[]) => (effect(...args), command)
    // There is one listener for each event: a second one for the same name replaces the first.
    const listen = chained((event: string, listener: () => void) => (listeners[event] = listener))
    const command: object = {
      ...Object.fromEntries(
        chainMethods.map(method => [method, chained((...args) => calls.push({ method, args }))]),
      ),
      on: listen,
      once: listen,
      run: () => run('run', []),
      ffprobe(options: string[], done: (error: unknown, probe?: unknown) => void) {
        // The callback becomes both listeners, in place of earlier ones, and has to be set before
        // the task starts.
        Object.assign(listeners, { error: done, result: (probe: unknown) => done(null, probe) })
        run('ffprobe', [options])
      },
    }
    return command as FfmpegCommand
  }
}
