/** The names that the parts of WebM and Matroska files have in them. */
export const matroska = {
  FILE: 0x1a45dfa3,
  CHECKSUM: 0xbf,
  SEGMENT: 0x18538067,
  SEEK_HEAD: 0x114d9b74,
  INFO: 0x1549a966,
  DURATION: 0x4489,
  TRACKS: 0x1654ae6b,
  TRACK: 0xae,
  TRACK_TYPE: 0x83,
  CLUSTER: 0x1f43b675,
  CLUSTER_TIME: 0xe7,
  BLOCK_GROUP: 0xa0,
  BLOCK: 0xa1,
  SIMPLE_BLOCK: 0xa3,
  REFERENCE: 0xfb,
  CUES: 0x1c53bb6b,
  CUE: 0xbb,
  CUE_TIME: 0xb3,
  CUE_PLACE: 0xb7,
  CUE_TRACK: 0xf7,
  CUE_CLUSTER: 0xf1,
}

/** Stands in the file from `at` to `end`. Its content begins at `start`, and its first bytes are at hand. */
export type MatroskaPart = { name: number; at: number; start: number; end: number; bytes: Uint8Array }

const { FILE, SEGMENT, INFO, TRACKS, TRACK, CLUSTER, BLOCK_GROUP } = matroska
const opened = [SEGMENT, INFO, TRACKS, TRACK, CLUSTER, BLOCK_GROUP]

const AT_HAND = 8
/** With its name and its length. */
const MOST_NEEDED = 4 + 8 + AT_HAND

/** The parts of a file in their order, each before those in it. Fails where there is anything else. */
export async function* matroskaParts(file: Blob): AsyncGenerator<MatroskaPart> {
  const reader = file.stream().getReader()
  let read = new Uint8Array()
  let from = 0
  /** Reads until `at`, and a little on. */
  async function reach(at: number) {
    while (from + read.length < Math.min(at + MOST_NEEDED, file.size)) {
      const kept = read.subarray(at - from)
      from += read.length - kept.length
      const { value } = await reader.read()
      if (!value) throw new RangeError('The file has ended')
      read = kept.length ? Uint8Array.from([...kept, ...value]) : value
    }
  }
  try {
    for (let at = 0; at < file.size;) {
      await reach(at)
      const [nameSize, name] = readNumber(read, at - from)
      if (!at && name !== FILE) throw new RangeError('Not a Matroska file')
      const [lengthSize, , length] = readNumber(read, at - from + nameSize)
      const start = at + nameSize + lengthSize
      const end = start + length
      const bytes = read.subarray(start - from, Math.min(end, start + AT_HAND) - from)
      yield { name, at, start, end, bytes }
      at = opened.includes(name) ? start : end
    }
  } finally {
    void reader.cancel()
  }
}

/** Its size in bytes, told by the zeros that it begins with; the number with the one behind them, and without. */
function readNumber(bytes: Uint8Array, at: number) {
  const size = Math.clz32(bytes[at] ?? 0) - 23
  if (size > 8) throw new RangeError('Not a Matroska file')
  const [first = 0, ...others] = bytes.subarray(at, at + size)
  const number = readUint([first & (0xff >> size), ...others])
  const isKnown = number < 2 ** (7 * size) - 1 // all ones: its writer couldn't know
  return [size, readUint([first, ...others]), isKnown ? number : Infinity] as const
}

export const readUint = (bytes: Iterable<number>) =>
  [...bytes].reduce((number, byte) => number * 256 + byte, 0)

export const writeUint = (number: number, length = 8) =>
  Array.from({ length }, (_, at) => Math.floor(number / 256 ** (length - 1 - at)) % 256)

/** What a part of so many bytes begins with; one without a length goes on to the end of the file. */
export const matroskaHead = (name: number, length?: number) => [
  ...writeUint(name, Math.ceil((32 - Math.clz32(name)) / 8)),
  ...[1, ...(length === undefined ? Array<number>(7).fill(0xff) : writeUint(length, 7))],
]

export const matroskaPart = (name: number, content: number[]) => [
  ...matroskaHead(name, content.length),
  ...content,
]
