/*
 * Sorts a file by its given MIME type, then by the type known for its path, else as 'other'.
 */
import { knownMimeType, mediaKindOf } from '#contracts/media/file-extensions'

export const fileKinds = ['image', 'video', 'audio', 'other'] as const
export type FileKind = (typeof fileKinds)[number]

export const fileKindOf = ({ path, mime }: { path: string; mime?: string }): FileKind =>
  mediaKindOf(mime) ?? mediaKindOf(knownMimeType(path)) ?? 'other'
