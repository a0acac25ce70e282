import { mkdir, readdir, rename, rm, rmdir } from 'node:fs/promises'
import { join } from 'node:path'
import { mediaRoot, statusOf } from '#workspace-core/media-root'

/** How long contents that no file names are kept beside the projects. */
const KEPT_MS = 30 * 24 * 3_600_000
/** Every superseded canvas is a replaced content, so they would grow with every save. */
const REPLACED_BYTES = 2 * 1024 ** 3

// A database can come back in an earlier state: from a backup, a sync program, after a power cut. What was replaced
// since is then named again, so it is set aside for a while, in a folder for each day. What the app knows nothing of
// is set aside as well, and apart: after such a return it may be somebody's newest films.
const KINDS = { unknown: '_blobs', replaced: '_replaced' }
export type KeptKind = keyof typeof KINDS

const keptRoot = () => `${mediaRoot()}-unlisted`

export async function setAside(path: string, hash: string, kind: KeptKind) {
  const folder = join(keptRoot(), new Date().toISOString().slice(0, 10), KINDS[kind])
  await mkdir(folder, { recursive: true, mode: 0o700 })
  await rename(path, join(folder, hash))
}

/** Brings a content back to `path`; false when it isn't there any more. */
export async function takeBack(hash: string, path: string) {
  for (const { folder } of await keptFolders())
    if (await statusOf(join(folder, hash))) {
      await rename(join(folder, hash), path)
      return true
    }
  return false
}

/** Drops what is too old, then the oldest of the replaced contents that there is no room for. */
export async function boundKeptContents() {
  const replaced = []
  for (const { folder, day, kind } of await keptFolders()) {
    const isOld = Date.now() - Date.parse(day.slice(0, 10)) > KEPT_MS
    for (const name of await namesIn(folder)) {
      const path = join(folder, name)
      const status = await statusOf(path)
      if (status && isOld) await rm(path)
      else if (status && kind === 'replaced')
        replaced.push({ path, size: status.size, since: status.mtimeMs })
    }
  }
  let room = REPLACED_BYTES
  for (const { path, size } of replaced.sort((one, other) => other.since - one.since)) {
    if (size <= room) room -= size
    else await rm(path)
  }
  // earlier versions also put strange files of the projects' folders there, which may be the user's own
  for (const { folder } of await keptFolders()) await rmdir(folder).catch(() => {})
  for (const day of await daysKept()) await rmdir(join(keptRoot(), day)).catch(() => {})
}

const namesIn = (folder: string) => readdir(folder).catch(() => [])
const daysKept = async () => (await namesIn(keptRoot())).sort().reverse()
const keptFolders = async () =>
  (await daysKept()).flatMap(day =>
    Object.entries(KINDS).map(([kind, name]) => ({ day, kind, folder: join(keptRoot(), day, name) })),
  )
