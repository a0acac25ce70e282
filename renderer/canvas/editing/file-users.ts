import { recordOf, recordsOf } from '#contracts/json'
import { mayBeCanvas } from '#contracts/workspace/project-layout'
import { canvasCleanupDocument, type CleanupCanvas, type FileUsers } from '#creative-core/canvas-cleanup'
import type { WorkspaceFileClient, WorkspaceFileEntry } from '#renderer/files'
import { readClipboardRecord } from './copying/clipboard-store.ts'
import { pageFileScope } from './page-file-scope.ts'

/**
 * Reads what may use the project's files. `open` are the open canvases, with the nodes that an undo could bring back;
 * `stored` comes back beside them, since those may have changed since they were saved.
 */
export async function readFileUsers(
  files: WorkspaceFileClient,
  entries: readonly WorkspaceFileEntry[],
  open: readonly CleanupCanvas[],
): Promise<FileUsers & { stored: CleanupCanvas[] }> {
  const documents = await Promise.all(
    entries
      .filter(entry => entry.type === 'file' && mayBeCanvas(entry.path))
      .map(async ({ path }) => {
        const bytes = await (await files.read(path)).arrayBuffer()
        return canvasCleanupDocument(new Uint8Array(bytes), path) ?? []
      }),
  )
  const stored = documents.flat()
  const texts = new Map<string, Promise<string>>()
  return {
    stored,
    canvases: [...stored, ...open, { path: '', nodes: await readCopiedNodes() }],
    files: entries,
    scope: pageFileScope(),
    readText(path) {
      const text = texts.get(path) ?? files.readText(path)
      texts.set(path, text)
      return text
    },
  }
}

/** They can still be pasted when their canvas has gone. */
async function readCopiedNodes() {
  const record = recordOf(await readClipboardRecord().catch(() => undefined))
  return recordsOf(record.nodes) as CleanupCanvas['nodes']
}
