/** The files of a project. */

export { ensureFolder, unlessExists } from './ensure-folder.ts'
export type {
  CanvasRemoval,
  CanvasSnapshot,
  PathRevision,
  WorkspaceFileClient,
  WorkspaceFileEntry,
  WorkspaceFileStat,
} from './file-client-types.ts'
export { readFileHeader } from './file-header.ts'
export {
  isPlainWorkspacePath,
  type WorkspaceFileReference,
  workspaceRef,
  workspaceRefFromUrl,
} from './file-references.ts'
export { guardWorkspaceFileClient } from './guarded-file-client.ts'
export { announceFiles, announceNameChange, onNameChange } from './name-changes.ts'
export { hasWords, pastedFiles } from './pasted-files.ts'
export { readDataUrl } from './read-data-url.ts'
export { createRevisionTracker, type RevisionTracker } from './revision-tracker.ts'
export { requireConfirmedRevisions, revisionOf } from './tree-revisions.ts'
export { createScopedWorkspaceFileClient, createWorkspaceFileClient } from './workspace-file-client.ts'
