import { knownMimeType, mediaKindOf } from '#contracts/media/file-extensions'
import { bareType, MEDIA_FORMAT_TOKENS } from '#contracts/media/media-formats'
import { isInternalAssetPath, lastSegment } from '#contracts/workspace/workspace-path'

/** What the file store knows of a file's name. */
export type NamedAsset = { path: string; mime: string; displayName?: string; originalName?: string }

/** The first extension of a type is the one it gets by itself. */
const extensions: Record<string, string[]> = {
  'image/png': ['png'],
  'image/jpeg': ['jpg', 'jpeg'],
  'image/webp': ['webp'],
  'image/gif': ['gif'],
  'image/avif': ['avif'],
  'image/svg+xml': ['svg'],
  'image/bmp': ['bmp'],
  'image/x-icon': ['ico'],
  'video/mp4': ['mp4'],
  'video/quicktime': ['mov'],
  'video/webm': ['webm'],
  'audio/wav': ['wav'],
  'audio/x-wav': ['wav'],
  'audio/mpeg': ['mp3'],
  'audio/mp4': ['m4a'],
  'audio/aac': ['aac'],
  'audio/ogg': ['ogg', 'oga'],
  'audio/flac': ['flac'],
  'audio/webm': ['webm'],
}

/** The extension without its dot: the name's own where it suits the type, else the type's. */
export function assetExtension(mime = '', name = '') {
  const own = /[^/]\.([a-z\d]{1,10})$/i.exec(name)?.[1]?.toLowerCase() ?? ''
  const known = extensions[bareType(mime)]
  return !known || known.includes(own) ? own : known[0]!
}

/** A name that every file system takes. */
export function safeAssetName(name: string, mime = '', path = '') {
  const extension = assetExtension(mime, path || name)
  const stem = withoutEnding(name.normalize('NFC').replace(/[\0-\x1f\x7f<>:"/\\|?*]/g, '_'), extension)
    .replace(trailingDots, '')
    .replace(/^(con|prn|aux|nul|com[1-9]|lpt[1-9])(?=\.|$)/i, '_$1')
  return (cutToBytes(stem, MOST_BYTES) || 'Media') + (extension && `.${extension}`)
}

/** What a file is called after a title where people read it, also with signs that no file name can have. */
export function titledAssetName(title: string, mime: string, path: string) {
  const extension = assetExtension(mime, path)
  return withoutEnding(title, extension) + (extension && `.${extension}`)
}

/** "Take 2.1" has none. */
const withoutEnding = (name: string, extension: string) =>
  name.trim().replace(/(?!^)\.[a-z\d]{1,10}$/i, end => (isFileEnding(end, extension) ? '' : end))

const isFileEnding = (end: string, extension: string) =>
  end.slice(1).toLowerCase() === extension ||
  knownMimeType(end) !== undefined ||
  MEDIA_FORMAT_TOKENS.some(token => token === end.slice(1).toUpperCase())

/**
 * The name or path itself, or else "a (2).png", "a (3).png" and so on; it is taken from then on. `taken` is in lower
 * case: some systems tell names apart only by more than their case.
 */
export function freeName(wanted: string, taken: Set<string>) {
  let name = wanted
  for (let number = 2; taken.has(name.toLowerCase()); number++)
    name = wanted.replace(/(\.[\da-z]+)?$/i, ` (${number})$1`)
  taken.add(name.toLowerCase())
  return name
}

/** The paths that a new file can't have, as `freeName` takes them. */
export const takenPaths = (entries: readonly { path: string }[]) =>
  new Set(entries.map(({ path }) => path.toLowerCase()))

/** The name that a file was given; empty where it only has an id, also one that was stored as its name. */
export const givenAssetName = ({ displayName, originalName }: Omit<NamedAsset, 'path' | 'mime'>) =>
  (displayName && !isOpaqueAssetName(displayName) ? displayName : originalName) ?? ''

/** Whether it has an id in place of a name, or the one that a tool gives to all it makes. It is shown by its node's. */
export function isUnnamedAsset(file: NamedAsset) {
  const name = lastSegment(file.path)
  if (file.originalName || !['', name].includes(givenAssetName(file))) return false
  return isOpaqueAssetName(name) || (isInternalAssetPath(file.path) && madeNames.test(name))
}
const madeNames = /^(edit-\d+|result-[\da-f-]{36}|video|audio|frame)\.[a-z\d]+$/i

/** The name to show: a file that has only a machine-made name is called by its kind. */
export function assetDisplayName(file: NamedAsset, baseWord = '') {
  const { path, mime } = file
  const name = givenAssetName(file)
  if (!name && !isOpaqueAssetName(path)) return lastSegment(path)
  return safeAssetName(name || baseWord || kindWord(mime), mime, path)
}

/** The name of a generated file, such as `poster_20250102_007.png`. */
export function generatedAssetName(name: string, mime: string, stamp: string, sequence: number, label = '') {
  const extension = assetExtension(mime)
  const named = safeAssetName(name, mime)
  const stem = extension ? named.replace(/\.[a-z\d]+$/, '') : named
  const number = Number.isInteger(sequence) && sequence > 0 ? sequence : 1
  const parts = [
    label && [...safeAssetName(label)].slice(0, 20).join(''),
    stamp.replace(/\D/g, '').slice(0, 8),
    String(number).padStart(3, '0'),
  ]
  const suffix = `_${parts.filter(Boolean).join('_')}`
  return cutToBytes(stem, MOST_BYTES - byteLength(suffix)) + suffix + (extension && `.${extension}`)
}

/** Machine-made names, which are never shown. */
export function isOpaqueAssetName(path: string) {
  return /^(imported-)?[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}(-\d+)?(-original-[\da-f-]+)?(\.[a-z\d]+)?$/i.test(
    lastSegment(path),
  )
}

/** File systems allow 255 bytes; the rest is for extensions and for numbers that tell copies apart. */
const MOST_BYTES = 180
const trailingDots = /[. ]+$/

function cutToBytes(text: string, limit: number) {
  if (text.length * 3 <= limit) return text.replace(trailingDots, '') // no character takes more: lists name thousands
  let end = 0
  let bytes = 0
  for (const character of text) {
    bytes += byteLength(character)
    if (bytes > limit) break
    end += character.length
  }
  return text.slice(0, end).replace(trailingDots, '')
}

const encoder = new TextEncoder()
const byteLength = (text: string) => encoder.encode(text).length

function kindWord(mime: string) {
  const kind = mediaKindOf(mime)
  return kind ? kind[0]!.toUpperCase() + kind.slice(1) : 'Media'
}
