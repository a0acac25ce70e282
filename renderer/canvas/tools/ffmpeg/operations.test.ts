/*
 * Runs the trimming, cropping, retiming, separating, joining and capturing code with a real ffmpeg
 * against a test runtime, and judges the results by the frame numbers and beeps found in them.
 * `beforeAll` makes the source clips in a temporary folder, uploads them to the workspace and only
 * then creates the shared `ffmpeg`. The tests name the sources by their bare file names and write
 * to fresh paths, so that many can run at once. `onDisk` brings a result back to the folder,
 * because the helpers that inspect it take local files.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { makeMedia, probeVideo, processesWith } from '#media-core/testing/media'
import {
  createBrowserFfmpeg,
  type FfmpegCommandFactory,
} from '#renderer/canvas/node-kit/ffmpeg/browser-ffmpeg'
import { createWorkspaceFileClient } from '#renderer/files'
import { withLength } from '#renderer/media'
import { installWorkspaceRequestHeaders } from '#renderer/requests'
import { getWorkspaceScope, setWorkspaceSession, workspaceStorageKey } from '#renderer/scope'
import { startTestRuntime } from '#runtime/start-test-runtime'
import {
  beeps,
  frameNumbers,
  hearBeeps,
  makeNumberedClip,
  type ClipRecipe,
} from '#tests/support/numbered-clips'
import { openPageOn } from '#tests/support/page-on-server'
import { extractAudioForNode, runAudioOperation } from './audio-operation.ts'
import { exportClipEdit } from './clip-export.ts'
import { grabVideoFrame } from './grab-frame.ts'
import { ffprobeFile, runFfmpegCommand } from './run-command.ts'
import { runVideoOperation, type VideoOperation } from './video-operation.ts'

const folder = mkdtempSync(join(tmpdir(), 'quor-operations-'))
const at = (name: string) => join(folder, name)
/**
 * A function, because the owner is known only once `beforeAll` has set the session.
 */
const directory = () => workspaceStorageKey(getWorkspaceScope().owner)
const files = () => createWorkspaceFileClient(directory)
let runtime: Awaited<ReturnType<typeof startTestRuntime>>
let ffmpeg: FfmpegCommandFactory

/** As programs record a screen: each frame comes when it comes. */
const UNEVEN = `settb=1/1000,setpts='PTS+random(0)*20'`
/**
 * What an empty recipe gives can be seen from the expectations below: 320 × 180, 25 frames a
 * second, 4 seconds, and a beep on the whole seconds from 0 to 3.
 */
const clips: Record<string, ClipRecipe> = {
  'plain.mp4': {},
  'plain.mpg': {},
  'ntsc.mp4': { rate: '30000/1001' },
  'silent.mp4': { sound: 0 },
  'long-sound.mp4': { seconds: 2, sound: 4 },
  'odd.webm': { size: '321x181' },
  // stands still on frame 24 from the first second to the third
  'still.mp4': { filters: `select='not(between(n,25,74))'` },
  'uneven.webm': { rate: '30', filters: UNEVEN },
  'uneven.mp4': { rate: '30', filters: UNEVEN },
  'still-screen.mp4': { rate: '30', filters: `select='not(between(n,25,99))',${UNEVEN}` },
  'wide-pixels.mp4': { size: '160x180', filters: 'setsar=2' },
  'phone.mov': { size: '96x54', seconds: 24, options: ['-g', '100'] },
  'screen.mkv': { size: '96x54', seconds: 24, filters: UNEVEN, options: ['-g', '60'] },
  'corner.mp4': { seconds: 1, filters: 'drawbox=0:0:80:60:black:fill' },
}
/** Each finds its frames in its own way. */
const longClips = ['phone.mov', 'disc.avi', 'camera.mts', 'screen.mkv']
const asHd = ['-colorspace', 'bt709', '-color_primaries', 'bt709', '-color_trc', 'bt709']
/** Clips of the same red, each stored in its own way. */
const asHdr = ['-colorspace', 'bt2020nc', '-color_primaries', 'bt2020', '-color_trc', 'arib-std-b67']
/**
 * `stored` is the colour that is painted, 0xd02121 unless told otherwise. With the tags of
 * `phone.mp4`, 0x97412b has to come out as that same red.
 */
