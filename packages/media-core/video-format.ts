import { bareType } from '#contracts/media/media-formats'

const mimes: Record<string, string> = { mp4: 'video/mp4', mov: 'video/quicktime', webm: 'video/webm' }

/** The file extension of a video type; "bin" for any other. */
export function videoOutputExtension(mime: string) {
  return Object.keys(mimes).find(extension => mimes[extension] === bareType(mime)) ?? 'bin'
}

/** The type of a delivered video by the best thing known of it. */
export function videoOutputMime({ mime, format = '', url = '' }: VideoOutput) {
  const given = bareType(mime)
  if (/^video\/[\w.+-]+$/.test(given)) return given
  const extension = /\.(\w+)$/.exec(URL.parse(url)?.pathname ?? '')?.[1] ?? ''
  return mimeOf(format) ?? mimeOf(extension) ?? 'video/mp4'
}

type VideoOutput = { mime?: string; format?: string; url?: string }

function mimeOf(extension: string) {
  const key = extension.toLowerCase()
  return Object.hasOwn(mimes, key) ? mimes[key] : undefined
}
