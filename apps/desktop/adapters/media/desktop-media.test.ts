/*
 * Runs the media engine with the real ffmpeg on small clips and sounds generated on the spot, and
 * checks the results by probing or decoding them. Every test gets its own temporary folder, which
 * holds the inputs, the cache and the projects root named by an environment variable. The engine
 * is opened once that variable is set, and stopped before the folder goes. Wherever sizes, frame
 * counts or times are expected, they follow from the generator expressions, so changing a source
 * means working out its numbers again.
 */
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { MediaFile } from '#media-core/media-files'
import { makeMedia, probeVideo } from '#media-core/testing/media'
import { type DesktopMedia, openDesktopMedia } from './desktop-media.ts'

let folder: string
let media: DesktopMedia

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'quor-media-'))
  vi.stubEnv('KVT_MEDIA_ROOT', join(folder, 'projects'))
  media = openDesktopMedia(join(folder, 'cache'))
})
afterEach(async () => {
  // Waits for running jobs and sweeps, which could otherwise still write into the folder while it
  // is being removed.
  await media.stop()
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

const mimes: Record<string, string> = {
  mp4: 'video/mp4',
  mov: 'video/quicktime',
  wav: 'audio/wav',
  png: 'image/png',
  svg: 'image/svg+xml',
}

/**
 * The revision is a hash of the path, not of the content. As `path` is the same for all, it alone
 * keeps the previews of different files apart. A name with an extension outside the table gets no
 * type, so those tests set `mime` themselves.
 */
function fileOf(diskPath: string): MediaFile {
  const mime = mimes[diskPath.split('.').pop()!]!
  return { path: 'a', revision: createHash('sha256').update(diskPath).digest('hex'), mime, diskPath }
}
const made = (name: string, source: string, options?: string[]) =>
  fileOf(makeMedia(join(folder, name), source, options))

const sizeOf = (path: string) => {
  const { width, height } = probeVideo(path)
  return `${width}x${height}`
}

/** Counts the starts of ffmpeg. */
function countStarts() {
  const log = join(folder, 'starts')
  const program = join(folder, 'ffmpeg')
  // Adds one newline to the log for each start, so the log's length is the count. `exec ffmpeg`
  // then finds the real program through PATH.
  writeFileSync(program, `#!/bin/sh\necho >> '${log}'\nexec ffmpeg "$@"\n`)
  chmodSync(program, 0o700)
  vi.stubEnv('KVT_FFMPEG_PATH', program)
  return () => readFileSync(log, 'utf8').length
}

test('twenty equal requests for a preview start one process', async () => {
  const file = made('a.png', 'testsrc=s=400x300', ['-frames:v', '1'])
  const starts = countStarts()
  const copies = await Promise.all(Array.from({ length: 20 }, () => media.preview(file, { size: 320 })))
  expect(starts()).toBe(1)
  expect(new Set(copies.map(({ diskPath }) => diskPath)).size).toBe(1)
  // The running job is long over, so this request must be answered from the file on disk.
  await media.preview(file, { size: 320 })
  expect(starts()).toBe(1)
  // The longer side is brought to 320: 300 × 320 / 400 = 240.
  expect(sizeOf(copies[0]!.diskPath)).toBe('320x240')
})

test('nobody gets a preview of a file that has changed meanwhile', async () => {
  const file = made('a.png', 'testsrc=s=40x30', ['-frames:v', '1'])
  const check = () => {
    throw new Error('changed')
  }
  await expect(media.preview(file, { size: 320, check })).rejects.toThrow('changed')
  // The missing folder shows that the check comes before anything is written to the cache.
  expect(readdirSync(folder)).not.toContain('cache')
})

test('an animated GIF has a preview, also where it is stored without its name', async () => {
  // Without an extension ffmpeg can't choose an output format by the name, hence `-f gif`.
  const file = made('content', 'testsrc2=s=640x480:d=2:r=10', ['-f', 'gif'])
  const { diskPath } = await media.preview({ ...file, mime: 'image/gif' }, { size: 320 })
  expect(sizeOf(diskPath)).toBe('320x240')
})

test('a drawing is its own preview', async () => {
  const path = join(folder, 'a.svg')
  writeFileSync(path, '<svg/>')
  expect(await media.preview(fileOf(path), { size: 320 })).toMatchObject({ diskPath: path, size: 6 })
})

/**
 * Both sides are odd, which H.264 in yuv420p can't store, so a copy has to come out at 640x360.
 * One second at 10 frames a second makes 10 frames.
 */
const clip = 'testsrc=s=641x361:d=1:r=10'
const prores = ['-c:v', 'prores_ks', '-profile:v', '3']
/**
 * Of the frames 0 to 9 this keeps those divisible by 3 or 4: 0, 3, 4, 6, 8 and 9, which makes six.
 * `vfr` leaves the gaps in time instead of filling them with repeated frames.
 */
const uneven = ['-vf', "select='not(mod(n,3))+not(mod(n,4))'", '-fps_mode', 'vfr']

test.each<[string, string, string, string[], number]>([
  ['an odd-sized clip', 'odd.mp4', clip, ['-c:v', 'mpeg4'], 10],
  ['a ProRes film', 'film.mov', clip, prores, 10],
  ['a variable frame rate', 'vfr.mp4', clip, ['-c:v', 'mpeg4', ...uneven], 6],
])('gives previews and playable copies of %s', async (_, name, source, options, frames) => {
  const file = made(name, source, options)
  expect(sizeOf((await media.preview(file, { size: 320 })).diskPath)).toMatch(/^320x180$/)
  const copy = await media.playback(file, { quality: 'source' })
  expect(probeVideo(copy!.diskPath)).toMatchObject({
    codec_name: 'h264',
    pix_fmt: 'yuv420p',
    width: 640,
    height: 360,
    nb_frames: String(frames),
  })
  expect(sizeOf((await media.playback(file, {}))!.diskPath)).toBe('640x360')
})

test('previews and copies have the colours of their film', async () => {
  // Stored with the BT.709 matrix; a reader that assumed another one would get a visibly different
  // red.
  const red = 'color=0xd82828:s=1280x720:d=1,scale=out_color_matrix=bt709,format=yuv420p'
  const film = made('red.mp4', red)
  const colourOf = (path: string) => {
    const pixel = ['-frames:v', '1', '-vf', 'format=rgb24,crop=2:2', '-f', 'rawvideo', '-']
    // Raw rgb24 has three bytes a pixel, so the first three are the red, green and blue of one
    // pixel.
    return [...execFileSync('ffmpeg', ['-v', 'error', '-i', path, ...pixel])].slice(0, 3)
  }
  // 0xd82828 in decimal. The margin of 6 leaves room for lossy compression and rounding, so red
  // may lie between 210 and 222.
  const near = [216, 40, 40].map(part =>
    expect.toSatisfy((seen: number) => Math.abs(seen - part) <= 6, `about ${part}`),
  )
  expect(colourOf((await media.preview(film, { size: 320 })).diskPath)).toEqual(near)
  const copy = (await media.playback(film, {}))!.diskPath
  expect([colourOf(copy), probeVideo(copy).color_primaries]).toEqual([near, 'bt709'])
})

test('a file that is no media has no preview, no copy and no waveform', async () => {
  const path = join(folder, 'text.mp4')
  writeFileSync(path, 'no film at all')
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  await expect(media.preview(fileOf(path), { size: 1024 })).rejects.toThrow('Invalid data')
  // The second round must get its answer from the remembered failure, without a second warning.
  for (const _time of [1, 2]) expect(await media.playback(fileOf(path), {})).toBeUndefined()
  expect(warn, 'what has failed is not tried again').toHaveBeenCalledOnce()
  await expect(media.waveform({ ...fileOf(path), mime: 'audio/wav' }, {})).rejects.toThrow('Invalid data')
  expect(readdirSync(join(folder, 'projects/local/_previews'))).toEqual([])
})

/** One second of tone, one of silence, one of tone. */
const tones = "aevalsrc='if(between(t,1,2),0,0.5*sin(2000*t))':d=3:s=8000"
/**
 * Five seconds, silent from 1 to 4.
 */
const longPause = tones.replace('1,2', '1,4').replace('d=3', 'd=5')

test('finds silences and the levels of a sound', async () => {
  const file = made('a.wav', tones)
  const { status, segments, duration, peakDb } = await media.silence(file, { options: { padding: 0.1 } })
  expect([status, duration]).toEqual(['split', 3])
  // The pause runs from 1 to 2, and the padding of 0.1 is kept on both sides of it: the first part
  // ends at 1.1, the next starts at 1.9.
  expect(segments.map(({ start, end }) => [start.toFixed(1), end.toFixed(1)])).toEqual([
    ['0.0', '1.1'],
    ['1.9', '3.0'],
  ])
  // The amplitude is 0.5, and 20 × log10(0.5) is about -6.
  expect(peakDb).toBeCloseTo(-6, 0)
  const fading = await media.silence({ ...made('a.mp3', `${tones},atrim=end=2`), mime: 'audio/mpeg' }, {})
  expect(fading.segments, 'silence to the end of an MP3 leaves no scrap').toHaveLength(1)
  // Drops what lies between 2 and 4 but keeps the timestamps, so three seconds of samples span
  // five seconds. The last tone is found only if times are taken from the timestamps and not from
  // counting samples.
  const call = made('call.mka', `${longPause},aselect='lt(t,2)+gt(t,4)'`, ['-c:a', 'pcm_s16le'])
  const { segments: heard } = await media.silence({ ...call, mime: 'audio/x-matroska' }, {})
  expect(heard, 'a recording that leaves silence out keeps its end').toHaveLength(2)
  // The threshold lies above the peak of -6 dB, so even the tones count as silence.
  expect(await media.silence(file, { options: { thresholdDb: -5 } })).toMatchObject({
    status: 'all_silent',
    segments: [],
  })

  const { peaks } = await media.waveform(file, {})
  expect(peaks).toHaveLength(128)
  // Over three seconds these peaks lie near 0.23, 1.5 and 2.8 seconds: tone, silence, tone. The
  // tones reach 1 though their amplitude is 0.5, as levels are relative to the loudest.
  expect([peaks[10], peaks[64], peaks[120]]).toEqual([expect.closeTo(1, 1), 0, expect.closeTo(1, 1)])
  // Only 80 samples, and no loudest level to divide by: the peaks must be 0, not NaN.
  const silent = await media.waveform(made('b.wav', 'anullsrc=d=0.01:r=8000'), {})
  expect(new Set(silent.peaks)).toEqual(new Set([0]))
})

test('old previews and abandoned files leave the cache', async () => {
  const cache = join(folder, 'cache', 'previews')
  mkdirSync(cache, { recursive: true })
  const put = (name: string, minutes: number) => {
    writeFileSync(join(cache, name), 'x')
    const time = Date.now() / 1000 - minutes * 60
    utimesSync(join(cache, name), time, time)
  }
  const name = (digit: string) => `v2-p320-${digit.repeat(64)}.jpg`
  // The limits are 30 days for a preview and 5 minutes for a temporary file, so `a` and `c` are
  // just past theirs, while `b` and `d` are within. `notes.txt` is older than all, but its name
  // isn't one that the cache gives.
  put(name('a'), 31 * 24 * 60)
  put(name('b'), 60)
  put(`${name('c')}.tmp-${crypto.randomUUID()}`, 6)
  put(`${name('d')}.tmp-1`, 4)
  put('notes.txt', 99 * 24 * 60)
  await media.stop()
  // Opening the engine anew starts a sweep, which runs in the background; hence the polling below.
  media = openDesktopMedia(join(folder, 'cache'))
  await expect.poll(() => readdirSync(cache)).toHaveLength(3)
  expect(readdirSync(cache).sort()).toEqual(['notes.txt', name('b'), `${name('d')}.tmp-1`])
  expect(statSync(join(cache, name('b'))).size).toBe(1)
})
