/** The media formats and codecs that texts may name. */
export const MEDIA_FORMAT_TOKENS = [
  'JPEG',
  'JPG',
  'PNG',
  'WEBP',
  'GIF',
  'BMP',
  'TIFF',
  'HEIC',
  'HEIF',
  'AVIF',
  'MP4',
  'MOV',
  'M4A',
  'MP3',
  'WAV',
  'AVI',
  'FLV',
  'MKV',
  'MATROSKA',
  'WEBM',
  'OGG',
  'OGV',
  'FLAC',
  'AAC',
  'H264',
  'HEVC',
  'AV1',
  'VP8',
  'VP9',
  'MPEG4',
  'MPEG2VIDEO',
  'PRORES',
  '3GP',
  '3G2',
  'MJ2',
  'UNKNOWN',
] as const

/** The known names in a comma-separated list of formats or types, for a message. */
export function mediaFormatTokens(text: string) {
  const words = text
    .split(',')
    .slice(0, 8)
    .map(part =>
      part
        .slice(part.lastIndexOf('/') + 1)
        .trim()
        .toUpperCase(),
    )
  return [...new Set(words.map(word => MEDIA_FORMAT_TOKENS.find(token => token === word) ?? 'UNKNOWN'))].join(
    '、',
  )
}

/** The format record of a media probe. */
export type ProbedFormat = { format_name?: string; tags?: { major_brand?: string } }

const containerOfBrand: [RegExp, string][] = [
  [/^qt$/, 'mov'],
  [/^3gp/, '3gp'],
  [/^3g2/, '3g2'],
  [/^mjp?2$/, 'mj2'],
  [/^m4[abp]$/, 'm4a'],
  [/^(isom|iso[2-9]|mp4[12]|avc1|m4v|msnv|dash)$/, 'mp4'],
]

/** Probes name a whole family of containers at once; the file's brand tells which it is. */
export function probedContainerFormat({ format_name: name = '', tags }: ProbedFormat) {
  const family = name.split(',')
  if (!family.includes('mov') || !family.includes('mp4')) return name
  const brand = String(tags?.major_brand ?? '')
    .trim()
    .toLowerCase()
  return containerOfBrand.find(([pattern]) => pattern.test(brand))?.[1] ?? name
}

/** Types of files that a generation can take as reference. */
export function isReferenceMediaMime(mime: string) {
  return /^(image|video|audio)\/[a-z\d.+-]+$/i.test(bareType(mime))
}

/** A MIME type without its parameters. */
export const bareType = (mime = '') => mime.split(';')[0]!.trim().toLowerCase()

/** A type as it may be stored and sent on: one without the usual form could break a reply's header. */
export const MIME_TYPE = /^[\w.+-]+\/[\w.+-]+$/