const reds: Record<string, [side: number, matrix: string, format: string, tags?: string[], stored?: string]> =
  {
    'hd.mp4': [720, 'bt709', 'yuv420p'],
    'sd.mp4': [480, 'smpte170m', 'yuv420p'],
    'tagged.mp4': [480, 'bt709', 'yuv420p', asHd],
    'full.mp4': [720, 'bt709:out_range=pc', 'yuvj420p'],
    'phone.mp4': [720, 'bt2020', 'yuv420p10le', asHdr, '0x97412b'],
  }
/**
 * The filter converts the painted colour with the given matrix, but the tags are separate options:
 * a wrong pair would make a clip that is truly another colour, and the colour test would blame the
 * code for it.
 */
const makeRed = (name: string) => {
  const [side, matrix, format, tags, stored = '0xd02121'] = reds[name]!
  const picture = `color=${stored}:s=${side}x${side}:d=1,scale=out_color_matrix=${matrix},format=${format}`
  return makeMedia(at(name), picture, tags)
}
/** The colour in the middle of a film's frame, as its tags have it. */
function colourAt(file: string, seconds = 0) {
  // `crop` without a position takes the middle. At three bytes a pixel the 2 × 2 picture is 12
  // bytes long, and the first three are one pixel's red, green and blue.
  const options = ['-ss', String(seconds), '-i', file, '-frames:v', '1', '-vf', 'format=rgb24,crop=2:2']
  return [...execFileSync('ffmpeg', ['-v', 'error', ...options, '-f', 'rawvideo', '-'])].slice(0, 3)
}
/**
 * Conversion and compression shift the values a little, so 208 stands for anything from 202 to
 * 214.
 */
const red = [208, 33, 33].map(part =>
  expect.toSatisfy((value: number) => Math.abs(value - part) <= 6, `about ${part}`),
)

/**
 * The output of `execFileSync` is a Buffer, which is truthy even when empty, so the path is
 * returned. A failing ffmpeg throws instead.
 */
const remade = (name: string, ...options: string[]) =>
  execFileSync('ffmpeg', ['-v', 'error', ...options, '-c', 'copy', at(name)]) && at(name)

beforeAll(async () => {
  runtime = await startTestRuntime()
  openPageOn(runtime)
  installWorkspaceRequestHeaders()
  setWorkspaceSession('user:local', '', 'default')
  // The order matters: the remade files copy from clips that the first line has written.
  // `beeps.wav` is made on the way, as an input of `late.mkv`, where its sound starts half a
  // second late; further down only its path is listed, for the upload. The times in `camera.mts`
  // begin at an hour, which exposes code that forgets to count from the file's own start.
  const made = [
    ...Object.entries(clips).map(([name, recipe]) => makeNumberedClip(at(name), recipe)),
    remade('disc.avi', '-i', at('phone.mov')),
    remade('camera.mts', '-i', at('phone.mov'), '-output_ts_offset', '3600'),
    remade('turned.mov', '-i', at('corner.mp4'), '-metadata:s:v', 'rotate=90'),
    remade(
      'late.mkv',
      '-i',
      at('silent.mp4'),
      '-itsoffset',
      '0.5',
      '-i',
      makeMedia(at('beeps.wav'), beeps(3)),
    ),
    ...Object.keys(reds).map(makeRed),
    at('beeps.wav'),
    makeMedia(at('beeps.aiff'), beeps(1)),
    makeMedia(at('beeps.mp3'), beeps(1)),
    makeMedia(at('no-picture.mp4'), beeps(1)),
  ]
  for (const file of made) {
    const query = new URLSearchParams({ path: basename(file), exclusive: '1' })
    const reply = await fetch(`/api/imagine/workspace/files?${query}`, {
      method: 'PUT',
      body: readFileSync(file),
      headers: { 'x-quorvex-workspace': '1', 'x-workspace-owner': 'user:local' },
    })
    // The reply's text serves as the message, so a refused upload tells why.
    expect(reply.status, await reply.text()).toBe(200)
  }
  ffmpeg = await createBrowserFfmpeg(directory())
})
afterAll(async () => {
  vi.unstubAllGlobals()
  // `runtime` is still undefined if its start has failed, and the folder has to go even then.
  await runtime?.stop()
  rmSync(folder, { recursive: true })
})

