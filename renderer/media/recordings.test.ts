/*
 * Makes short films and sounds with makeMedia, passes them to withLength and holdsOnlySound, and
 * checks the answers. What make returns as a File also stays on disk under the same name, so that
 * probe can compare a recording there with made.webm, which holds the result and is overwritten by
 * the next case. The folder goes once the last test is done.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { makeMedia } from '#media-core/testing/media'
import { holdsOnlySound, withLength } from './index.ts'

const folder = mkdtempSync(join(tmpdir(), 'quor-recordings-'))
afterAll(() => rmSync(folder, { recursive: true }))

const PICTURE = 'testsrc=s=64x48:r=10:d=4'
const SOUND = 'sine=d=4'
const both = ['-f', 'lavfi', '-i', SOUND, '-g', '10']
/** As a browser records piece by piece. */
const live = ['-f', 'webm', '-live', '1', '-cluster_time_limit', '300']

/**
 * Even an MP4 gets the type of a WebM here, so the type can't tell the functions what a file is.
 */
function make(name: string, source: string, options: string[] = []) {
  const path = makeMedia(join(folder, name), source, options)
  return new File([readFileSync(path)], name, { type: 'video/webm', lastModified: 7 })
}

const probe = (file: string, ...options: string[]) =>
  execFileSync('ffprobe', ['-v', 'error', '-of', 'csv=p=0', ...options, join(folder, file)]).toString()

test.each([
  ['film.webm', PICTURE, both],
  ['voice.webm', SOUND, []],
])('%s without a length gets one, and can be sought; all that it holds stays', async (name, source, more) => {
  const given = make(name, source, [...more, ...live])
  const made = await withLength(given)
  expect(made).toMatchObject({ name, type: 'video/webm', lastModified: 7 })
  writeFileSync(join(folder, 'made.webm'), await made.bytes())

  const length = ['-show_entries', 'format=duration']
  expect(probe(name, ...length)).toContain('N/A')
  expect(Number(probe('made.webm', ...length))).toBeCloseTo(4, 0)
  // Byte positions aren't asked for, as they may shift; streams, times, flags and data must not.
  const packets = [
    '-show_packets',
    '-show_data_hash',
    'md5',
    '-show_entries',
    'packet=stream_index,pts_time,flags,data_hash',
  ]
  expect(probe('made.webm', ...packets)).toBe(probe(name, ...packets))
  // In latin1 one byte is one character, so an index in the text is an offset in the file.
  const text = Buffer.from(await made.bytes()).toString('latin1')
  // Each position has eight bytes, but readUIntBE takes six at most: the first two are skipped,
  // which are zero in so small a file.
  const places = [...text.matchAll(/\xf1\x01\0{6}\x08(.{8})/gs)].map(([, place]) =>
    Buffer.from(place!, 'latin1').readUIntBE(2, 6),
  )
  // Positions count from the start of the segment's data, behind four bytes of ID and eight of
  // size.
  const segment = text.indexOf('\x18\x53\x80\x67') + 12
  expect(new Set(places).size).toBeGreaterThan(3)
  for (const place of places) expect(text.slice(segment + place).startsWith('\x1f\x43\xb6\x75')).toBe(true)
  expect(await withLength(made)).toBe(made)
})

test('any other file stays as it is', async () => {
  const film = make('whole.webm', PICTURE)
  const files = [
    film,
    make('film.mp4', PICTURE),
    new File(['Good luck'], 'film.webm'),
    new File([], 'none.webm'),
  ]
  const cut = make('cut.webm', PICTURE, live)
  const broken = [new File([cut.slice(0, 300)], 'head.webm'), new File([cut, cut], 'two.webm')]
  for (const file of [...files, ...broken]) expect(await withLength(file)).toBe(file)
})

test.each([
  ['voice.webm', SOUND, [], true],
  ['voice.mp4', SOUND, [], true],
  ['stream.mp4', SOUND, ['-movflags', 'frag_keyframe+empty_moov'], true],
  ['sound-first.webm', SOUND, ['-f', 'lavfi', '-i', PICTURE, '-map', '0', '-map', '1'], false],
  ['sound-first.mp4', SOUND, ['-f', 'lavfi', '-i', PICTURE, '-map', '0', '-map', '1'], false],
  ['silent.webm', PICTURE, [], false],
])('%s is a sound, or isn’t', async (name, source, options, isSound) => {
  const file = make(name, source, options)
  expect(await holdsOnlySound(file)).toBe(isSound)
  // A beginning may end before the picture's track is described, and must not pass for a sound
  // then.
  for (const size of [0, 3, 40, 200, 400])
    if (!isSound) expect(await holdsOnlySound(file.slice(0, size))).toBe(false)
})
