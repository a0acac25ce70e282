import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { knownMimeType } from '#contracts/media/file-extensions'
import { bareType } from '#contracts/media/media-formats'
import { holdsOnlySound } from '#renderer/media'

/** What a node can be made of. The node's type is `remote-<kind>Node`. */
export type MediaKind = 'image' | 'video' | 'audio' | 'text'

/** Text nodes hold no more than that many bytes. */
export const TEXT_LIMIT = 10 * 1024 * 1024

const usable = /^(image|video|audio|text)\/|^application\/(json|xml|javascript|x-ndjson)$/

/** The type to store a file with, and the kind of node that takes it; none for a file that the canvas can't show. */
export function classifyMediaFile({ name, type }: { name: string; type: string }) {
  const declared = bareType(type)
  const mimeType = usable.test(declared) ? declared : (knownMimeType(name) ?? declared)
  const match = usable.exec(mimeType)
  return { mimeType, kind: match ? ((match[1] ?? 'text') as MediaKind) : undefined }
}

/** No browser shows a TIFF, so no node takes one. */
export function assertShown(name: string, mimeType: string) {
  if (mimeType === 'image/tiff') throw failure(msg`${name}：该文件类型暂不支持导入画布`)
}

const mayBeSound = /^video\/(webm|mp4|x-matroska)$/

/**
 * Films and programs both end in ".ts", and systems confuse them: a film has the same byte every 188. Films and sounds
 * both end in ".webm" or ".mp4", and each system calls them films.
 */
export async function withTrueType(file: File) {
  const { mimeType } = classifyMediaFile(file)
  if (mayBeSound.test(mimeType) && (await holdsOnlySound(file)))
    return new File([file], file.name, { type: mimeType.replace('video', 'audio') })
  if (!/\.ts$/i.test(file.name)) return file
  const start = file.slice(0, 189).arrayBuffer()
  const bytes = new Uint8Array(await start.catch(() => new ArrayBuffer())) // a folder can't be read
  const isFilm = bytes[0] === 0x47 && bytes[188] === 0x47
  return new File([file], file.name, { type: isFilm ? 'video/mp2t' : 'text/plain' })
}
