import { constants } from 'node:fs'
import { copyFile, mkdir, rename, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { DesktopWorkspaceFiles } from '#adapters/workspace/workspace-files'
import { failure } from '#contracts/errors'
import { assetDisplayName, safeAssetName } from '#contracts/workspace/asset-name'
import { isProtectedWorkspacePath } from '#contracts/workspace/workspace-path'
import { FOLDER_MIME } from '#contracts/workspace/workspace-tree'
import { SingleFlight } from '#runtime-core/single-flight'
import { hashFile } from '#workspace-core/contents/file-hash'
import { statusOf } from '#workspace-core/media-root'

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
 * `prepare`. What other programs do to it never touches the project.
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
    const mark = (file.blob ?? file.revision).slice(0, 8)
    const wanted = join(folder, name)
    const state = await compare(wanted, file, prepare)
    const target = state === 'other' ? join(folder, name.replace(/(\.[^.]*)?$/, `-${mark}$1`)) : wanted
    const ready = state === 'other' ? await compare(target, file, prepare) : state
    if (prepare && ready !== 'same') await writeCopy(folder, target, file)
    return { path: target, copy: true, mime, size }
  }

  return async (path, project, { prepare = false } = {}) => {
    if (!prepare) return locate(path, project, false)
    const scope = await files.scope(project)
    return copies.run(JSON.stringify([scope.project, path]), () => locate(path, scope.project, true))
  }
}

/** Another program may have changed the copy, which only its content tells. */
async function compare(path: string, { size, blob }: Located, exactly: boolean) {
  const status = await statusOf(path)
  if (!status) return 'free'
  if (!status.isFile() || status.size !== size) return 'other'
  return !exactly || (await hashFile(path)).sha256 === blob ? 'same' : 'other'
}

async function writeCopy(folder: string, target: string, { diskPath, bytes }: Located) {
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const temporary = join(folder, `.${crypto.randomUUID()}.tmp`)
  try {
    if (diskPath) await copyFile(diskPath, temporary, constants.COPYFILE_FICLONE)
    else await writeFile(temporary, bytes ?? '', { mode: 0o600 })
    await rename(temporary, target)
  } finally {
    await rm(temporary, { force: true })
  }
}

function safeFolderName(name: string) {
  const safe = name
    .replace(/[\\/:*?"<>|\0-\x1f]/g, ' ')
    .replace(/[. ]+$/, '')
    .trim()
    .slice(0, 80)
  return safe || 'project'
}
