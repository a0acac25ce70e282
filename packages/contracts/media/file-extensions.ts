/*
 * Tells a file's MIME type and its broad data type from its name, or from a stored type where
 * there is one. Lookups go through the lower-cased extension into two tables: `mimeTypes` serves
 * them all, while `unshownTypes` is asked only by `storedMimeType`. A `.tiff` is therefore stored
 * as `image/tiff`, yet by name alone it counts as a plain `FILE`.
 */
import type { MediaKind } from '#contracts/models/media-models'

export type FileDataType = 'IMAGE' | 'VIDEO' | 'AUDIO' | 'STRING' | 'FILE'

/** What a file is, told by its name alone. */
function mimeTypeForExtension(name: string): { mimeType: string; dataType: FileDataType } {
  const mimeType = knownMimeType(name)
  if (!mimeType) return { mimeType: 'application/octet-stream', dataType: 'FILE' }
  // A known type that is no picture, film or sound, such as `text/csv`, counts as `STRING`.
  return { mimeType, dataType: mediaDataType(mimeType) ?? 'STRING' }
}

/** What a stored file is: its stored type goes before its name. */
export function assetMediaKind(name: string, storedMime = ''): { mimeType: string; dataType: FileDataType } {
  const mimeType = storedMime || mimeTypeForExtension(name).mimeType
  // The stored type decides first: `video/mp4` makes a file called `clip` a `VIDEO`. If it names
  // no medium, the extension separates `STRING` from `FILE`, so `notes.md` stored as
  // `application/octet-stream` is still a `STRING`.
  return { mimeType, dataType: mediaDataType(mimeType) ?? (knownMimeType(name) ? 'STRING' : 'FILE') }
}

export const knownMimeType = (name: string) => mimeTypes.get(extensionOf(name))

/** The type to store a file with that comes without one; also for formats that no page shows. */
export const storedMimeType = (name: string) =>
  knownMimeType(name) ?? unshownTypes.get(extensionOf(name)) ?? 'application/octet-stream'

/**
 * Takes what follows the last dot: `a.tar.GZ` gives `gz`. Without a plain ending it gives an empty
 * string, which neither table holds.
 */
const extensionOf = (name: string) => /\.([a-z\d]+)$/i.exec(name)?.[1]!.toLowerCase() ?? ''

/** Of a MIME type that is a picture's, a film's or a sound's. */
export const mediaKindOf = (mimeType = '') =>
  /^(image|video|audio)\//i.exec(mimeType)?.[1]!.toLowerCase() as MediaKind | undefined

const mediaDataType = (mimeType: string) =>
  mediaKindOf(mimeType)?.toUpperCase() as Uppercase<MediaKind> | undefined

/**
 * As a Map it finds nothing for an extension such as `constructor`, which a plain object would
 * answer with an inherited member.
 */
const mimeTypes = new Map(
  Object.entries({
    png: 'image/png',
    jpg: 'image/jpeg',
    jpeg: 'image/jpeg',
    webp: 'image/webp',
    gif: 'image/gif',
    avif: 'image/avif',
    apng: 'image/apng',
    bmp: 'image/bmp',
    svg: 'image/svg+xml',
    ico: 'image/x-icon',
    mp4: 'video/mp4',
    m4v: 'video/mp4',
    webm: 'video/webm',
    mov: 'video/quicktime',
    mkv: 'video/x-matroska',
    avi: 'video/x-msvideo',
    ogv: 'video/ogg',
    mp3: 'audio/mpeg',
    wav: 'audio/wav',
    ogg: 'audio/ogg',
    opus: 'audio/ogg',
    flac: 'audio/flac',
    m4a: 'audio/mp4',
    aac: 'audio/aac',
    weba: 'audio/webm',
    aif: 'audio/aiff',
    aiff: 'audio/aiff',
    caf: 'audio/x-caf',
    wma: 'audio/x-ms-wma',
    amr: 'audio/amr',
    mka: 'audio/x-matroska',
    txt: 'text/plain',
    log: 'text/plain',
    md: 'text/markdown',
    markdown: 'text/markdown',
    csv: 'text/csv',
    json: 'application/json',
    xml: 'application/xml',
    html: 'text/html',
    css: 'text/css',
    js: 'text/javascript',
    ndjson: 'application/x-ndjson',
  }),
)

const unshownTypes = new Map(
  Object.entries({
    tif: 'image/tiff',
    tiff: 'image/tiff',
    heic: 'image/heic',
    mpg: 'video/mpeg',
    mpeg: 'video/mpeg',
    srt: 'text/plain',
    vtt: 'text/vtt',
    pdf: 'application/pdf',
  }),
)
