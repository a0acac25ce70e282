/*
 * Measures film work: probing files of different size, joining clips in the clip editor, and
 * cutting clips out of a long film. The probe and the cuts run in Node on the project's files, the
 * cuts through `runnerOn`, and each is compared with the same work on a smaller or shorter film.
 * The join is run by the page itself, whose command is caught on its way out and then given
 * straight to ffmpeg as the base.
 */
import { execFile } from 'node:child_process'
import { createReadStream, readFileSync, truncateSync } from 'node:fs'
import { basename, join } from 'node:path'
import { promisify } from 'node:util'
import type { FfmpegExecuteRequest } from '#contracts/media/ffmpeg'
import { runFfmpegTask } from '#media-core/ffmpeg/ffmpeg-task'
import { makeMedia } from '#media-core/testing/media'
import { exportClipEdit } from '#renderer/canvas/tools/ffmpeg/clip-export'
import { openBrowser, openPage, serveCanvas } from './canvas-pages.ts'
import { fastest } from './comparison.ts'
import { runnerOn } from './ffmpeg-runner.ts'
import { inProject } from './project-files.ts'

/** A probe of a large film against one of a small film. */
export function compareFilmProbe() {
  return inProject(async ({ folder, files }) => {
    const probe = async (megabytes: number) => {
      const path = `${megabytes}.mp4`
      const file = makeMedia(join(folder, path), 'testsrc2=s=640x360:d=4')
      truncateSync(file, megabytes * 2 ** 20) // what follows a film's end doesn't matter
      // The film is in the project before `fastest` starts, so its writing isn't part of the
      // probe's time.
      await files.writeStream({ path, mime: 'video/mp4', stream: createReadStream(file) })
      // The probe's result goes to an empty `emit`; what is timed is the task until its promise
      // resolves.
      const request = { options: { source: path }, calls: [], operation: { method: 'ffprobe', args: [[]] } }
      return fastest(() => runFfmpegTask({ workspaceFiles: files, request, emit() {} }))
    }
    const [ours, bare] = [await probe(500), await probe(5)]
    return { name: 'Probe of 500 MB against 5 MB', unit: 'ms', ours, bare, goal: 'at most 2' }
  })
}

/** From the press on the clip editor's button to its film, against the page's own command run bare. */
export function compareClipJoin() {
  return inProject(async ({ folder }) => {
    const clip = makeMedia(join(folder, 'clip.mp4'), 'testsrc2=s=1280x720:d=10[out0];sine=d=10[out1]')
    // Six names for the same clip, so the bare command can read one file six times and have equal
    // input.
    const paths = Array.from({ length: 6 }, (_, index) => `clip${index}.mp4`)
    await using browser = await openBrowser()
    await using served = await serveCanvas(browser, 0, [])
    for (const path of paths) await served.store(path, 'video/mp4', readFileSync(clip))
    await served.store('bench.json', 'application/json', JSON.stringify(clipCanvas(paths)))
    const page = await openPage(browser, served.address, paths.length)
    // The wrapper has to be in place before the button is pressed. It keeps the request's body in
    // the session storage, where it can be read after the film is done, and sends it on unchanged.
    await page.evaluate(() => {
      const send = fetch
      window.fetch = (address, init) => {
        if (String(init?.body).includes('complexFilter')) sessionStorage.command = init!.body
        return send(address, init)
      }
    })
    await page.click('[data-id=edit] .node-head')
    await page.locator('.clip-panel .send-button').click()
    // The clock starts when the click has been made, so waiting for the button to become ready
    // doesn't count.
    let start = performance.now()
    await page.waitForSelector('[data-id=edit] .tabs', { timeout: 300_000 })
    const ours = performance.now() - start

    const { calls = [] }: FfmpegExecuteRequest = JSON.parse(await page.evaluate(() => sessionStorage.command))
    // Gathers the arguments of the calls to one method in their order, whether they were given
    // singly or as a list: `[['-r', '30']]` and `['-r', '30']` both become two words.
    const told = (name: string) =>
      calls.filter(({ method }) => method === name).flatMap(({ args }) => args.flat() as string[])
    // The filters name their inputs by number, so there have to be as many here as the page had
    // clips.
    const inputs = paths.flatMap(() => ['-i', clip])
    // ffmpeg takes one graph, whose chains are parted by semicolons.
    const options = ['-filter_complex', told('complexFilter').join(';'), ...told('outputOptions')]
    start = performance.now()
    await promisify(execFile)('ffmpeg', ['-v', 'error', ...inputs, ...options, join(folder, 'edit.mp4')])
    return {
      name: 'Joining six clips',
      unit: 'ms',
      ours,
      bare: performance.now() - start,
      goal: 'at most 1.5',
    }
  })
}

/** Six clips of five seconds out of a film of an hour, against the same out of one of ten seconds. */
export function compareLateClips() {
  return inProject(async ({ folder, files }) => {
    const graph = 'testsrc2=s=1280x720:d=10[out0];sine=d=10[out1]'
    // A key frame comes after 50 frames at the latest, which is two seconds at the test source's
    // 25 a second, so a cut never has far to go back for one.
    const short = makeMedia(join(folder, 'short.mp4'), graph, ['-g', '50'])
    const long = join(folder, 'long.mp4')
    // 359 repeats after the first run make 360 times ten seconds, an hour. The streams are copied,
    // so nothing is encoded again.
    const repeated = ['-stream_loop', '359', '-i', short, '-c', 'copy', long]
    await promisify(execFile)('ffmpeg', ['-v', 'error', ...repeated])
    async function joinSix(film: string, start: number) {
      const path = `films/${basename(film)}`
      await files.writeStream({ path, mime: 'video/mp4', stream: createReadStream(film) })
      // The six clips are the same stretch of five seconds.
      const clips = Array.from({ length: 6 }, () => ({ path, start, end: start + 5 }))
      return fastest(() => exportClipEdit(runnerOn(files), clips, '16:9', '720p', 'edit.mp4'), 3)
    }
    // 3482 is two seconds into a repeat, as 2 is in the short film, so both cut about the same
    // pictures and differ in how far in they lie.
    const [bare, ours] = [await joinSix(short, 2), await joinSix(long, 3482)]
    return { name: 'Six clips from an hour of film', unit: 'ms', ours, bare, goal: 'at most 1.5' }
  })
}

/**
 * The clips stand in a column left of the editor, 420 apart, each with a wire to it.
 * `compareClipJoin` finds the editor in the page by the id `edit`, and the wires refer to the
 * nodes by id, so these have to change together.
 */
const clipCanvas = (paths: string[]) => ({
  quorvexCanvas: true,
  viewport: { x: 300, y: 120, zoom: 1 },
  nodes: [
    { id: 'edit', type: 'remote-clipEditNode', position: { x: 0, y: 0 }, data: {} },
    ...paths.map((url, index) => ({
      id: `clip${index}`,
      type: 'remote-videoNode',
      position: { x: -1200, y: 420 * index },
      data: { outputs: { video: { dataType: 'VIDEO', value: { url, mimeType: 'video/mp4' } } } },
    })),
  ],
  edges: paths.map((_, index) => ({
    id: `wire${index}`,
    source: `clip${index}`,
    sourceHandle: 'video',
    target: 'edit',
    targetHandle: 'in',
  })),
})
