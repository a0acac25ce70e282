import { createReadStream } from 'node:fs'
import { mkdir, mkdtemp, open, rm, stat } from 'node:fs/promises'
import { basename, dirname, extname, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { codeOf, publishExportFile } from '#adapters/device/publish-export-file'
import type { DesktopWorkspaceFiles } from '#adapters/workspace/workspace-files'
import { failure } from '#contracts/errors'
import { storedMimeType } from '#contracts/media/file-extensions'
import { MIME_TYPE } from '#contracts/media/media-formats'
import { isProtectedWorkspacePath } from '#contracts/workspace/workspace-path'
import { FOLDER_MIME } from '#contracts/workspace/workspace-tree'
import type { WorkspaceFileEntry } from '#workspace-core/file-types'

export type TransferScope = {
  files: Pick<DesktopWorkspaceFiles, 'writeStream' | 'stat' | 'locate'>

  project: string
  /** For copies that nobody has named a place for. */
  scratch: string
}

const IN_LARGE_PIECES = { highWaterMark: 1024 * 1024 }

/** Copies a file of this device into the project. */
export async function importFromDevice(
  { files, project }: TransferScope,
  source: string,
  givenMime: string | undefined,
  signal: AbortSignal,
) {
  if (!(await stat(source)).isFile()) throw failure('请选择实际文件，不能导入整个文件夹。')
  const extension = extensionOf(source)
  const type = givenMime ?? storedMimeType(source)
  if (!MIME_TYPE.test(type)) throw failure('文件类型无效。')

  const path = `assets/imported-${crypto.randomUUID()}${extension}`
  // a write that is refused never reads the stream: it must be closed, and its failures stay the write's
  const stream = createReadStream(source, IN_LARGE_PIECES).on('error', () => {})
  await files
    .writeStream({
      path,
      project,
      mime: type,
      stream,
      signal,
      originalName: basename(source),
      sourceKind: 'upload',
    })
    .finally(() => stream.destroy())
  const { mime, size, revision, displayName, originalName, nameRevision } = await files.stat(path, project)
  return {
    path,
    mime,
    size,
    revision,
    project,
    displayName,
    originalName,
    nameRevision,
    canvasNodeCreated: false,
  }
}

/** Copies a project file to this device. It appears whole or not at all, and replaces nothing. */
export async function exportToDevice(
  { files, project, scratch }: TransferScope,
  path: string,
  destination: string | undefined,
  signal: AbortSignal,
) {
  if (isProtectedWorkspacePath(path)) throw failure('此配置包含凭据，不能通过 Agent 导出。', 403)
  const file = await files.locate(path, project)
  if (file.mime === FOLDER_MIME) throw failure('请选择实际文件。')

  const target = destination ?? join(await mkdtemp(join(scratch, 'export-')), `media${extensionOf(path)}`)
  await mkdir(dirname(target), { recursive: true })
  const temporary = `${target}.export-${crypto.randomUUID()}`
  try {
    await writeCopy(file, temporary, signal)
    await publishExportFile(temporary, target, signal)
  } catch (cause) {
    await removeLeftover(destination ? temporary : dirname(target))
    throw codeOf(cause) === 'EEXIST' ? failure('目标文件已存在，请选择新的文件名。', 409, { cause }) : cause
  }
  const cleanupWarning = await removeLeftover(temporary)
  return { path: target, mime: file.mime, size: file.size, source: path, project, cleanupWarning }
}

async function writeCopy({ diskPath, bytes }: WorkspaceFileEntry, path: string, signal: AbortSignal) {
  const copy = await open(path, 'wx', 0o600)
  const content = diskPath ? createReadStream(diskPath, IN_LARGE_PIECES) : [bytes ?? '']
  await pipeline(content, copy.createWriteStream(IN_LARGE_PIECES), { signal })
}

/** Answers a warning when it stays: the export itself is none the worse for it. */
async function removeLeftover(path: string) {
  try {
    await rm(path, { recursive: true, force: true })
  } catch (error) {
    console.warn('[workspace] 导出临时文件清理失败', codeOf(error))
    return { path, code: codeOf(error), message: '临时副本未能清理，请在权限或文件占用解除后删除。' }
  }
}

/** Empty for one that a generated name shouldn't carry. */
function extensionOf(path: string) {
  const extension = extname(path).toLowerCase()
  return /^[a-z\d._-]{1,20}$/.test(extension) ? extension : ''
}
