import { matroska, matroskaParts, readUint } from './matroska.ts'

/** Whether what is called a film is a sound, as voice recorders write it. What can't be told is a film. */
export async function holdsOnlySound(file: Blob) {
  const kinds = await trackKinds(file).catch((): Kind[] => [])
  return kinds.includes('sound') && !kinds.includes('picture')
}

type Kind = 'picture' | 'sound' | undefined
const matroskaKinds: Record<number, Kind> = { 1: 'picture', 2: 'sound' }
const boxedKinds: Record<string, Kind> = { vide: 'picture', soun: 'sound' }

/** Those of all tracks, or none. */
async function trackKinds(file: Blob): Promise<Kind[]> {
  const start = new DataView(await file.slice(0, 4).arrayBuffer())
  if (start.getUint32(0) !== matroska.FILE) {
    const handlers = (await trackBox(file)).matchAll(/hdlr.{8}(....)/gs)
    return [...handlers].map(([, handler]) => boxedKinds[handler!])
  }
  const kinds: Kind[] = []
  for await (const { name, bytes } of matroskaParts(file)) {
    if (name === matroska.TRACK_TYPE) kinds.push(matroskaKinds[readUint(bytes)])
    if (name === matroska.CLUSTER) return kinds
  }
  return []
}

/** An MP4 is a row of boxes, each with its length and its name. Its tracks stand in the first or the last. */
async function trackBox(file: Blob) {
  for (let at = 0; at < file.size;) {
    const head = new DataView(await file.slice(at, at + 16).arrayBuffer())
    const length = head.getUint32(0) === 1 ? Number(head.getBigUint64(8)) : head.getUint32(0)
    if (head.getUint32(4) === TRACKS)
      return new TextDecoder('latin1').decode(await file.slice(at, at + length).arrayBuffer())
    at += length < 8 ? Infinity : length // the last may go on to the end
  }
  return ''
}

/** "moov" */
const TRACKS = 0x6d6f6f76
