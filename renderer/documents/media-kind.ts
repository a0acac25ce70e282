/**
 * Sorts a file by its MIME type before its suffix: video/mp4 makes clip.mp3 a video. A type like
 * text/plain names no media, so there the suffix decides.
 */
export const mediaKinds = ['image', 'video', 'audio', 'other'] as const
export type MediaKind = (typeof mediaKinds)[number]

const suffixes: [MediaKind, RegExp][] = [
  ['image', /\.(png|jpe?g|webp|gif|bmp|svg|avif|ico)$/i],
  ['video', /\.(mp4|mov|webm|m4v)$/i],
  ['audio', /\.(mp3|wav|m4a|aac|ogg|flac)$/i],
]

export function mediaKindOf({ path, mime = '' }: { path: string; mime?: string }): MediaKind {
  const told = /^(image|video|audio)\//i.exec(mime)?.[1]?.toLowerCase() as MediaKind | undefined
  return told ?? suffixes.find(([, pattern]) => pattern.test(path))?.[0] ?? 'other'
}
