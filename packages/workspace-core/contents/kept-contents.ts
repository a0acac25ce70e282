import { mkdir, readdir, rename, rm, rmdir } from 'node:fs/promises'
import { join } from 'node:path'
import { mediaRoot, statusOf } from '#workspace-core/media-root'

/** How long contents that no file names are kept beside the projects. */
const KEPT_MS = 30 * 24 * 3_600_000
/** Every superseded canvas is one, so they would grow with every save. */
const KEPT_BYTES = 2 * 1024 ** 3

// A database can come back in an earlier state: from a backup, a sync program, after a power cut. What was replaced
// since is then named again, so it is set aside for a while, in a folder for each day.

const keptRoot = () => `${mediaRoot()}-unlisted`
const keptOf = (day: string) => join(keptRoot(), day, '_blobs')

export async function setAside(path: string, hash: string) {
  const folder = keptOf(new Date().toISOString().slice(0, 10))
  await mkdir(folder, { recursive: true, mode: 0o700 })
  await rename(path, join(folder, hash))
}

/** Brings a content back to `path`; false when it isn't there any more. */
export async function takeBack(hash: string, path: string) {
  for (const day of await daysKept())
    if (await statusOf(join(keptOf(day), hash))) {
      await rename(join(keptOf(day), hash), path)
      return true
    }
  return false
}

/** Drops what is too old, then the oldest that there is no room for. */
export async function boundKeptContents() {
  const contents = []
  for (const day of await daysKept()) {
    const isOld = Date.now() - Date.parse(day.slice(0, 10)) > KEPT_MS
    for (const name of await namesIn(keptOf(day))) {
      const path = join(keptOf(day), name)
      const status = await statusOf(path)
      if (status && isOld) await rm(path)
      else if (status) contents.push({ path, size: status.size, written: status.mtimeMs })
    }
  }
  let room = KEPT_BYTES
  for (const { path, size } of contents.sort((one, other) => other.written - one.written)) {
    if (size <= room) room -= size
    else await rm(path)
  }
  // earlier versions also put strange files of the projects' folders there, which may be the user's own
  for (const day of await daysKept())
    for (const folder of [keptOf(day), join(keptRoot(), day)]) await rmdir(folder).catch(() => {})
}

const namesIn = (folder: string) => readdir(folder).catch(() => [])
const daysKept = async () => (await namesIn(keptRoot())).sort().reverse()
