/*
 * Runs the cutting and merging of remade segments with real ffmpeg on clips whose frames carry
 * readable numbers and whose sound beeps. Each clip is made in a local temporary folder, stored in
 * the workspace of a test runtime, processed there and fetched back to be read. The tests share
 * that folder and the stored files, so the last one works on a source that the table of cases has
 * stored.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { makeMedia, probeVideo } from '#media-core/testing/media'
import {
  createBrowserFfmpeg,
  type FfmpegCommandFactory,
} from '#renderer/canvas/node-kit/ffmpeg/browser-ffmpeg'
import { createWorkspaceFileClient } from '#renderer/files'
import { installWorkspaceRequestHeaders } from '#renderer/requests'
import { getWorkspaceScope, setWorkspaceSession, workspaceStorageKey } from '#renderer/scope'
import { startTestRuntime } from '#runtime/start-test-runtime'
import { frameNumbers, hearBeeps, makeNumberedClip, type ClipRecipe } from '#tests/support/numbered-clips'
import { openPageOn } from '#tests/support/page-on-server'
import { cutRemakeSegment } from './cut-segment.ts'
import { mergeRemakeSegments, type Merge } from './merge-segments.ts'

const folder = mkdtempSync(join(tmpdir(), 'quor-remake-'))
const at = (name: string) => join(folder, name)
/**
 * A function, because the scope is known only after `beforeAll` has set the session.
 */
const directory = () => workspaceStorageKey(getWorkspaceScope().owner)
const files = () => createWorkspaceFileClient(directory)
let runtime: Awaited<ReturnType<typeof startTestRuntime>>
let ffmpeg: FfmpegCommandFactory

const store = (name: string) => files().write(name, new Blob([readFileSync(at(name))], { type: 'video/mp4' }))
async function fetched(name: string) {
  writeFileSync(at(name), await (await files().read(name)).bytes())
  return at(name)
}

const SECONDS = 10
/**
 * The first range lasts 4.10 s and the second 4.16 s, with source frames left before, between and
 * after them. Of their clips one is a little short and the other a little long, so both holding
 * and cutting are exercised.
 */
const ranges = [
  { id: 'a', start: 0.53, end: 4.63 },
  { id: 'b', start: 5.21, end: 9.37 },
]
/** A model's clips: at 24 frames a second, in another shape, not quite as long, and all of frame number 255. */
const clips = { 'a.mp4': 4.04, 'b.mp4': 4.21, 'short.mp4': 3 }
/**
 * Also the number at which the source's count wraps, so its frames run from 0 to 254 and can't be
 * taken for remade ones.
 */
const REMADE = 255
const parts = ranges.map(range => ({ ...range, path: `${range.id}.mp4` }))

// The session has to be set before `directory()` is read for ffmpeg and before the first clip is
// stored.
beforeAll(async () => {
  runtime = await startTestRuntime()
  openPageOn(runtime)
  installWorkspaceRequestHeaders()
  setWorkspaceSession('user:local', '', 'default')
  ffmpeg = await createBrowserFfmpeg(directory())
  for (const [name, seconds] of Object.entries(clips)) {
    makeMedia(at(name), `color=0xf8f880:s=64x48:r=24:d=${seconds}`, ['-pix_fmt', 'yuv420p'])
    await store(name)
  }
})
afterAll(async () => {
  await runtime.stop()
  rmSync(folder, { recursive: true })
})

/**
 * `fps` is the number used for the expected frames, and `rate` is the same rate as text. A `sound`
 * of 0 means that no beeps are checked.
 */
type Case = ClipRecipe & {
  fps: number
  turned?: boolean
  audio?: Merge['audio']
  /** How many frames after the sound the picture begins. */
  late?: number
}

