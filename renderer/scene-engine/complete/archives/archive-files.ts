// Unpacks a zip file, within limits: an archive comes from outside.
import { normalizeAssetUrl } from '#renderer/scene-engine/assets/asset-urls'
import { trimmed } from '#renderer/scene-engine/basics/values'
import { Unzip, UnzipInflate, unzipSync } from 'fflate'

export type ArchiveInput = ArrayBuffer | ArrayBufferView | Blob | Response | string
export type ArchiveMembers = Map<string, Uint8Array<ArrayBuffer>>

const MIB = 1024 * 1024
/**
 * `packed` is checked against the announced size of a download and again against the bytes in
 * hand; the other two are checked while unpacking.
 */
const LIMITS = { packed: 200 * MIB, unpacked: 512 * MIB, members: 10_000 }

/** A piece of this size unpacks to 16 MiB at most, after which the limit is asked again. */
const PIECE = 16 * 1024

export const archiveError = (problem: string, cause?: unknown) => new Error(`[archive] ${problem}`, { cause })

export async function readArchiveBytes(input: ArchiveInput): Promise<Uint8Array> {
  if (input instanceof ArrayBuffer) return new Uint8Array(input)
  // A view may cover just a part of its buffer, so offset and length must go along; the bare
  // buffer would bring in foreign bytes.
  if (ArrayBuffer.isView(input)) return new Uint8Array(input.buffer, input.byteOffset, input.byteLength)
  if (input instanceof Blob || input instanceof Response) return new Uint8Array(await input.arrayBuffer())
  const url = trimmed(input)
  if (!url) throw archiveError('unsupported binary input type')
  // Without this, JSON text passed by mistake would be fetched as if it were an address.
  if (/^[{[]/.test(url)) throw archiveError('input string looks like JSON text, not archive bytes/url')
  const reply = await fetch(normalizeAssetUrl(url))
  if (!reply.ok) throw archiveError(`fetch failed: ${reply.status} ${reply.statusText}`)
  // Spares reading a body that announces itself as too large. A missing header counts as 0 and
  // passes; `unpack` then measures the real length.
  if (Number(reply.headers.get('content-length')) > LIMITS.packed) throw tooLarge(LIMITS)
  return new Uint8Array(await reply.arrayBuffer())
}

/**
 * Short input leaves the missing bytes undefined and gives false. The rest pattern copies
 * everything after the second byte, so callers pass only the first four.
 */
export function isZipSignature([p, k, ...version]: Uint8Array) {
  const known = [
    [3, 4],
    [5, 6],
    [7, 8],
  ]
  return (
    p === 0x50 && k === 0x4b && known.some(([first, second]) => version[0] === first && version[1] === second)
  )
}

/** Refuses what leads out of the archive. */
export function normalizeArchivePath(path: string) {
  // Backslashes count as separators, and empty or '.' segments vanish: '/scenes\\.//main.json'
  // becomes 'scenes/main.json'. Members and references both go through here, so they meet under
  // the same key.
  const segments = path.replaceAll('\\', '/').trim().split('/')
  // Refused even where the path would stay inside, as in 'a/../b'.
  if (segments.includes('..')) throw archiveError(`illegal path segment '..': ${path}`)
  return segments.filter(segment => segment !== '' && segment !== '.').join('/')
}

/** The members by path. What the archive says of its own size is tested first, what it really holds on the way. */
export function unpack(bytes: Uint8Array, limits = LIMITS): ArchiveMembers {
  if (!isZipSignature(bytes.subarray(0, 4))) throw archiveError('input is not a valid zip archive')
  if (bytes.length > limits.packed) throw tooLarge(limits)
  try {
    const members = unpackWithin(bytes, limits)
    if (members.size > 0) return members
  } catch (error) {
    const { message } = error as Error
    // Errors raised here already carry the prefix and pass unchanged. Those of the zip library are
    // wrapped and kept as the cause.
    throw message.startsWith('[archive]') ? error : archiveError(`cannot be unpacked: ${message}`, error)
  }
  throw archiveError('archive is empty')
}

function unpackWithin(bytes: Uint8Array, limits: typeof LIMITS) {
  let [count, declared] = [0, 0]
  // This pass unpacks nothing, as the filter refuses every member. It only reads the directory and
  // adds up the sizes stated there, so an archive that admits to being too large is turned away
  // before any inflating.
  unzipSync(bytes, {
    filter({ originalSize }) {
      declared += originalSize
      if (++count > limits.members || declared > limits.unpacked) throw tooLarge(limits)
      return false
    },
  })
  const members: ArchiveMembers = new Map()
  let unpacked = 0
  const unzip = new Unzip(file => {
    const path = normalizeArchivePath(file.name)
    // A folder or an empty path is never started, so its data is skipped.
    if (!path || file.name.endsWith('/')) return
    const pieces: Uint8Array<ArrayBuffer>[] = []
    file.ondata = (error, piece, isLast) => {
      // Pushing is synchronous, so an error thrown in this callback passes through `push` and ends
      // the whole unpacking.
      if (error) throw archiveError(error.message, error)
      // One counter runs across all members, so many middling files reach the limit just as one
      // huge file does.
      unpacked += piece.length
      if (unpacked > limits.unpacked) throw tooLarge(limits)
      pieces.push(piece as Uint8Array<ArrayBuffer>)
      // A member enters the map once its last piece is there. If two names normalise to the same
      // path, the one finished later replaces the other.
      if (isLast) members.set(path, join(pieces))
    }
    file.start()
  })
  // By itself `Unzip` reads only stored members, so the decoder for deflated ones must be
  // registered before the first push.
  unzip.register(UnzipInflate)
  for (let start = 0; start < bytes.length; start += PIECE)
    unzip.push(bytes.subarray(start, start + PIECE), start + PIECE >= bytes.length)
  return members
}

/**
 * The total length is added up first, then each piece is written where the last one ended: pieces
 * of 3 and 2 bytes go to offsets 0 and 3.
 */
function join(pieces: Uint8Array[]) {
  const whole = new Uint8Array(pieces.reduce((length, piece) => length + piece.length, 0))
  let end = 0
  for (const piece of pieces) {
    whole.set(piece, end)
    end += piece.length
  }
  return whole
}

/**
 * Takes the limits in force, so the message names a caller's own numbers if there are any.
 */
const tooLarge = ({ packed, unpacked, members }: typeof LIMITS) =>
  archiveError(
    `archive is too large: at most ${packed / MIB} MiB packed, ${unpacked / MIB} MiB unpacked and ${members} files`,
  )
