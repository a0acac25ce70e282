import type { CanvasDocument } from '#creative-core/canvas-document'

/**
 * The files of one project, as the page reads and changes them. Changes run one after another and name the revision
 * that this page saw last, so that nobody's work is overwritten unseen. A client made before a change of account or
 * project refuses to go on: make a new one, it costs nothing.
 *
 * Failures carry the `status` of the reply and a `code`: "ENOENT" for 404, "EEXIST" for 409, else "EIO".
 */
export type WorkspaceFileClient = {
  /** The whole project; the folder is for callers' use with other clients. */
  list(folder?: string, signal?: AbortSignal): Promise<WorkspaceFileList>
  stat(path: string, signal?: AbortSignal): Promise<WorkspaceFileStat>
  /** Reads a file's bytes; also takes outside addresses, such as `blob:` and `https:`. */
  read(path: string, signal?: AbortSignal): Promise<Blob>
  /** With a limit, only that many bytes are read. */
  readText(path: string, byteLimit?: number, signal?: AbortSignal): Promise<string>
  readTextSnapshot(path: string, signal?: AbortSignal): Promise<{ text: string; revision: string }>
  readBytesSnapshot(path: string, signal?: AbortSignal): Promise<{ bytes: ArrayBuffer; revision: string }>
  readJson(path: string, signal?: AbortSignal): Promise<unknown>
  /** Reads a canvas; null when it still has the revision that the caller knows. */
  readSnapshot(path: string, known?: string, signal?: AbortSignal): Promise<CanvasSnapshot | null>
  readImageSize(path: string, signal?: AbortSignal): Promise<{ width: number; height: number }>

  /** The name to show for a file. `watchName` calls back when it may have changed. */
  fileName(path: string, mime?: string): string
  watchName(path: string, changed: () => void): () => void
  renameDisplayName(
    path: string,
    displayName: string,
    seen: { revision: string; nameRevision: string },
    signal?: AbortSignal,
  ): Promise<FileNames & { path: string; revision: string }>

  /** The address for media elements. It changes with the file's content; `watchUrl` calls back then. */
  url(path: string): string
  watchUrl(path: string, changed: () => void): () => void
  acquireUrl(path: string): AcquiredUrl
  acquirePreviewUrl(path: string, mime?: string, size?: number): AcquiredUrl

  /** Bytes report their progress, in percent. `exclusive` refuses to overwrite. */
  write(
    path: string,
    data: string | Blob,
    exclusive?: boolean,
    signal?: AbortSignal,
    onProgress?: (percent: number) => void,
    names?: Pick<FileNames, 'originalName' | 'displayName'>,
  ): Promise<WrittenFile>
  /** Gives the new revision. The one presented is null where there must be no file yet. */
  writeText(path: string, text: string, revision: string | null): Promise<string>
  writeJson(path: string, value: unknown, exclusive?: boolean): Promise<WrittenFile>
  /** Fails when the folder exists. */
  mkdir(path: string, signal?: AbortSignal): Promise<void>
  /** `base` is the canvas that the page started from, at `revision`. Others' changes since then are joined in. */
  saveCanvas(
    path: string,
    canvas: CanvasDocument,
    base: CanvasDocument,
    revision: string | null,
  ): Promise<SavedCanvas>

  /** `sourceEntries`: the folder's files as the user saw them when choosing; read anew when absent. */
  rename(path: string, target: string, signal?: AbortSignal, sourceEntries?: PathRevision[]): Promise<void>
  copy(path: string, target: string, signal?: AbortSignal, options?: CopyOptions): Promise<true>
  /** Up to 100 plain files, all or none. */
  copyBatch(copies: (PathRevision & { target: string })[], signal?: AbortSignal): Promise<void>
  /** What the user deletes: it goes to the system's trash. `recursive: false` refuses a folder with contents. */
  trash: RemoveFile
  /** What the app itself has made and nobody needs: no copy is kept. */
  discard: RemoveFile
  /** What an agent or a plug-in removes: the app keeps a copy for 30 days. */
  remove: RemoveFile
  /** Before an agent writes over a file: the app keeps a copy as of what is removed. */
  keep(path: string, signal?: AbortSignal): Promise<void>
  /** Moves a canvas and its asset folders to the trash together. */
  removeCanvas(path: string, removal: CanvasRemoval, signal?: AbortSignal): Promise<void>
}

type RemoveFile = (
  path: string,
  recursive?: boolean,
  signal?: AbortSignal,
  sourceEntries?: PathRevision[],
) => Promise<void>

export type PathRevision = { path: string; revision: string }

/** What the asset library calls a file. */
export type FileNames = { displayName?: string; originalName?: string; nameRevision?: string }

export type WorkspaceFileEntry = FileNames & {
  path: string
  /** The name to show. */
  name: string
  type: 'file' | 'directory'
  /** New at every write of the content. */
  revision: string
  mime: string
  size: number
  updatedAt?: string
  tags?: string[]
  tagRevision?: string
}

export type WorkspaceFileList = {
  /** The directory key of the client. */
  directory: string
  entries: WorkspaceFileEntry[]
  /** Changes whenever a file of the project does. */
  filesRevision: string
  /** Plug-ins look at it before they call `removeCanvas`. */
  guardedCanvasRemove: true
}

export type WorkspaceFileStat = FileNames & PathRevision & { size: number; mime: string }
export type CanvasSnapshot = { canvas: CanvasDocument; revision: string }
/** `merged`: others' changes are in the canvas now. */
export type SavedCanvas = CanvasSnapshot & { merged: boolean }
export type WrittenFile = FileNames & { revision: string }
export type AcquiredUrl = { url: Promise<string>; release(): void }

export type CopyOptions = {
  /** The copied canvases with ids of their own. */
  canvasCopies?: { path: string; revision: string; canvas: CanvasDocument }[]
  sourceEntries?: PathRevision[]
  revision?: string
  displayName?: string
}

export type CanvasRemoval = {
  /** Asset folders that go with the canvas. */
  directories: string[]
  /** Of the file list from which they were chosen. */
  filesRevision: string
  revision: string | null
  recursive?: boolean
  sourceEntries?: PathRevision[]
}
