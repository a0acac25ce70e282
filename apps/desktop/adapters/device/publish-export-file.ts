import { createReadStream, type BigIntStats } from 'node:fs'
import { link, lstat, open, unlink } from 'node:fs/promises'
import { pipeline } from 'node:stream/promises'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'

/** On Windows, a disk without links answers with the last. */
const CANNOT_LINK = ['EXDEV', 'ENOTSUP', 'EOPNOTSUPP', 'EPERM', 'ENOSYS', 'EISDIR']

/** Puts a finished file at `target`. Where there is something already it fails with EEXIST, as a rename wouldn't. */
export async function publishExportFile(source: string, target: string, signal?: AbortSignal) {
  signal?.throwIfAborted()
  try {
    return await link(source, target)
  } catch (error) {
    if (!CANNOT_LINK.includes(codeOf(error))) throw error
  }

  signal?.throwIfAborted()
  const file = await open(target, 'wx', 0o600)
  let created: BigIntStats | undefined
  try {
    created = await file.stat({ bigint: true })
    await pipeline(createReadStream(source), file.createWriteStream(), { signal })
  } catch (cause) {
    await file.close().catch(() => {}) // the copy's failure says more
    const cleanupCode = created ? await removeOwn(target, created) : 'unknown'
    if (!cleanupCode) throw cause
    throw failure(msg`导出未完成，部分副本未能清理，请检查：${target}`, 500, {
      cause,
      name: (cause as Error).name,
      cleanupCode,
    })
  }
}

/** Leaves alone what has taken the file's place meanwhile. Answers the code of what hindered it. */
async function removeOwn(path: string, created: BigIntStats) {
  try {
    const { dev, ino } = await lstat(path, { bigint: true })
    if (dev === created.dev && ino === created.ino) await unlink(path)
  } catch (error) {
    if (codeOf(error) !== 'ENOENT') return codeOf(error)
  }
}

export const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code ?? 'unknown'
