import { constants } from 'node:fs'
import { chmod, copyFile, open, rename, rm, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'

export type AtomicFileOptions = {
  mode?: number
  /** The finished file, still under its temporary name. */
  beforeRename?: (temporary: string) => unknown
}

/** Readers, and a machine that loses power, see the old file or the new one, never a part or an empty one. */
export function writeFileAtomic(path: string, content: string | Uint8Array, options: AtomicFileOptions = {}) {
  return replaceFile(
    path,
    temporary => writeFile(temporary, content, { flag: 'wx', mode: options.mode ?? 0o600 }),
    options,
  )
}

/** Copies a file as `writeFileAtomic` writes one. It costs nothing where the file system can clone. */
export function copyFileAtomic(source: string, destination: string, options: AtomicFileOptions = {}) {
  return replaceFile(
    destination,
    temporary => copyFile(source, temporary, constants.COPYFILE_FICLONE | constants.COPYFILE_EXCL),
    options,
  )
}

/** Forces a file's bytes to the disk; without this, a rename can outlive what it names. */
export async function flushFile(path: string) {
  const file = await open(path, 'r+')
  try {
    await file.sync()
  } finally {
    await file.close()
  }
}

/** Forces a folder's names to the disk. Windows does that itself and can't open folders. */
export async function flushFolder(path: string) {
  if (process.platform === 'win32') return
  const folder = await open(path, 'r')
  try {
    await folder.sync()
  } finally {
    await folder.close()
  }
}

async function replaceFile(
  path: string,
  produce: (temporary: string) => Promise<void>,
  { mode = 0o600, beforeRename }: AtomicFileOptions,
) {
  const temporary = `${path}.tmp-${crypto.randomUUID()}`
  try {
    await produce(temporary)
    await chmod(temporary, mode)
    await flushFile(temporary)
    await beforeRename?.(temporary)
    await rename(temporary, path)
    await flushFolder(dirname(path))
  } catch (error) {
    await rm(temporary, { force: true })
    throw error
  }
}
