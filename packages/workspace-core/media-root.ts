import { constants, type Stats } from 'node:fs'
import { chown, lstat, mkdir, stat } from 'node:fs/promises'
import { dirname, join, relative, resolve, sep } from 'node:path'
import { failure, messageOf } from '#contracts/errors'
import { flushFolder } from '#runtime-core/atomic-file'
import { LOCAL_USER } from '#runtime-core/local-user'

/** Where all project files lie. Read anew at every call: tests and tools move it. */
export function mediaRoot() {
  const { KVT_MEDIA_ROOT, MEDIA_ROOT, KVT_DATA_DIR } = process.env
  const set = (KVT_MEDIA_ROOT || MEDIA_ROOT || '').trim()
  return resolve(set || (KVT_DATA_DIR ? `${KVT_DATA_DIR}/media` : 'data/media'))
}

/** The folder of the projects and their contents. */
export const filesRoot = () => join(mediaRoot(), LOCAL_USER)

/** Another program of the machine's group may read the files when the operator says so. */
export function mediaPermissions() {
  const group = process.env.KVT_MEDIA_MODE?.trim().toLowerCase() === 'group'
  return group ? { directory: 0o750, file: 0o640 } : { directory: 0o700, file: 0o600 }
}

/** Makes every missing level of a folder. A link on the way is refused: it could lead anywhere. */
export async function ensureMediaDirectory(path: string) {
  const root = mediaRoot()
  const target = resolve(path)
  const way = relative(root, target)
  if (way === '..' || way.startsWith(`..${sep}`) || resolve(root, way) !== target) throw invalidDirectory()
  await mkdir(root, { recursive: true, mode: mediaPermissions().directory })
  assertFolder(await lstat(root))
  let level = root
  for (const segment of way.split(sep).filter(Boolean)) {
    level = resolve(level, segment)
    await makeLevel(level)
  }
  return target
}

/** A superuser's new file belongs to the owner of the media root, whose programs must read it. */
export async function alignMediaOwner(path: string) {
  if (process.getuid?.() !== 0) return
  try {
    const { uid, gid } = await stat(mediaRoot())
    await chown(path, uid, gid)
  } catch (error) {
    console.warn(
      '[media] 对齐属主失败（文件已写好，nginx 可能读不到，交给对账核对）：',
      path,
      messageOf(error),
    )
  }
}

/** Opens what is expected to be a regular file: neither a link nor a pipe that never answers. */
export const READ_PLAIN_FILE = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0)

/** The status of what stands at a path itself; undefined when nothing does. */
export async function statusOf(path: string) {
  try {
    return await lstat(path)
  } catch (error) {
    if (['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '')) return undefined
    throw error
  }
}

async function makeLevel(path: string) {
  const present = await statusOf(path)
  if (present) return assertFolder(present)
  try {
    await mkdir(path, { mode: mediaPermissions().directory })
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    return assertFolder(await lstat(path)) // another request made it
  }
  await alignMediaOwner(path)
  await flushFolder(dirname(path))
}

function assertFolder(status: Stats) {
  if (!status.isDirectory()) throw invalidDirectory()
}

const invalidDirectory = () => failure('媒体目录路径无效')
