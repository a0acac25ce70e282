import type { useOpenCanvases } from '#renderer/canvas/app/use-open-canvases'
import { loadNodeExtraHost } from '#renderer/canvas/nodes/plugin/load-node-host'
import { copyWorkspaceFiles } from '#renderer/canvas/workbench/canvas-list/copy-workspace-files'
import type { CanvasList } from '#renderer/canvas/workbench/canvas-list/use-canvas-list'
import type { DocumentHost, DocumentWorkspace } from '#renderer/documents'
import { createScopedWorkspaceFileClient } from '#renderer/files'
import { createNodeDocuments } from './node-documents.ts'

export type DocumentHostOptions = {
  directory: string
  canvases: ReturnType<typeof useOpenCanvases>
  list: CanvasList
  documents: () => DocumentWorkspace | undefined
  holdFiles: DocumentHost['holdFiles']
}

export function createDocumentHost({
  directory,
  canvases,
  list,
  documents,
  holdFiles,
}: DocumentHostOptions): DocumentHost {
  const files = () => createScopedWorkspaceFileClient(directory)
  return {
    ...createNodeDocuments(canvases, files),
    loadNodeHost: loadNodeExtraHost,
    holdFiles,
    mutateFiles: (mutation, signal) => list.operations.mutateWorkspaceFiles(directory, mutation, signal),
    /** Documents are saved first: a node's document that was saved while the canvases are held would wait for itself. */
    async copyFiles(path, target, signal, listed) {
      await documents()?.flushSave()
      const seen = listed && (documents()?.adoptMutationEntries(listed) ?? listed)
      await copyWorkspaceFiles(files(), canvases, { path, target, signal, seen })
      await list.refresh()
    },
  }
}
