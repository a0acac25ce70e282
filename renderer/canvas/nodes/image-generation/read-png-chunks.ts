/**
 * Reads size and transparency from a PNG's header without decoding the picture. The header's
 * checksum and fields are checked first; then the chunks are walked to their end mark, so a file
 * that was cut short gives undefined. `crc32` serves the header check, and `DEPTHS` rules out
 * impossible pairs of colour type and bit depth.
 */
export type PngInfo = { width: number; height: number; pixels: number; hasAlpha: boolean }

const SIGNATURE = '137,80,78,71,13,10,26,10'
/** By colour type: the bit depths that go with it. */
const DEPTHS: Record<number, number[]> = {
  0: [1, 2, 4, 8, 16],
  2: [8, 16],
  3: [1, 2, 4, 8],
  4: [8, 16],
  6: [8, 16],
}

/** What a PNG says of itself; nothing for a file that is damaged, cut short or no PNG at all. */
export function readPngChunks(bytes: Uint8Array<ArrayBuffer>): PngInfo | undefined {
  // 33 bytes are the signature's 8 and the header chunk's 25: length, type, 13 bytes of data and
  // checksum.
  if (bytes.length < 33 || bytes.subarray(0, 8).join() !== SIGNATURE) return
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const typeAt = (offset: number) => String.fromCharCode(...bytes.subarray(offset + 4, offset + 8))
  if (
    view.getUint32(8) !== 13 ||
    typeAt(8) !== 'IHDR' ||
    view.getUint32(29) !== crc32(bytes.subarray(12, 29))
  )
    return
  const [width, height] = [view.getUint32(16), view.getUint32(20)]
  const [depth = 0, color = 0, compression, filter, interlace = 0] = bytes.subarray(24, 29)
  const pixels = width * height
  if (!DEPTHS[color]?.includes(depth) || compression || filter || interlace > 1) return
  // Refuses an empty picture, and one too large by a side or by its area.
  if (!pixels || width > 100_000 || height > 100_000 || pixels > 100_000_000) return

  let hasData = false
  for (let offset = 8; offset + 12 <= bytes.length;) {
    const length = view.getUint32(offset)
    const type = typeAt(offset)
    // A chunk takes 12 bytes besides its data; one that runs past the end means a truncated file.
    if (offset + 12 + length > bytes.length) return
    if (type === 'IDAT' && length) hasData = true
    if (type === 'IEND')
      return hasData && !length ? { width, height, pixels, hasAlpha: color >= 4 } : undefined
    offset += 12 + length
  }
  // The chunks ran out without an end mark.
  return
}

function crc32(bytes: Uint8Array) {
  let crc = ~0
  for (const byte of bytes) {
    crc ^= byte
    for (let bit = 0; bit < 8; bit++) crc = (crc >>> 1) ^ (crc & 1 ? 0xedb88320 : 0)
  }
  // `>>> 0` makes the result unsigned, as `getUint32` reads it; a negative number would never
  // match.
  return ~crc >>> 0
}
