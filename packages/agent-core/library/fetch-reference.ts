import { constants, existsSync } from 'node:fs'
import { open, realpath } from 'node:fs/promises'
import { extname, join, resolve, sep } from 'node:path'
import { readResponseBytes } from '#agent-core/web/public-response'
import type { WebTools } from '#agent-core/web/web-tools'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { LibraryImage } from '#contracts/library/library-records'
import { bareType } from '#contracts/media/media-formats'
import { discardBody } from '#runtime-core/http/response-body'

/** Where the library's pictures come from. */
export type ReferenceSources = {
  /** A folder of this device whose "images" and "previews" may hold the archive's files. */
  archiveRoot: string
  /** A public address under which the same files lie. */
  archiveAssetUrl?: string
  /** A file that the cloud offers to everybody: the showcase's, and the archive's where those have no address. */
  showcaseAssetFetch?: (path: string, signal?: AbortSignal) => Promise<Response>
  web: Pick<WebTools, 'fetchPublicResponse'>
}

export type ReferenceImage = { bytes: Buffer; mime: string; source: string }

const LARGEST = 20 * 1024 * 1024
const ARCHIVE_FOLDERS = ['images', 'previews']

/** The bytes of one picture of the library, from the nearest place that has it. */
export async function fetchLibraryReferenceImage(
  { archiveRoot, archiveAssetUrl, showcaseAssetFetch, web }: ReferenceSources,
  { local, url }: LibraryImage,
  signal?: AbortSignal,
): Promise<ReferenceImage> {
  const path = local?.split('?')[0] ?? ''
  const ofArchive = ARCHIVE_FOLDERS.some(folder => path.startsWith(`${folder}/`))
  const file = resolve(archiveRoot, path)
  if (ofArchive && isInside(file, resolve(archiveRoot)) && existsSync(file))
    return { ...(await readArchiveFile(archiveRoot, file, signal)), source: path }

  const atCloud = ofArchive ? !archiveAssetUrl : /^(showcase|landing)\//.test(path)
  if (atCloud && showcaseAssetFetch) {
    const response = await showcaseAssetFetch(`/${path}`, signal)
    return { ...(await readImageReply(response, '精选参考地址没有返回图片')), source: path }
  }

  const address = ofArchive && archiveAssetUrl ? `${archiveAssetUrl.replace(/\/$/, '')}/${path}` : url
  if (!address) throw failure('参考图文件不在当前服务的媒体目录，且没有远程地址', 404)
  const { response } = await web.fetchPublicResponse(address, { signal, headers: { accept: 'image/*' } })
  return { ...(await readImageReply(response, '灵感库参考地址没有返回图片')), source: url }
}

async function readImageReply(response: Response, noImage: string) {
  if (!response.ok) {
    await discardBody(response)
    throw failure(msg`参考图读取失败（HTTP ${response.status}）`, 502)
  }
  const bytes = await readResponseBytes(response, LARGEST, '参考图超过 20MB')
  assertSize(bytes.length)
  const mime = bareType(response.headers.get('content-type') || 'image/jpeg')
  if (!mime.startsWith('image/')) throw failure(noImage, 415)
  return { bytes, mime }
}

/** The path comes from a service: no link may lead it elsewhere on this device. */
async function readArchiveFile(root: string, file: string, signal?: AbortSignal) {
  const [realRoot, realFile] = await Promise.all([realpath(root), realpath(file)])
  if (!ARCHIVE_FOLDERS.some(folder => isInside(realFile, join(realRoot, folder))))
    throw failure('灵感库参考图路径越界', 403)

  await using handle = await open(realFile, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK)
  const before = await handle.stat()
  if (!before.isFile()) throw failure('灵感库参考图必须是普通文件')
  assertSize(before.size)
  const bytes = await handle.readFile({ signal })
  const after = await handle.stat()
  if (
    bytes.length !== before.size ||
    (['size', 'mtimeMs', 'ctimeMs'] as const).some(key => after[key] !== before[key])
  )
    throw failure('灵感库参考图读取期间发生变化', 409)
  const ending = /^\.([a-z\d]{1,8})$/.exec(extname(file).toLowerCase())?.[1] ?? 'jpg'
  return { bytes, mime: `image/${ending === 'jpg' ? 'jpeg' : ending}` }
}

function assertSize(size: number) {
  if (size < 1 || size > LARGEST) throw failure('参考图为空或超过 20MB', 413)
}

const isInside = (path: string, folder: string) => path.startsWith(join(folder, sep))