/**
 * The random part is a folder, so the file's own name stays as given and tests can still check
 * what became of it.
 */
const fresh = (name: string) => `assets/${crypto.randomUUID()}/${name}`
async function onDisk(path: string) {
  // The whole path goes into the flat name, random part included; by the base name alone,
  // concurrent tests would overwrite each other's `video.mp4`.
  const file = at(path.replaceAll('/', '-'))
  writeFileSync(file, await (await files().read(path)).bytes())
  return file
}
/**
 * The operation is spread last, so a test can put its own `videoPath` in place of the fresh one,
 * as the refusals do. The extensions here are only proposals: separating may return others.
 */
const operate = (source: string, operation: VideoOperation) =>
  runVideoOperation(ffmpeg, source, {
    audioPath: fresh('audio.m4a'),
    videoPath: fresh('video.mp4'),
    ...operation,
  })
/**
 * Gives one matcher for each time, so comparing with `toEqual` also fails when there is a beep too
 * many or too few.
 */
const around = (times: number[], within = 0.03) =>
  times.map(time => expect.toSatisfy((heard: number) => Math.abs(heard - time) <= within, `${time} s`))

test.concurrent.for([
  ['plain.mp4', 0.6, [15]],
  ['ntsc.mp4', 0.61, [18, 19]],
  ['odd.webm', 0.62, [15, 16]],
  ['still.mp4', 1.5, [24]],
] as const)(
  'a trim of %s begins with the frame at %s s, and its sound is in step',
  async ([source, start, first]) => {
    const { video, end } = await operate(source, { action: 'trim', start, end: start + 2 })
    const made = await onDisk(video!.path)
    expect(first).toContain(frameNumbers(made)[0])
    // A start at 0.6 leaves 0.4 s to the beep at 1, and the next follows a second later.
    expect(hearBeeps(made).times).toEqual(around([Math.ceil(start) - start, Math.ceil(start) - start + 1]))
    // A precision of 0.8 digits allows a difference of about 0.08 s, which is two frames at 25 a
    // second.
    expect(end - start).toBeCloseTo(2, 0.8)
  },
)

// Frame 15 is on the screen from 0.6 until 0.64, so a start at 0.639 must still give 15, not the
// nearer 16. At 29.97 frames a second, 0.65 falls within frame 19.
test.concurrent.for([
  ['plain.mp4', 0.6, 15],
  ['plain.mp4', 0.61, 15],
  ['plain.mp4', 0.62, 15],
  ['plain.mp4', 0.639, 15],
  ['ntsc.mp4', 0.65, 19],
] as const)('a trim of %s that begins at %s s shows its first frame once', async ([source, start, first]) => {
  const { video } = await operate(source, { action: 'trim', start, end: start + 1 })
  const frames = frameNumbers(await onDisk(video!.path))
  // The numbers must rise by one from the first on, so a frame that is doubled or left out
  // anywhere fails, not just a wrong beginning.
  expect(frames).toEqual(frames.map((_, index) => first + index))
})

test('a trim may end where a player takes the end to be', async () => {
  // The clip ends at 4 s. With `fromPlayer` an end slightly beyond that is accepted, whereas the
  // refusals below include an end of 5 without it.
  const { end } = await operate('plain.mp4', { action: 'trim', start: 3, end: 4.05, fromPlayer: true })
  expect(end).toBeCloseTo(4, 1)
})

