import { MOST_PIXELS } from '#media-core/media-input'

/** Within so many bytes a WebP says what is in it, and how large it is. */
export const WEBP_HEAD = 30
const [ANIMATION, ALPHA] = [2, 16]
/** Of a chunk, its name and length; of a picture in an animation also its place, size and duration. */
const [CHUNK_HEAD, PICTURE_HEAD] = [8, 24]

export const isAnimatedWebp = (file: Buffer) =>
  /^RIFF[^]{4}WEBPVP8X/.test(file.toString('latin1', 0, 16)) && (file[20]! & ANIMATION) !== 0

/**
 * An animation's first picture as a file of its own: a new head, which part of the animation's file follows it, and the
 * filter that lays a smaller picture on clear ground. Told from the beginning of a file of `size` bytes; nothing where it
 * can't be right.
 */
export function still(file: Buffer, size: number) {
  let at = 12
  while (at + PICTURE_HEAD <= file.length && file.toString('latin1', at, at + 4) !== 'ANMF') {
    const length = file.readUInt32LE(at + 4)
    at += CHUNK_HEAD + length + (length % 2)
  }
  if (at + PICTURE_HEAD > file.length) return undefined
  const [start, end] = [at + PICTURE_HEAD, at + CHUNK_HEAD + file.readUInt32LE(at + 4)]
  const number = (position: number) => file.readUIntLE(position, 3)
  const [width, height] = [number(24) + 1, number(27) + 1]
  if (start >= end || end > size || width * height > MOST_PIXELS) return undefined

  const head = Buffer.from(file.subarray(0, WEBP_HEAD))
  head.writeUInt32LE(WEBP_HEAD - CHUNK_HEAD + end - start, 4)
  head[20] = ALPHA
  file.copy(head, 24, at + 14, at + 20) // the picture's own size
  const isWhole = head.subarray(24).equals(file.subarray(24, WEBP_HEAD))
  const ground = `format=rgba,pad=${width}:${height}:${number(at + 8) * 2}:${number(at + 11) * 2}:black@0`
  return { head, start, end, filter: isWhole ? 'null' : ground }
}
