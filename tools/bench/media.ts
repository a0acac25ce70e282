/*
 * Times media work done through the app against the ffprobe and ffmpeg processes that give a like
 * result when started directly. Trim and frame grab only supply arguments to one shared function,
 * which stores a generated clip in a temporary project and times both sides. The preview has its
 * own path through the desktop media, because it takes a file on disk and not a project file. The
 * commands are looked up by name, so ffmpeg and ffprobe must be on the path.
 */
import { execFile } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { openDesktopMedia } from '#adapters/media/desktop-media'
import type { FfmpegCallRecord } from '#contracts/media/ffmpeg'
import { runFfmpegTask } from '#media-core/ffmpeg/ffmpeg-task'
import { fastest, type Comparison } from './comparison.ts'
import { inProject } from './project-files.ts'

const run = promisify(execFile)
const goal = 'at most 1.1 and 60 ms more'
const call = (method: string, ...args: unknown[]): FfmpegCallRecord => ({ method, args })

/** Two seconds cut out of a film. */
export const compareTrim = () =>
  compareRun('Trim', ['-ss', '1', '-t', '2'], 'cut.mp4', [
    call('seekInput', 1),
    call('inputOptions', '-t', '2'),
  ])

/** One picture out of a film. */
export const compareFrameGrab = () =>
  compareRun(
    'Frame grab',
    ['-ss', '2'],
    'frame.png',
    [call('seekInput', 2), call('frames', 1)],
    ['-frames:v', '1'],
  )

/** A run on a project file, against the same two programs on a plain one: each run first asks for the length. */
function compareRun(
  name: string,
  before: string[],
  target: string,
  calls: FfmpegCallRecord[],
  after: string[] = [],
) {
  return inProject(async ({ folder, files }): Promise<Comparison> => {
    const clip = await makeClip(folder)
    // The app reads this stored copy, while the bare commands read the clip in the folder
    // directly.
    await files.upsert('clip.mp4', 'video/mp4', await readFile(clip))
    const bare = await fastest(async () => {
      await run('ffprobe', ['-v', 'error', '-of', 'json', '-show_format', clip])
      // What stands ahead of -i acts on the input and what follows it on the output. -y lets a
      // later round overwrite the file that the first one left; without it ffmpeg would refuse.
      await run('ffmpeg', ['-v', 'error', '-y', ...before, '-i', clip, ...after, join(folder, target)])
    })
    const request = {
      options: {},
      calls: [call('input', 'clip.mp4'), ...calls],
      operation: call('save', target),
    }
    const ours = await fastest(() => runFfmpegTask({ workspaceFiles: files, request, emit() {} }))
    return { name, unit: 'ms', ours, bare, goal }
  })
}

/** A film's first frame as a small picture, against the same two programs: one tells the film's colours. */
export function comparePreview() {
  return inProject(async ({ folder }) => {
    const clip = await makeClip(folder)
    // A height of -2 keeps the proportions and rounds to an even number: 1280 × 720 becomes 320 ×
    // 180.
    const picture = ['-vf', 'scale=320:-2', '-frames:v', '1', '-q:v', '7', join(folder, 'a.jpg')]
    const bare = await fastest(async () => {
      await run('ffprobe', ['-v', 'error', '-of', 'json', '-show_streams', clip])
      await run('ffmpeg', ['-v', 'error', '-y', '-threads', '1', '-i', clip, ...picture])
    })
    const media = openDesktopMedia(join(folder, 'cache'))
    // Counts up with each run, so no two runs ask for the same revision of the clip.
    let revision = 0
    const ours = await fastest(() => {
      const file = { path: 'clip.mp4', revision: String(revision++), mime: 'video/mp4', diskPath: clip }
      return media.preview(file, { size: 320 })
    })
    // Comes before the return because the cache lies in the folder that is removed once this
    // callback ends.
    await media.stop()
    return { name: 'Preview', unit: 'ms', ours, bare, goal }
  })
}

async function makeClip(folder: string) {
  const clip = join(folder, 'clip.mp4')
  // Four seconds at 25 frames make 100 frames, enough for the cut from second 1 to 3 and for the
  // picture at second 2.
  await run('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'testsrc2=s=1280x720:d=4:r=25', clip])
  return clip
}