test.concurrent.for([
  ['plain.mp4', 0.1],
  ['odd.webm', 1.5],
  ['ntsc.mp4', 4],
] as const)('%s at speed %s keeps its pitch', async ([source, speed]) => {
  const { video, duration } = await operate(source, { action: 'speed', speed })
  const { times, hertz } = hearBeeps(await onDisk(video!.path))
  expect(duration * speed).toBeCloseTo(4, 0)
  // The beeps are at 1000 Hz. Merely playing the samples four times as fast would raise them to
  // 4000.
  expect(Math.abs(hertz - 1000)).toBeLessThanOrEqual(100)
  // Multiplying by the speed brings the times back to those of the source, and enlarges errors
  // too: at speed 4 only 0.015 s would be left of the tolerance, so the places are compared at the
  // slower speeds alone.
  if (speed < 2) expect(times.map(time => time * speed)).toEqual(around([0, 1, 2, 3], 0.06))
})

test('a crop of a turned clip is what was framed', async () => {
  // The black box was 80 × 60 at the top left of a 320 × 180 picture. Turned, the picture is 180 ×
  // 320 and the box is 60 × 80 at the bottom left, from 320 − 80 = 240 down.
  const crop = { x: 0, y: 240, width: 60, height: 80 } // where the black corner has gone
  const { video, shown } = await operate('turned.mov', { action: 'crop', crop })
  expect(shown).toEqual({ width: 60, height: 80 })
  // Pure black reads as number 0 in all frames; a crop that took in other parts would not.
  expect(new Set(frameNumbers(await onDisk(video!.path)))).toEqual(new Set([0]))
})

test.concurrent.for([
  ['plain.mp4', 'audio.m4a', 'video.mp4', 320],
  ['turned.mov', 'audio.m4a', 'video.mov', 180],
  ['odd.webm', 'audio.weba', 'video.webm', 321],
  ['late.mkv', 'audio.wav', 'video.mkv', 320],
  ['plain.mpg', 'audio.wav', 'video.mkv', 320],
] as const)('%s is separated into %s and %s', async ([source, sound, picture, width]) => {
  const { audio, video, shown } = await operate(source, { action: 'separate' })
  expect([basename(audio!.path), basename(video!.path), shown.width]).toEqual([sound, picture, width])
  // `toMatchObject` compares the length of arrays as well, so a file that kept the other stream
  // beside its own would fail.
  for (const [type, { path }] of Object.entries({ audio: audio!, video: video! }))
    expect((await ffprobeFile(ffmpeg, path)).streams).toMatchObject([{ codec_type: type }])
})

// The words are a part of the expected message. `./PLAIN.mp4` is refused because paths are
// compared without `./` and in lower case, and `plain.mov` although its extension differs. The
// crop of `turned.mov` would fit the stored picture but not the shown one, which is 180 wide.
test.for<[string, VideoOperation, string]>([
  ['silent.mp4', { action: 'extractAudio' }, '该视频没有音轨'],
  ['no-picture.mp4', { action: 'separate' }, '文件不包含视频画面'],
  ['plain.mp4', { action: 'trim', start: 1, end: 5 }, '截取范围须满足'],
  ['plain.mp4', { action: 'crop', crop: { x: 1, y: 0, width: 10, height: 10 } }, '裁剪坐标和尺寸'],
  ['turned.mov', { action: 'crop', crop: { x: 0, y: 0, width: 320, height: 180 } }, '裁剪坐标和尺寸'],
  ['plain.mp4', { action: 'speed', speed: 5 }, '视频速度须在'],
  ['plain.mp4', { action: 'speed', speed: 2, videoPath: './PLAIN.mp4' }, '不能覆盖原视频或彼此覆盖'],
  ['plain.mp4', { action: 'speed', speed: 2, videoPath: 'plain.mov' }, '输出文件不能覆盖原视频'],
  ['plain.mp4', { action: 'speed', speed: 2, videoPath: '../a.mp4' }, '工作区相对路径'],
])('%s with %j is refused', ([source, operation, words]) =>
  expect(operate(source, operation)).rejects.toThrow(words),
)

