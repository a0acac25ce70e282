/*
 * Turns a project file into a path on disk by trying names, one after another, in a folder that
 * belongs to its project. A name whose file matches is answered, a name taken by something else is
 * passed over, and a free one is filled when the caller asked for `prepare`. New copies are
 * written under a temporary name and then published in a way that fails if the target exists, so
 * losing a race only moves the search to the next name. Without `prepare` nothing is written, and
 * the answer may be a path with no file there yet.
 */
import { hash } from 'node:crypto'
import { constants } from 'node:fs'
import { copyFile, mkdir, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { DesktopWorkspaceFiles } from '#adapters/workspace/workspace-files'
import { failure } from '#contracts/errors'
import { assetDisplayName, safeAssetName } from '#contracts/workspace/asset-name'
import { isProtectedWorkspacePath } from '#contracts/workspace/workspace-path'
import { FOLDER_MIME } from '#contracts/workspace/workspace-tree'
import { SingleFlight } from '#runtime-core/single-flight'
import { hashFile } from '#workspace-core/contents/file-hash'
import { statusOf } from '#workspace-core/media-root'
import { codeOf, publishExportFile } from './publish-export-file.ts'

/** Where other programs find a copy of a project file, which the app keeps for them. */
type LocalFile = { path: string; copy: boolean; mime: string; size: number }

export type LocalFileLocations = (
  path: string,
  project?: string,
  options?: { prepare?: boolean },
) => Promise<LocalFile>

type Options = {
  files: DesktopWorkspaceFiles
  /** The data directory. */
  directory: string
  projectName(project: string): string | Promise<string>
}
type Located = Awaited<ReturnType<DesktopWorkspaceFiles['locate']>>

/**
 * Finds a real path for any project file: that of a copy in a folder named after its project, made only with
 * `prepare`. What other programs do to it never touches the project, and is never written over.
 */
export function createLocalFileLocations({ files, directory, projectName }: Options): LocalFileLocations {
  const copies = new SingleFlight<LocalFile>()

  async function locate(path: string, project: string | undefined, prepare: boolean) {
    if (isProtectedWorkspacePath(path)) throw failure('该文件受保护，不能读取或修改', 403)
    const file = await files.locate(path, project)
    const { mime, size } = file
    if (mime === FOLDER_MIME) throw failure('请选择实际文件。')

    const folder = join(directory, 'files', safeFolderName(await projectName(file.project)))
    const name = safeAssetName(assetDisplayName(file), mime, path)
    for (const free of namesFor(name, (file.blob ?? file.revision).slice(0, 8))) {
      const place = join(folder, free)
      const state = await compare(place, file, prepare)
      // Without `prepare` a free name is good enough. With it, `writeCopy` answers false if
      // another program took the name after `compare` looked, and the loop goes on.
      const isThere = state === 'same' || (state === 'free' && (!prepare || (await writeCopy(place, file))))
      if (isThere) return { path: place, copy: true, mime, size }
    }
    throw new Error('There is always another name')
  }

  return async (path, project, { prepare = false } = {}) => {
    if (!prepare) return locate(path, project, false)
    const scope = await files.scope(project)
    // The key holds the resolved project, so a call that leaves the project out and one that names
    // it meet under the same key.
    return copies.run(JSON.stringify([scope.project, path]), () => locate(path, scope.project, true))
  }
}

/**
 * Endless, so the caller must stop it. `notes.txt` with the mark `11111111` gives `notes.txt`,
 * `notes-11111111.txt`, `notes-11111111-2.txt`; without an extension the mark goes at the end.
 */
function* namesFor(name: string, mark: string) {
  yield name
  for (let number = 1; ; number++)
    yield name.replace(/(\.[^.]*)?$/, number === 1 ? `-${mark}$1` : `-${mark}-${number}$1`)
}

/** Another program may have changed the copy, which only its content tells. */
async function compare(path: string, { size, blob, diskPath, bytes }: Located, exactly: boolean) {
  const status = await statusOf(path)
  if (!status) return 'free'
  if (!status.isFile() || status.size !== size) return 'other'
  // A lookup settles for equal size and spares the hashing, so a changed copy of the same length
  // still counts as the same here.
  if (!exactly) return 'same'
  const wanted = blob ?? (diskPath ? (await hashFile(diskPath)).sha256 : hash('sha256', bytes!))
  return (await hashFile(path)).sha256 === wanted ? 'same' : 'other'
}

/** False when the name has been taken meanwhile. */
async function writeCopy(target: string, { diskPath, bytes }: Located) {
  const folder = dirname(target)
  await mkdir(folder, { recursive: true, mode: 0o700 })
  // In the target's own folder, because a hard link can't cross file systems.
  const temporary = join(folder, `.${crypto.randomUUID()}.tmp`)
  try {
    if (diskPath) await copyFile(diskPath, temporary, constants.COPYFILE_FICLONE)
    else await writeFile(temporary, bytes ?? '', { mode: 0o600 })
    return await publishExportFile(temporary, target).then(
      () => true,
      error => (codeOf(error) === 'EEXIST' ? false : Promise.reject(error)),
    )
  } finally {
    // Needed after success too: publishing links or copies the file, which leaves the temporary
    // name behind.
    await rm(temporary, { force: true })
  }
}

function safeFolderName(name: string) {
  const safe = name
    .replace(/[\\/:*?"<>|\0-\x1f]/g, ' ')
    .replace(/[. ]+$/, '')
    .trim()
    .slice(0, 80)
  // A name such as `..` or `???` has nothing left by now, and an empty one would put the copies
  // straight into `files`.
  return safe || 'project'
}
