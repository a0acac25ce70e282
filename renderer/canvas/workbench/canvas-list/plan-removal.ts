import { statusOf } from '#contracts/errors'
import { mayBeCanvas, nodeFolder } from '#contracts/workspace/project-layout'
import { isWithin } from '#contracts/workspace/workspace-path'
import { canvasCleanupDocument, unusedNodeFolders, type CleanupCanvas } from '#creative-core/canvas-cleanup'
import { pageFileScope } from '#renderer/canvas/editing/page-file-scope'
import type { CanvasRemoval, WorkspaceFileClient, WorkspaceFileEntry } from '#renderer/files'

/**
 * What goes to the trash with a canvas, or a folder of canvases: the folders of their nodes that no other canvas or
 * document uses. `open` are the open canvases, with the nodes that an undo could bring back.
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
  return { directories: [...directories], filesRevision, revision }
}

async function findOwnFolders(
  files: WorkspaceFileClient,
  path: string,
  entries: readonly WorkspaceFileEntry[],
  open: readonly CleanupCanvas[],
) {
  const stored = await Promise.all(
    entries
      .filter(entry => entry.type === 'file' && mayBeCanvas(entry.path))
      .map(async entry => {
        const bytes = await (await files.read(entry.path)).arrayBuffer()
        return canvasCleanupDocument(new Uint8Array(bytes), entry.path) ?? []
      }),
  )
  const canvases = [...stored.flat(), ...open]
  const folders = new Set(entries.map(entry => entry.path.split('/', 2).join('/')))
  const own = stored.flat().flatMap(canvas => (isWithin(canvas.path, path) ? canvas.nodes : []))
  const texts = new Map<string, Promise<string>>()
  return unusedNodeFolders({
    directories: [...new Set(own.map(({ id }) => nodeFolder(id)))].filter(folder => folders.has(folder)),
    removedFiles: new Set(entries.map(entry => entry.path).filter(file => isWithin(file, path))),
    canvases,
    files: entries,
    scope: pageFileScope(),
    readText(file) {
      const text = texts.get(file) ?? files.readText(file)
      texts.set(file, text)
      return text
    },
  })
}
