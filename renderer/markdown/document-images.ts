import { failure } from '#contracts/errors'
import { knownMimeType, mediaKindOf } from '#contracts/media/file-extensions'
import { assetExtension } from '#contracts/workspace/asset-name'
import { ensureFolder, type WorkspaceFileClient } from '#renderer/files'

const FOLDER = 'assets/documentAttachments'

export const imagesAmong = (files: Iterable<File>) =>
  [...files].filter(({ type, name }) => mediaKindOf(type || knownMimeType(name)) === 'image')

/** Makes a picture a file of the project. `reference` is how the document names it. */
export async function storeDocumentImage(
  files: Pick<WorkspaceFileClient, 'mkdir' | 'write'>,
  documentPath: string,
  image: File,
  signal?: AbortSignal,
) {
  const path = `${FOLDER}/${crypto.randomUUID()}.${assetExtension(image.type, image.name)}`
  const type = knownMimeType(path)
  if (mediaKindOf(type) !== 'image') throw failure('只能插入 PNG、JPEG、WebP、GIF、BMP、SVG、AVIF、ICO 图片')
  await ensureFolder(files, FOLDER, signal)
  // it is served with the type that it is stored with, and an SVG without its type isn't shown
  await files.write(path, new File([image], image.name, { type }), true, signal)
  return { path, reference: relativeReference(documentPath, path) }
}

function relativeReference(documentPath: string, path: string) {
  const [from, to] = [documentPath.split('/').slice(0, -1), path.split('/')]
  while (from.length && from[0] === to[0]) [from, to].forEach(segments => segments.shift())
  return '../'.repeat(from.length) + to.join('/')
}
