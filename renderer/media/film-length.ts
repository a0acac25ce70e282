import {
  matroska,
  matroskaHead,
  matroskaPart,
  matroskaParts,
  readUint,
  writeUint,
  type MatroskaPart,
} from './matroska.ts'

/**
 * Browsers write no length when they record piece by piece. Such a film can be played, but neither sought nor cut: this
 * gives it its length, and the places to seek to. All that it holds stays as it is, and so does any other file.
 */
export async function withLength(file: File, signal?: AbortSignal) {
  const content = await completed(file, signal).catch(() => undefined)
  signal?.throwIfAborted()
  const { name, type, lastModified } = file
  return content ? new File(content, name, { type, lastModified }) : file
}

/** A moment from which a track can be played, and where in the file. Times are in the film's own unit. */
type Key = { track: number; time: number; cluster: number }
/** `parts` has the first of each name, `keys` that of each track in each cluster. */
type Film = { parts: Map<number, MatroskaPart>; keys: Map<string, Key>; length: number }

/** Stand before all pictures and sounds, in a film that isn't several in one file. */
const first = [matroska.FILE, matroska.SEGMENT, matroska.SEEK_HEAD, matroska.INFO]

/** A new beginning, and all pictures and sounds as they are. */
async function completed(file: File, signal?: AbortSignal) {
  const film = await measure(file, signal)
  if (!film) return undefined
  const { parts, keys, length } = film
  const [segment, info, clusters] = [matroska.SEGMENT, matroska.INFO, matroska.CLUSTER].map(name =>
    parts.get(name)!,
  ) as [MatroskaPart, MatroskaPart, MatroskaPart]

  const duration = matroskaPart(matroska.DURATION, writeFloat(length))
  const start = info.start + (info.bytes[0] === matroska.CHECKSUM ? 6 : 0) // it would no longer be true
  const beginning = new Blob([
    Uint8Array.from(matroskaHead(matroska.INFO, info.end - start + duration.length)),
    file.slice(start, info.end),
    Uint8Array.from(duration),
    ...around(file, segment.start, clusters.at, [info, parts.get(matroska.SEEK_HEAD)]),
  ])
  const list = (moved: number) =>
    matroskaPart(
      matroska.CUES,
      [...keys.values()].flatMap(key => cue(key, moved)),
    )
  const moved = beginning.size + list(0).length - clusters.at
  return [
    file.slice(0, segment.at),
    Uint8Array.from(matroskaHead(matroska.SEGMENT)),
    beginning,
    Uint8Array.from(list(moved)),
    file.slice(clusters.at),
  ]
}

/** Nothing for a film that has a length, or is built in another way. */
async function measure(file: File, signal?: AbortSignal): Promise<Film | undefined> {
  const film: Film = { parts: new Map(), keys: new Map(), length: 0 }
  let [cluster, clusterTime] = [0, 0]
  let added = ''
  for await (const part of matroskaParts(file)) {
    signal?.throwIfAborted()
    const { name, at, bytes } = part
    if (name === matroska.DURATION || name === matroska.CUES) return undefined
    if (first.includes(name) && (film.parts.has(name) || cluster)) return undefined
    if (!film.parts.has(name)) film.parts.set(name, part)
    if (name === matroska.CLUSTER) cluster = at
    if (name === matroska.CLUSTER_TIME) clusterTime = readUint(bytes)
    if (name === matroska.BLOCK || name === matroska.SIMPLE_BLOCK) {
      const [track = 0, high = 0, low = 0, flags = 0] = bytes
      if (track < 0x80) return undefined // its number takes two bytes
      const time = Math.max(0, clusterTime + ((high << 24) >> 16) + low) // may be before its cluster's
      film.length = Math.max(film.length, time)
      const place = `${track} ${cluster}`
      added = (name === matroska.BLOCK || flags & 0x80) && !film.keys.has(place) ? place : ''
      if (added) film.keys.set(place, { track: track - 0x80, time, cluster })
    }
    if (name === matroska.REFERENCE) film.keys.delete(added) // the last block needs another one
  }
  return film
}

/** A stretch of a file without some of its parts. */
function around(file: File, from: number, to: number, parts: (MatroskaPart | undefined)[]) {
  const left = parts.filter(part => part !== undefined).sort((a, b) => a.at - b.at)
  const starts = [from, ...left.map(part => part.end)]
  return starts.map((start, number) => file.slice(start, left[number]?.at ?? to))
}

/** Places count from the segment's beginning. */
const cue = ({ track, time, cluster }: Key, moved: number) =>
  matroskaPart(matroska.CUE, [
    ...matroskaPart(matroska.CUE_TIME, writeUint(time)),
    ...matroskaPart(matroska.CUE_PLACE, [
      ...matroskaPart(matroska.CUE_TRACK, [track]),
      ...matroskaPart(matroska.CUE_CLUSTER, writeUint(cluster + moved)),
    ]),
  ])

function writeFloat(number: number) {
  const view = new DataView(new ArrayBuffer(8))
  view.setFloat64(0, number)
  return [...new Uint8Array(view.buffer)]
}