// The time is ignored for the first and the last frame. At 1.23 s frame 30 is shown, which began
// at 1.2. In `long-sound.mp4` the picture has 50 frames, so the last is 49 at 1.96 s, though the
// sound goes on to 4.
test.concurrent.for([
  ['plain.mp4', 'first', 2, 0, 0],
  ['plain.mp4', 'current', 1.23, 30, 1.2],
  ['ntsc.mp4', 'current', 1.001, 30, 1.001],
  ['still.mp4', 'current', 2.9, 24, 0.96],
  ['long-sound.mp4', 'last', 0, 49, 1.96],
] as const)('of %s, the %s frame at %s s is number %s', async ([source, frame, time, number, shown]) => {
  const path = fresh('frame.png')
  expect(await grabVideoFrame(ffmpeg, source, path, frame, time)).toEqual({
    width: 320,
    height: 180,
    time: shown,
  })
  expect(frameNumbers(await onDisk(path))).toEqual([number])
})

test('sounds are cut and joined, retimed, and made playable', async () => {
  const outputPath = fresh('audio.m4a')
  const segments = [
    { start: 1.5, end: 2.5 },
    { start: 0, end: 0.5 },
  ]
  const cut = await runAudioOperation(ffmpeg, 'beeps.wav', { action: 'clip', segments, outputPath })
  expect(cut).toMatchObject({ duration: 1.5, mimeType: 'audio/wav' })
  // The first segment holds the beep at 2, heard at 0.5. The second begins after 1 s with the beep
  // at 0, so the order given is kept, not that of the source.
  expect(hearBeeps(await onDisk(cut.path)).times).toEqual(around([0.5, 1]))
  const beyond = { action: 'clip', segments: [{ start: 0, end: 3.001 }], outputPath } as const
  await expect(runAudioOperation(ffmpeg, 'beeps.wav', beyond)).rejects.toThrow('每个片段须满足')

  const retimed = (speed: number) =>
    runAudioOperation(ffmpeg, 'beeps.mp3', { action: 'speed', speed, outputPath: fresh('a.m4a') })
  expect(await retimed(1)).toMatchObject({ mimeType: 'audio/mpeg' })
  expect(await retimed(0.25)).toMatchObject({ mimeType: 'audio/wav', duration: expect.closeTo(4, 0) })

  // Undefined means that nothing had to be extracted because the sound can be played as it is.
  const playable = async (path: string, type: string) => (await extractAudioForNode(ffmpeg, path, type))?.path
  expect(await playable('beeps.mp3', 'audio/MPEG; charset=x')).toBeUndefined()
  expect(await playable('beeps.aiff', 'audio/x-aiff')).toBe('beeps-audio.flac')
  expect(await playable('no-picture.mp4', 'video/mp4')).toBe('no-picture-audio.m4a')
})

