/** What a node can be made of. The node's type is `remote-<kind>Node`. */
export type MediaKind = 'image' | 'video' | 'audio' | 'text'

/** Text nodes hold no more than that many bytes. */
export const TEXT_LIMIT = 10 * 1024 * 1024

/** For files whose type the system doesn't know, by extension. */
const typesByExtension: Record<string, string> = {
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
}

const usable = /^(image|video|audio|text)\/|^application\/(json|xml|javascript|x-ndjson)$/

/** The type to store a file with, and the kind of node that takes it; none for a file that the canvas can't show. */
export function classifyMediaFile({ name, type }: { name: string; type: string }) {
  const declared = type.split(';')[0]!.trim().toLowerCase()
  const extension = name.slice(name.lastIndexOf('.') + 1).toLowerCase()
  const known = Object.hasOwn(typesByExtension, extension) ? typesByExtension[extension]! : declared
  const mimeType = usable.test(declared) ? declared : known
  const match = usable.exec(mimeType)
  return { mimeType, kind: match ? ((match[1] ?? 'text') as MediaKind) : undefined }
}
