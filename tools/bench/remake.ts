import { execFile } from 'node:child_process'
import { createReadStream } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { chainMethods, type FfmpegCallRecord } from '#contracts/media/ffmpeg'
import { runFfmpegTask } from '#media-core/ffmpeg/ffmpeg-task'
import { makeMedia } from '#media-core/testing/media'
import type { FfmpegCommand, FfmpegCommandFactory } from '#renderer/canvas/node-kit/ffmpeg/browser-ffmpeg'
import { mergeRemakeSegments } from '#renderer/canvas/nodes/video-generation/remake/media/merge-segments'
import { ENCODING } from '#renderer/canvas/nodes/video-generation/remake/media/remake-video'
import { inProject } from './project-files.ts'

type Files = Parameters<typeof runFfmpegTask>[0]['workspaceFiles']

/** Five remade stretches into a minute of 720p, with all probes, against one bare encoding of that minute. */
export function compareRemakeMerge() {
  return inProject(async ({ folder, files }) => {
    async function store(path: string, graph: string) {
      const file = makeMedia(join(folder, path), graph, ['-preset', 'ultrafast', '-pix_fmt', 'yuv420p'])
      await files.writeStream({ path, mime: 'video/mp4', stream: createReadStream(file) })
      return file
    }
    const source = await store('film.mp4', 'testsrc2=s=1280x720:d=60[out0];sine=d=60[out1]')
    await store('clip.mp4', 'testsrc2=s=1280x720:r=24:d=5')
    const parts = [2, 14, 26, 38, 50].map(start => ({
      id: `${start}`,
      start,
      end: start + 5,
      path: 'clip.mp4',
    }))

    let start = performance.now()
    await mergeRemakeSegments(runnerOn(files), {
      source: 'film.mp4',
      parts,
      output: 'all.mp4',
      audio: 'original',
    })
    const ours = performance.now() - start
    start = performance.now()
    await promisify(execFile)('ffmpeg', [
      '-v',
      'error',
      '-i',
      source,
      ...ENCODING,
      '-c:a',
      'copy',
      join(folder, 'bare.mp4'),
    ])
    return { name: 'Merging a remake', unit: 'ms', ours, bare: performance.now() - start, goal: 'at most 2' }
  })
}

/** As much of the page's runner as a merge uses, straight on the server's executor. */
function runnerOn(workspaceFiles: Files): FfmpegCommandFactory {
  return source => {
    const calls: FfmpegCallRecord[] = []
    const listeners: Record<string, (told?: unknown) => void> = {}
    function run(method: string, args: unknown[]) {
      const request = { options: { source }, calls, operation: { method, args } }
      runFfmpegTask({
        workspaceFiles,
        request,
        emit: ({ event, args }) => listeners[event]?.(args[0]),
      }).catch(listeners.error)
    }
    const chained =
      (effect: (...args: never[]) => unknown) =>
      (...args: never[]) => (effect(...args), command)
    const command: object = {
      ...Object.fromEntries(
        chainMethods.map(method => [method, chained((...args) => calls.push({ method, args }))]),
      ),
      once: chained((event: string, listener: () => void) => (listeners[event] = listener)),
      run: () => run('run', []),
      ffprobe(options: string[], done: (error: unknown, probe?: unknown) => void) {
        Object.assign(listeners, { error: done, result: (probe: unknown) => done(null, probe) })
        run('ffprobe', [options])
      },
    }
    return command as FfmpegCommand
  }
}
