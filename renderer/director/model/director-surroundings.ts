import type { DirectorNodeData } from '#renderer/director/document/document-types'
import type { WorkspaceFileClient } from '#renderer/files'

export type ExportKind = 'image' | 'video'

/** The node that an export becomes. */
export type ExportTarget = {
  nodeId: string
  /** Puts a video's node on the canvas, where it shows the progress. A still's comes with its file. */
  open(label: string, progress: () => number): Promise<void>
  /** Aborts when somebody removes or changes the node meanwhile. */
  takenOver: AbortSignal
  /** Gives the file's path. It stays in the project whatever happens next. */
  write(file: File, signal: AbortSignal): Promise<string>
  finish(file: File, path: string): Promise<void>
  /** Always called. A node that got no file is removed, unless somebody has taken it over. */
  close(): void
}

/** What a stage needs of the canvas that it stands on. */
export type DirectorSurroundings = {
  nodeId: string
  /** Reactive. */
  data: DirectorNodeData
  files: () => WorkspaceFileClient
  /** Stores a file in the node's folder, and gives its path. */
  upload(file: File): Promise<string>
  /** The node has come near the view. */
  isPreviewReady(): boolean
  canExport(kind: ExportKind): boolean
  exportTarget(kind: ExportKind, aspect: number): ExportTarget
  /** Takes away the node of an export that will get no file any more; one that has a file stays. */
  removeEmptyTarget(nodeId: string): void
  addSibling(): unknown
  remove(): unknown
}
