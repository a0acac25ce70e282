/*
 * Reads the EXIF orientation out of JPEG, PNG and WebP bytes, and turns pixels upright by it. The
 * type told from the bytes picks a walker in exifStarts, which gives the offset where
 * orientationOfTiff looks for the tag. Notes that are missing or broken count as 1, so reading
 * never fails on a picture's content. The filter list also serves callers that run ffmpeg
 * themselves; they have to pass -noautorotate, or the picture may be turned twice.
 */
import { open } from 'node:fs/promises'
import { imageMimeFromBytes } from '#contracts/media/image-type'
import { localMediaInputOptions } from '#media-core/media-input'
import { ffmpegPath, runTool } from '#media-core/run-tool'

/** Which way up a camera held a picture: 1 is upright; the values are those of EXIF. */
export function readImageOrientation(bytes: Uint8Array) {
  // A view of the same memory, not a copy; the offset matters where the array is part of a larger
  // buffer.
  const image = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  try {
    const start = exifStarts[imageMimeFromBytes(image)]?.(image)
    return start === undefined ? 1 : orientationOfTiff(image, start)
  } catch {
    return 1 // lengths that lead out of the file
  }
}

/** The orientation of a picture file, whose first part is enough. */
export async function imageOrientation(path: string) {
  // The file is closed on leaving the function, also when reading throws.
  await using file = await open(path)
  const { buffer, bytesRead } = await file.read(Buffer.alloc(HEAD_BYTES), 0, HEAD_BYTES, 0)
  // A shorter file fills only part of the buffer, and the zeros after it are left out.
  return readImageOrientation(buffer.subarray(0, bytesRead))
}

const HEAD_BYTES = 1024 * 1024

/** What turns the stored pixels upright. */
export const orientationFilters = (orientation: number) => filters[orientation] ?? []

/**
 * transpose 1 is a quarter turn clockwise and 2 one counter-clockwise; 0 and 3 also flip.
 * Orientation 1 has no entry and so gets no filters.
 */
const filters: Record<number, string[]> = {
  2: ['hflip'],
  3: ['hflip', 'vflip'],
  4: ['vflip'],
  5: ['transpose=0'],
  6: ['transpose=1'],
  7: ['transpose=3'],
  8: ['transpose=2'],
}

export type UprightImage = { bytes: Buffer; mime: string; orientation: number }

/** A JPEG or PNG with its pixels turned upright and without metadata; undefined where nothing is to be done. */
export async function applyImageOrientation(
  image: Uint8Array,
  { signal }: { signal?: AbortSignal } = {},
): Promise<UprightImage | undefined> {
  const mime = imageMimeFromBytes(image)
  const codec = encoders[mime]
  const orientation = readImageOrientation(image)
  // A WebP's orientation can be read, but it has no encoder here, so it gives undefined too.
  if (!codec || orientation === 1) return undefined
  const args = [
    ...['-v', 'error', '-threads', '1', ...localMediaInputOptions('image'), '-noautorotate', '-i', 'pipe:0'],
    ...['-vf', orientationFilters(orientation).join(','), '-frames:v', '1', '-map_metadata', '-1'],
    ...['-f', 'image2pipe', ...codec, 'pipe:1'],
  ]
  const { code, stdout, stderr } = await runTool(ffmpegPath(), args, { signal, input: image })
  if (code !== 0 || !stdout.length) throw new Error(stderr.trim().slice(0, 240) || '图片方向校正失败')
  // The orientation is the one the input had; the returned pixels are already upright.
  return { bytes: stdout, mime, orientation }
}

const encoders: Record<string, string[]> = {
  'image/jpeg': ['-c:v', 'mjpeg', '-q:v', '2'],
  'image/png': ['-c:v', 'png'],
}

const EXIF = 'Exif\0\0'
const textAt = (image: Buffer, start: number, length: number) =>
  image.toString('latin1', start, start + length)
/**
 * The notes may or may not carry the mark in front; both are accepted.
 */
const afterExifMark = (image: Buffer, start: number) => (textAt(image, start, 6) === EXIF ? start + 6 : start)

/** Where the camera's notes begin, by the kind of file. */
const exifStarts: Record<string, (image: Buffer) => number | undefined> = {
  'image/jpeg'(image) {
    // A segment's length counts itself but not the two marker bytes: with length 16 at 2, the next
    // begins at 20.
    for (let at = 2; image[at] === 0xff; at += 2 + image.readUInt16BE(at + 2)) {
      const marker = image[at + 1]!
      if (marker === 0xda || marker === 0xd9) return undefined // the picture itself, or the end
      // Other data uses 0xe1 as well, so the mark decides. The notes follow marker (2), length (2)
      // and mark (6).
      if (marker === 0xe1 && textAt(image, at + 4, 6) === EXIF) return at + 10
    }
    return undefined
  },
  'image/png'(image) {
    // Length, name and sum take 12 bytes besides the data: after the signature, an IHDR of 13
    // leads from 8 to 33.
    for (let at = 8; at + 8 <= image.length; at += 12 + image.readUInt32BE(at)) {
      const type = textAt(image, at + 4, 4)
      if (type === 'eXIf') return afterExifMark(image, at + 8)
      if (type === 'IDAT' || type === 'IEND') return undefined
    }
    return undefined
  },
  'image/webp'(image) {
    for (let at = 12; at + 8 <= image.length;) {
      const size = image.readUInt32LE(at + 4)
      if (textAt(image, at, 4) === 'EXIF') return afterExifMark(image, at + 8)
      // Chunks are padded to even length, which their size doesn't count: size 5 moves on by 14.
      at += 8 + size + (size % 2)
    }
    return undefined
  },
}

const ORIENTATION_TAG = 274

/**
 * Offsets inside the notes count from `start`, not from the beginning of the file.
 */
function orientationOfTiff(image: Buffer, start: number) {
  const little = textAt(image, start, 2) === 'II'
  const short = (at: number) => (little ? image.readUInt16LE(start + at) : image.readUInt16BE(start + at))
  if ((!little && textAt(image, start, 2) !== 'MM') || short(2) !== 42) return 1
  const directory = little ? image.readUInt32LE(start + 4) : image.readUInt32BE(start + 4)
  for (let entry = 0; entry < short(directory); entry++) {
    // Entries are 12 bytes long, after a two-byte count: the tag is at 0 and the value at 8.
    const at = directory + 2 + entry * 12
    if (short(at) !== ORIENTATION_TAG) continue
    const value = short(at + 8)
    return value >= 1 && value <= 8 ? value : 1
  }
  return 1
}
