/*
 * Turns a library picture into a file of the project. The first function lists the addresses to
 * try; the second reads the first usable picture among them, hashes it, and derives the path from
 * the hash. An existing file at that path is compared with the picture before it is reused, and a
 * missing one is written.
 */
import { addressOf } from '#contracts/api/address'
import { libraryApi, type LibraryImage } from '#contracts/api/library'
import { failure, onStatus } from '#contracts/errors'
import { sha256 } from '#contracts/sha256'
import { assetExtension } from '#contracts/workspace/asset-name'
import type { WorkspaceFileClient } from '#renderer/files'
import { libraryImageSources } from '#renderer/library'

/** Where a picture can be read: the library's own copy, or else its address on the web, through our server first. */
export function referenceCandidates(image: LibraryImage = {}) {
  const sources = libraryImageSources(image)
  const remote = sources.find(source => /^https?:/i.test(source))
  const local = sources.find(source => !/^https?:/i.test(source))
  const candidates = [local, remote && addressOf(libraryApi.image, { url: remote }), remote]
  if (!local && !remote) throw failure('没有可用的图像地址')
  return candidates.filter(candidate => candidate !== undefined)
}

/** Stores a picture in the project, named by its content: taken twice, it is one file. */
export async function importLibraryReference(
  candidates: readonly string[],
  files: Pick<WorkspaceFileClient, 'stat' | 'read' | 'write'>,
  signal: AbortSignal,
) {
  const picture = await firstPicture(candidates, signal)
  const digest = await digestOf(picture)
  const mimeType = picture.type || 'image/jpeg'
  const path = `assets/library-${digest}.${assetExtension(mimeType) || 'img'}`

  async function verify() {
    const { size, mime } = await files.stat(path, signal)
    // Size and type are compared first, so a file that differs there needn't be read and hashed.
    const alike = size === picture.size && mime.startsWith('image/')
    if (!alike || (await digestOf(await files.read(path, signal))) !== digest)
      throw failure('已保存的参考图校验失败，请重新选择', 409)
    return { path, mimeType: mime }
  }
  async function write() {
    // The slice covers the whole picture and changes only its type, which the reply may have left
    // empty.
    await files.write(path, picture.slice(0, picture.size, mimeType), true, signal)
    return { path, mimeType }
  }
  // A missing file (404) is written. If that meets a conflict (409), the file has appeared in
  // between and is checked like any other.
  return verify().catch(onStatus(404, () => write().catch(onStatus(409, verify))))
}

async function firstPicture(candidates: readonly string[], signal: AbortSignal) {
  const read = async (address: string) => {
    const reply = await fetch(address, { signal })
    if (reply.ok) return reply.blob()
    await reply.body?.cancel()
    return undefined
  }
  for (const address of candidates) {
    const blob = await read(address).catch(() => undefined) // the next address may have it
    // The catch above swallows an abort as well; without this check the loop would go on to the
    // next address.
    signal.throwIfAborted()
    // An empty reply is passed over, as is one that names a type other than an image. One without
    // a type is accepted and later stored as JPEG.
    if (blob?.size && (!blob.type || blob.type.startsWith('image/'))) return blob
  }
  throw failure('参考图无法读取', 502)
}

async function digestOf(blob: Blob) {
  // Browsers offer this only in secure contexts.
  if (!crypto.subtle) throw failure('当前环境无法校验参考图，请重新打开Quorvex', 501)
  return sha256(await blob.arrayBuffer())
}
