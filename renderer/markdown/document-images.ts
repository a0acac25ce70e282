import { failure, statusOf } from '#contracts/errors'
import type { WorkspaceFileClient } from '#renderer/files'

const FOLDER = 'assets/documentAttachments'
const types: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  webp: 'image/webp',
  gif: 'image/gif',
  bmp: 'image/bmp',
  svg: 'image/svg+xml',
  avif: 'image/avif',
  ico: 'image/x-icon',
}
const suffixOf = ({ name }: File) => name.slice(name.lastIndexOf('.') + 1).toLowerCase()

export const imagesAmong = (files: FileList) =>
  [...files].filter(file => (file.type ? file.type.startsWith('image/') : suffixOf(file) in types))

/** Office programs add a picture of whatever is copied: where there are words, those are meant. */
export function pastedImages({ clipboardData }: ClipboardEvent) {
  const html = clipboardData?.getData('text/html')
  const words = html && new DOMParser().parseFromString(html, 'text/html').body.textContent.trim()
  return clipboardData && !words ? imagesAmong(clipboardData.files) : []
}

/** Makes a picture a file of the project. `reference` is how the document names it. */
export async function storeDocumentImage(
  files: Pick<WorkspaceFileClient, 'mkdir' | 'write'>,
  documentPath: string,
  image: File,
  signal?: AbortSignal,
) {
  const suffix = Object.keys(types).find(known => types[known] === image.type) ?? suffixOf(image)
  const type = types[suffix]
  if (!type) throw failure('只能插入 PNG、JPEG、WebP、GIF、BMP、SVG、AVIF、ICO 图片')
  for (const folder of ['assets', FOLDER])
    await files.mkdir(folder, signal).catch(error => statusOf(error) === 409 || Promise.reject(error))
  const path = `${FOLDER}/${crypto.randomUUID()}.${suffix}`
  // it is served with the type that it is stored with, and an SVG without its type isn't shown
  await files.write(path, new File([image], image.name, { type }), true, signal)
  return { path, reference: relativeReference(documentPath, path) }
}

function relativeReference(documentPath: string, path: string) {
  const [from, to] = [documentPath.split('/').slice(0, -1), path.split('/')]
  while (from.length && from[0] === to[0]) [from, to].forEach(segments => segments.shift())
  return '../'.repeat(from.length) + to.join('/')
}