test('joined clips keep their order, their shape and their sound in step', async () => {
  const track = [
    { path: 'late.mkv', start: 0.2, end: 1.2 },
    { path: 'silent.mp4', start: 2, end: 3 },
    { path: 'still.mp4', start: 1.5, end: 2.5 },
    { path: 'wide-pixels.mp4', start: 0.6, end: 1.6 },
    { path: 'long-sound.mp4', start: 1.6, end: 4 },
  ]
  const path = fresh('edit.mp4')
  expect(await exportClipEdit(ffmpeg, track, '16:9', '720p', path)).toEqual({ width: 320, height: 180 })
  const made = await onDisk(path)
  const frames = frameNumbers(made)
  // The clips begin at frames 0, 25, 50, 75 and 100 of the film. The last lasts 2.4 s, so 60
  // frames, and its picture ends before its sound: frame 49 stays to the end. That makes 160 in
  // all.
  expect([0, 25, 50, 74, 75, 100, 159].map(index => frames[index])).toEqual([5, 50, 24, 24, 15, 40, 49])
  expect(frames).toHaveLength(160)
  const { times, peak } = hearBeeps(made)
  // Each beep is moved by its clip's place in the film: the one at 2 s in `still.mp4` comes 0.5 s
  // into a clip that begins at 2, so at 2.5. The silent clip adds none but must still take up its
  // second.
  expect(times).toEqual(around([0.3, 2.5, 3.4, 4.4, 5.4]))
  expect(peak, 'as loud as before').toBeCloseTo(hearBeeps(at('plain.mp4')).peak, -1)
  const leftEdge = [
    '-v',
    'error',
    '-ss',
    '3.5',
    '-i',
    made,
    '-vf',
    'crop=20:20:0:80',
    '-frames:v',
    '1',
    at('edge.png'),
  ]
  execFileSync('ffmpeg', leftEdge)
  // At 3.5 s the clip with wide pixels is shown, past its frame 15. A black bar at the left edge
  // would read as 0.
  expect(frameNumbers(at('edge.png'))[0], 'no black bar beside wide pixels').toBeGreaterThan(15)
  expect(probeVideo(made).r_frame_rate).toBe('25/1')

  // Only 0.05 s of `plain.mp4` is left after 3.95, whatever end is asked for. The message counts
  // clips from 1.
  const tooShort = [track[0]!, { path: 'plain.mp4', start: 3.95, end: 9 }]
  await expect(exportClipEdit(ffmpeg, tooShort, '16:9', '720p', path)).rejects.toThrow('片段 2 太短')
})

test('a browser’s recording that stands still at its end can be cut there', async () => {
  const live = ['-f', 'webm', '-live', '1']
  const given = makeNumberedClip(at('live.webm'), { seconds: 2, sound: 4, options: live })
  const path = fresh('recording.webm')
  await files().write(path, await withLength(new File([readFileSync(given)], 'recording.webm')), true)
  // The picture ends at 2 s, so this range has no frame of its own: the last one, 49, has to be
  // held throughout, with the beep at 3 heard after 0.5 s.
  const range = { start: 2.5, end: 3.5 }
  const [{ video }, joined] = [await operate(path, { action: 'trim', ...range }), fresh('edit.mp4')]
  await exportClipEdit(ffmpeg, [{ path, ...range }], '16:9', '720p', joined)
  for (const made of [video!.path, joined]) {
    const file = await onDisk(made)
    expect(new Set(frameNumbers(file))).toEqual(new Set([49]))
    expect(hearBeeps(file).times).toEqual(around([0.5]))
  }
})

test('clips from late in films are as if all before them had been read', async () => {
  const [start, end] = [22.36, 23.56]
  async function joinFrom(start: number) {
    const track = longClips.map(async path => {
      const { format } = await ffprobeFile(ffmpeg, path)
      // The length is passed on because `beginReading` reads an MPEG transport stream from its
      // start unless this agrees with the probed one to within a second. Without it, `camera.mts`
      // would not test the search for a key frame.
      return { path, start, end, duration: Number(format!.duration) }
    })
    const output = fresh('edit.mp4')
    await exportClipEdit(ffmpeg, await Promise.all(track), '16:9', '720p', output)
    const film = await onDisk(output)
    const frames = frameNumbers(film)
    const each = frames.length / longClips.length
    // The clips are equally long, so the film divides evenly. The last 30 frames of each share are
    // its final 1.2 s at 25 a second, which is all that the late run has and the end of what the
    // whole run has.
    return { film, ends: longClips.map((_, index) => frames.slice(0, each * (index + 1)).slice(-30)) }
  }
  // The run from 0 decodes the films from their beginning and serves as the standard for the one
  // that starts at 22.36.
  const [late, whole] = await Promise.all([start, 0].map(joinFrom))
  expect(late!.ends).toEqual(whole!.ends)
  expect(hearBeeps(late!.film).times).toEqual(around(longClips.map((_, index) => 1.2 * index + 0.64)))
})

