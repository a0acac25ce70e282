import { statusOf } from '#contracts/errors'
import { isWithin } from '#contracts/workspace/workspace-path'
import { nodeFoldersOf, unusedNodeFolders, type CleanupCanvas } from '#creative-core/canvas-cleanup'
import { readFileUsers } from '#renderer/canvas/editing/file-users'
import type { CanvasRemoval, WorkspaceFileClient, WorkspaceFileEntry } from '#renderer/files'
import { unfinishedJobs } from '#renderer/generation'
import { currentScopeProject } from '#renderer/scope'

/**
 * What goes to the trash with a canvas, or a folder of canvases: the folders of their nodes, also of deleted ones, that
 * no other canvas or document uses, and into which nothing is saved. `open` are the open canvases, with the nodes that an
 * undo could bring back.
 */
export async function planCanvasRemoval(
  files: WorkspaceFileClient,
  path: string,
  open: readonly CleanupCanvas[],
): Promise<CanvasRemoval> {
  const { entries, filesRevision } = await files.list()
  const revision = entries.find(entry => entry.path === path)?.revision ?? null
  const directories = await findOwnFolders(files, path, entries, open).catch((error: unknown) => {
    // of a damaged canvas or document nobody knows what it uses: then all folders stay, and the canvas can go
    if (![404, 409].includes(statusOf(error)!)) throw error
    return []
  })
  const jobs = await unfinishedJobs(currentScopeProject())
  const isHeld = (folder: string) => jobs.some(({ directory }) => isWithin(directory, folder))
  return { directories: directories.filter(folder => !isHeld(folder)), filesRevision, revision }
}

async function findOwnFolders(
  files: WorkspaceFileClient,
  path: string,
  entries: readonly WorkspaceFileEntry[],
  open: readonly CleanupCanvas[],
) {
  const { stored, ...users } = await readFileUsers(files, entries, open)
  const folders = new Set(entries.map(entry => entry.path.split('/', 2).join('/')))
  const own = stored.flatMap(canvas => (isWithin(canvas.path, path) ? nodeFoldersOf(canvas) : []))
  return unusedNodeFolders({
    ...users,
    directories: [...new Set(own)].filter(folder => folders.has(folder)),
    removedFiles: new Set(entries.map(entry => entry.path).filter(file => isWithin(file, path))),
  })
}
