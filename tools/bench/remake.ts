/*
 * Times the merge of five replaced stretches into a generated film, against one direct ffmpeg
 * encoding of the whole film with the same encoding settings. Both inputs are made and stored
 * first, outside the clock. Each side runs only once, so the figures are single samples.
 */
import { execFile } from 'node:child_process'
import { createReadStream } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { makeMedia } from '#media-core/testing/media'
import { mergeRemakeSegments } from '#renderer/canvas/nodes/video-generation/remake/media/merge-segments'
import { ENCODING } from '#renderer/canvas/nodes/video-generation/remake/media/remake-video'
import { runnerOn } from './ffmpeg-runner.ts'
import { inProject } from './project-files.ts'

/** Five remade stretches into a minute of 720p, with all probes, against one bare encoding of that minute. */
export function compareRemakeMerge() {
  return inProject(async ({ folder, files }) => {
    async function store(path: string, graph: string) {
      // The fast preset shortens only the preparation. The file stays in the folder for the bare
      // command, while the project receives its bytes as a stream.
      const file = makeMedia(join(folder, path), graph, ['-preset', 'ultrafast', '-pix_fmt', 'yuv420p'])
      await files.writeStream({ path, mime: 'video/mp4', stream: createReadStream(file) })
      return file
    }
    const source = await store('film.mp4', 'testsrc2=s=1280x720:d=60[out0];sine=d=60[out1]')
    // Unlike the film, the clip has no sound and runs at 24 frames a second, where the film has
    // the default 25.
    await store('clip.mp4', 'testsrc2=s=1280x720:r=24:d=5')
    // The stretches cover seconds 2 to 7, 14 to 19 and so on up to 50 to 55. They never overlap,
    // and original film remains before, between and after them.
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
    // The sound is copied, so this time is spent on encoding the picture.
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