test('a film with uneven frame times has an even rate afterwards', async () => {
  const crop = { x: 0, y: 0, width: 100, height: 100 }
  const operations: VideoOperation[] = [
    { action: 'crop', crop },
    { action: 'trim', start: 0, end: 3 },
    { action: 'speed', speed: 2 },
  ]
  const fps = (text: string) =>
    Math.round(
      text
        .split('/')
        .map(Number)
        .reduce((frames, per) => frames / per),
    )
  const rates = { 'uneven.webm': 60, 'uneven.mp4': 30, 'still-screen.mp4': 60, 'still.mp4': 25 }
  for (const [name, rate] of Object.entries(rates))
    for (const operation of operations) {
      const { video } = await operate(name, operation)
      const { r_frame_rate, avg_frame_rate } = probeVideo(await onDisk(video!.path))
      // The nominal and the average rate agree only if the frames are evenly spaced; a film with
      // gaps would show a lower average.
      expect([fps(r_frame_rate), fps(avg_frame_rate)], `${operation.action} ${name}`).toEqual([rate, rate])
    }
})

test('films keep their colours when they are joined, changed, or captured', async () => {
  const tags = { color_space: 'bt709', color_primaries: 'bt709', color_transfer: 'bt709', color_range: 'tv' }
  const joined = fresh('edit.mp4')
  const track = Object.keys(reds).map(path => ({ path, start: 0, end: 1 }))
  await exportClipEdit(ffmpeg, track, '1:1', '720p', joined)
  const film = await onDisk(joined)
  expect(probeVideo(film)).toMatchObject(tags)
  // Each clip fills one second, so its colour is taken half a second in, away from the cuts.
  expect(track.map((_, second) => colourAt(film, second + 0.5))).toEqual(track.map(() => red))

  const crop = { x: 0, y: 0, width: 200, height: 200 }
  for (const operation of [{ action: 'crop', crop } as const, { action: 'speed', speed: 2 } as const]) {
    const changed = await onDisk((await operate('hd.mp4', operation)).video!.path)
    expect(probeVideo(changed)).toMatchObject({ color_space: 'bt709', color_primaries: 'bt709' })
    expect(colourAt(changed)).toEqual(red)
  }
  const captured = fresh('frame.png')
  await grabVideoFrame(ffmpeg, 'phone.mp4', captured, 'first', 0)
  const still = await onDisk(captured)
  expect(colourAt(still)).toEqual(red)
  // Latin-1 turns each byte into one character, so the names of PNG chunks can be searched for in
  // the binary file. With such a chunk a viewer could shift the colours again.
  const png = readFileSync(still, 'latin1')
  expect(['gAMA', 'cHRM', 'sRGB', 'cICP'].filter(tag => png.includes(tag))).toEqual([])
})

test('a fourth run waits its turn, and a cancelled one has ended by the time it says so', async () => {
  const name = `${crypto.randomUUID()}.mp4`
  const started: number[] = []
  const runs = [0, 1, 2, 3, 4].map(number => {
    const stop = new AbortController()
    const endless = ffmpeg('plain.mp4').native().inputOptions('-stream_loop', '-1').videoCodec('copy')
    endless.output(`${number}-${name}`).on('start', () => started.push(number))
    // Turns a rejection into a value, so the reason can be compared and no cancelled run is left
    // as an unhandled rejection.
    const ended = runFfmpegCommand(endless, stop.signal).catch(reason => reason)
    // Aborts first and then hands back the promise. The reason is the number plus one, so run 3
    // answers with 4.
    return () => (stop.abort(number + 1), ended)
  })
  await expect.poll(() => started.toSorted()).toEqual([0, 1, 2])
  // Run 3 is still waiting when it is cancelled. It must end without having started, which is why
  // 3 is missing from the list below, where run 4 takes the place that run 0 has left.
  expect(await runs[3]!()).toBe(4)
  expect(await runs[0]!()).toBe(1)
  // Looked up once, without polling: the process has to be gone by the time the promise settles.
  expect(processesWith(`0-${name}`)).toEqual([])
  await expect.poll(() => started.toSorted()).toEqual([0, 1, 2, 4])
  await Promise.all(runs.map(cancel => cancel()))
  expect(processesWith(name)).toEqual([])
})