test.each<[string, Case]>([
  ['slow.mp4', { fps: 15, rate: '15' }],
  ['ntsc.mp4', { fps: 30000 / 1001, rate: '30000/1001', audio: 'generated' }],
  ['fast.mp4', { fps: 60, rate: '60', sound: 0 }],
  ['turned.mp4', { fps: 25, turned: true }],
  ['wide-pixels.mp4', { fps: 25, filters: 'setsar=2', sound: 0, audio: 'generated' }],
  ['pcm.mov', { fps: 25, options: ['-c:a', 'pcm_s16le'] }],
  ['odd.webm', { fps: 25, size: '97x55' }],
  ['long-sound.mp4', { fps: 25, sound: 10.6 }],
  ['late.mp4', { fps: 25, late: 5 }],
  ['dropped.mp4', { fps: 25, filters: `select='not(eq(n,125))'` }],
])(
  '%s is cut at the frame, and merged with every other frame and beep in its place',
  async (name, recipe) => {
    const { fps, turned, audio = 'original', sound = SECONDS, late = 0 } = recipe
    // the numbers go round, and leave out that of the remade frames
    const plain = makeNumberedClip(at(`plain-${name}`), {
      size: '96x54',
      seconds: SECONDS,
      wrap: REMADE,
      ...recipe,
    })
    // Streams are copied, so this changes timing and rotation but not the numbered frames. For a
    // late picture the file is read twice: sound from the first input, picture from the second,
    // moved by 5 / 25 = 0.2 s.
    execFileSync('ffmpeg', [
      '-v',
      'error',
      ...(late ? ['-i', plain, '-itsoffset', String(late / fps)] : []),
      '-i',
      plain,
      ...(late ? ['-map', '0:a', '-map', '1:v'] : []),
      '-c',
      'copy',
      '-metadata:s:v',
      `rotate=${turned ? 90 : 0}`,
      at(name),
    ])
    await store(name)

    const cut = await cutRemakeSegment(ffmpeg, name, ranges[1]!, `${name}.cut.mp4`)
    // A cut keeps a rate between 23.8 and 30, such as 29.97; 15 and 60 both become 30.
    expect(cut.fps).toBeCloseTo(fps < 23.8 || fps > 30 ? 30 : fps)
    // With the late picture, 5.21 s at 25 frames a second is frame 130, which shows number 130 - 5
    // = 125.
    expect(frameNumbers(await fetched(`${name}.cut.mp4`))[0]).toBe((Math.round(5.21 * fps) - late) % REMADE)

    await mergeRemakeSegments(ffmpeg, { source: name, parts, output: `${name}.all.mp4`, audio })
    const merged = await fetched(`${name}.all.mp4`)
    // Rounds as `mergePieces` does, with the end left out: at 25 frames a second the first range
    // covers frames 13 to 115.
    const isRemade = (frame: number) =>
      ranges.some(({ start, end }) => frame >= Math.round(start * fps) && frame < Math.round(end * fps))
    // The gap left by the dropped frame 125 is filled with the one before it, and a late picture
    // holds its first frame until it begins.
    const kept = (frame: number) =>
      name === 'dropped.mp4' && frame === 125 ? 124 : Math.max(0, frame - late) % REMADE
    expect(frameNumbers(merged)).toEqual(
      Array.from({ length: Math.round(SECONDS * fps) + late }, (_, frame) =>
        isRemade(frame) ? REMADE : kept(frame),
      ),
    )
    // The clips are silent, so generated sound keeps just the beeps outside the ranges, at 0 and
    // at 5 s. Original sound keeps one for each second begun: 10.6 s gives eleven. The precision
    // of 1.5 allows about 16 ms.
    const heard = audio === 'generated' ? [0, 5] : [...Array(Math.ceil(sound)).keys()]
    if (sound) expect(hearBeeps(merged).times).toEqual(heard.map(time => expect.closeTo(time, 1.5)))
  },
)

test('clips take the colours of the film into which they are merged', async () => {
  const red = (side: number, matrix: string, seconds: number) =>
    `color=0xd82828:s=${side}x${side}:d=${seconds},scale=out_color_matrix=${matrix},format=yuv420p`
  makeMedia(at('hd.mp4'), red(720, 'bt709', 5))
  makeMedia(at('sd.mp4'), red(480, 'smpte170m', 4))
  await Promise.all(['hd.mp4', 'sd.mp4'].map(store))
  const parts = [{ id: 'a', start: 0, end: 4, path: 'sd.mp4' }]
  await mergeRemakeSegments(ffmpeg, { source: 'hd.mp4', parts, output: 'red.mp4', audio: 'original' })
  const frames = frameNumbers(await fetched('red.mp4'))
  expect(probeVideo(at('red.mp4'))).toMatchObject({ color_space: 'bt709', color_primaries: 'bt709' })
  // A set of one number shows that the four remade seconds and the source's last second have the
  // same red.
  expect(new Set(frames), 'the same red, in steps of 16').toEqual(new Set([13 + 16 * 2]))
})

test('a clip that is seconds short stays out of the film', async () => {
  const merge = { source: 'slow.mp4', output: 'all.mp4', audio: 'original' } as const
  const short = { ...ranges[0]!, path: 'short.mp4' }
  expect(await mergeRemakeSegments(ffmpeg, { ...merge, parts: [short, parts[1]!] })).toEqual(['a'])
  const frames = frameNumbers(await fetched('all.mp4'))
  // At 15 frames a second, frame 15 lies in the range whose clip was refused and keeps its own
  // number, while frame 90 lies in the second range and is remade.
  expect([frames.length, frames[15], frames[90]]).toEqual([150, 15, REMADE])
})
