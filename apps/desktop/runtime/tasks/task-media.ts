import { statusOf } from '#contracts/errors'
import type { GenerationJob, GenerationMediaItem } from '#contracts/generation/generation-records'
import { WORKSPACE_FILE_ROUTE } from '#contracts/workspace/workspace-reference'
import { videoOutputExtension } from '#media-core/video-format'
import { hashFile } from '#workspace-core/contents/file-hash'
import type { WorkspaceFiles } from '#workspace-core/file-types'
import type { GenerationTaskRecord, TaskFile, TaskKind } from './task-record.ts'

const imageExtensions: Record<string, string> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/webp': 'webp',
}

export function taskMediaExtension(mime: string) {
  return imageExtensions[mime] ?? videoOutputExtension(mime)
}

/** A result may have a type that no request would name. */
function resultExtension(mime: string) {
  const known = taskMediaExtension(mime)
  return known === 'bin' ? mime.slice(mime.indexOf('/') + 1).replace(/^x-/, '') : known
}

/** The results of a finished job, in their order; none unless all can be fetched and confirmed. */
export function taskResultItems(kind: TaskKind, { images, video, parameters }: GenerationJob) {
  const items = kind === 'image' ? (Array.isArray(images) ? images : []) : video ? [video] : []
  const named = parameters?.desktopDelivery !== 1 || items.every(({ id }) => typeof id === 'string' && id)
  return named && items.every(({ url }) => typeof url === 'string' && url) ? items : []
}

export const taskItemKey = ({ id, url }: GenerationMediaItem) => (id ? `id:${id}` : `url:${url}`)

/** `copy` distinguishes a result whose plain name is taken. */
export function taskDownloadPath(
  { directory, request_id }: Pick<GenerationTaskRecord, 'directory' | 'request_id'>,
  index: number,
  mime: string,
  copy?: string,
) {
  return `${directory}/${request_id}-${index}${copy ? `-original-${copy}` : ''}.${resultExtension(mime)}`
}

/** What is safe of the task's results: the project file still holds what was downloaded. */
export async function savedTaskFiles(files: WorkspaceFiles, task: GenerationTaskRecord) {
  const saved: TaskFile[] = []
  for (const file of task.result.localDownload?.files ?? [])
    if (await isUntouched(files, task.project_id, file)) saved.push(file)
  return saved
}

/** A file's revision is new with every write of its content. */
export async function isUntouched(
  files: WorkspaceFiles,
  project: string,
  { path, revision, sha256, size }: Pick<TaskFile, 'path' | 'revision' | 'sha256'> & { size?: number },
) {
  try {
    const file = await files.locate(path, project)
    const sameBytes = (file.blob ?? sha256) === sha256 && (size ?? file.size) === file.size
    return file.revision === revision && sameBytes
  } catch (error) {
    if (statusOf(error) === 404) return false
    throw error
  }
}

/** Reads the whole file: only its bytes tell that nothing beside the store has changed it. */
export async function holdsItsBytes(
  files: WorkspaceFiles,
  project: string,
  { path, sha256 }: Pick<TaskFile, 'path' | 'sha256'>,
) {
  const { diskPath } = await files.locate(path, project)
  return diskPath !== null && (await hashFile(diskPath)).sha256 === sha256
}

/** Where a result came from, and whether it must then be free of watermarks. */
const cleanSources: Record<string, boolean> = { 'platform-player': false, 'platform-download': true }

/** A result as the page shows it from the project. */
export function localTaskMedia(
  project: string,
  item: GenerationMediaItem,
  { path, mime }: TaskFile,
): GenerationMediaItem {
  const { source, noWatermarkConfirmed } = (item.watermark ?? {}) as Record<string, unknown>
  const known = typeof source === 'string' && cleanSources[source] === noWatermarkConfirmed
  const url = `${WORKSPACE_FILE_ROUTE}?project=${encodeURIComponent(project)}&path=${encodeURIComponent(path)}`
  return {
    ...item,
    path,
    mime,
    url,
    thumbnailUrl: `${url}&preview=1&previewSize=320`,
    downloadSource: known ? (source as GenerationMediaItem['downloadSource']) : undefined,
  }
}
