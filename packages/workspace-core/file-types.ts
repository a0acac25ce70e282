import type { Readable } from 'node:stream'
import type { MutationReply, PathRevision, WorkspaceMutation } from '#contracts/api/files'
import type { ReferenceScope } from '#contracts/workspace/workspace-reference'
import type { FileScope } from './file-scope.ts'

/** The largest content that is written from memory; streamed files have their callers' limits. */
export const WORKSPACE_FILE_MAX_BYTES = 200 * 1024 * 1024

/** One file of a project and where its bytes are. */
export type WorkspaceFileEntry = {
  project: string
  path: string
  mime: string
  /** New at every write of the content; null stands for "no file" wherever a writer presents one. */
  revision: string
  updated_at: string
  size: number
  storage: 'disk' | 'blob' | 'db'
  /** SHA-256 of the content, for blob storage. */
  blob?: string
  /** Null for folders, and for an early version's content that still lies in the database. */
  diskPath: string | null
  /** Empty for folders; null until `read` loads them. */
  bytes: Buffer | null
}

export type LoadedWorkspaceFile = WorkspaceFileEntry & { bytes: Buffer }
export type WorkspaceFileStat = Pick<WorkspaceFileEntry, 'path' | 'mime' | 'size' | 'revision' | 'updated_at'>
export type WorkspaceListEntry = Omit<WorkspaceFileStat, 'updated_at'> & { updatedAt: string }
/** `filesRevision` changes whenever a file of the list does. */
export type WorkspaceListSnapshot = { entries: readonly WorkspaceListEntry[]; filesRevision: string }

/** What a file that is new in the project is to be called in the asset library. */
export type AssetNaming = {
  originalName?: string
  displayName?: string
  sourceKind?: string
  generatedName?: { title: string; createdAt: string; operation?: string }
}

export type CommittedFile = { path: string; revision: string; size: number; sha256: string }

export type StreamedWrite = AssetNaming & {
  path: string
  project?: string
  mime: string
  stream: Readable
  revision?: string | null
  /** Replaces whatever is there, without asking for its revision. */
  overwrite?: boolean
  maxBytes?: number
  signal?: AbortSignal
  /** Before anything is changed; a failure stops the write. */
  beforeCommit?(size: number): unknown
  /** In the same transaction as the file's row. */
  onFileCommit?(file: CommittedFile & { mime: string }): unknown
}

type ImportedFile = AssetNaming & {
  path: string
  mime: string
  /** A file on disk. */
  source: string
  /** Nobody changes the source any more, and it goes away afterwards: it needs no copy. */
  spent?: boolean
  revision?: string | null
}

type ImportOptions = {
  project?: string
  signal?: AbortSignal
  maxBytes?: number
  beforeCommit?(path: string): unknown
  onFileCommit?(file: ImportedFile, committed: CommittedFile, created: boolean): unknown
}

/** A row that a change made or replaced. `from` is where a moved or copied file was. */
export type IndexedFile = {
  path: string
  mime: string
  created: boolean
  from?: string
  naming?: AssetNaming
}
export type IndexChange = { kind: 'write' | 'rename' | 'copy'; mutation?: WorkspaceMutation }

/** What the host adds to the store. Filled in after opening, since its other services need the store first. */
export type WorkspaceHooks = {
  /** Fails when the project may not be used. Asked before any work on it. */
  projectAccess?(project: string): unknown
  /** Fails to refuse a change, in its transaction and before anything is done. */
  userMutationGuard?(project: string, change: WorkspaceMutation): unknown
  /**
   * Keeps a copy of what is about to be removed, or overwritten by a tool, outside any transaction. The function it
   * gives takes the copy back when the change then fails.
   */
  beforeRemove?(
    project: string,
    files: RemovedFile[],
    options: { trash: boolean; path: string; assertCurrent?(): Promise<void> },
  ): Promise<void | (() => unknown)>
  /** Follows every new, moved and copied row in the same transaction: names and tags. */
  indexed?(project: string, files: IndexedFile[], change: IndexChange): unknown
  /** Somebody has written a new file, which can be read by now. */
  arrived?(project: string): unknown
  /** Whose addresses count as this project's own. */
  referenceScope?(project: string): ReferenceScope | undefined
  referenceOwner?(): string | undefined
  /** Folders that running generation tasks write into. */
  canvasCleanupReferences?(project: string): string[] | undefined | Promise<string[] | undefined>
  /** The project that holds the text providers' settings, which outlive its other files. */
  providerProject?(): string
  /** In the transaction that removes a project, while its files are still there. */
  beforeProjectRemoval?(project: string): unknown
}

type RemovedFile = { path: string; mime: string }

/** The files of all projects. Where no project is named, the request's own is meant, else "default". */
export type WorkspaceFiles = {
  hooks: WorkspaceHooks
  /** The path as given, when it is one that the caller may reach. */
  path(path: unknown): string
  /** The project that is meant, when the host allows it. */
  scope(project?: string): Promise<FileScope>
  /** Lets `work`, and nothing else, reach the providers' settings file, which holds the user's keys. */
  withProviderStoreAccess<Result>(work: () => Result | Promise<Result>): Promise<Result>
  /** Lets `work`, and nothing else, put files among the plug-ins, whose scripts the page runs. */
  withPluginAccess<Result>(work: () => Result | Promise<Result>): Promise<Result>

  /** Where a file's bytes are, without reading them. */
  locate(path: string, project?: string): Promise<WorkspaceFileEntry>
  read(path: string, project?: string): Promise<LoadedWorkspaceFile>
  stat(path: string, project?: string): Promise<WorkspaceFileStat>
  list(project?: string): Promise<WorkspaceListEntry[]>
  /** What lies at a path, below it or above, whatever the case of its letters. */
  around(path: string, project?: string): Promise<Pick<WorkspaceListEntry, 'path' | 'mime'>[]>
  listSnapshot(project?: string): Promise<WorkspaceListSnapshot>
  /** Files by project id, for projects that have any. */
  fileCounts(): Promise<Map<string, number>>
  isCanvasFile(path: string, project?: string): Promise<boolean>
  copyTo(path: string, destination: string, project?: string): Promise<void>

  /** Writes without asking for a revision: the last writer wins. */
  upsert(path: string, mime: string, bytes: Uint8Array, project?: string): Promise<string>
  writeBytes(file: {
    path: string
    mime: string
    bytes: Uint8Array
    revision?: string | null
    project?: string
  }): Promise<{ revision: string }>
  writeStream(write: StreamedWrite): Promise<Omit<CommittedFile, 'path'>>
  /** Several files from disk; all of them or none. */
  importFiles(files: ImportedFile[], options?: ImportOptions): Promise<CommittedFile[]>
  mutate(mutation: WorkspaceMutation): Promise<MutationReply>

  /** Removes a file or folder without the page's checks and without a copy. */
  removeTree(path: string, project?: string, expected?: PathRevision): Promise<{ removed: number }>
  /** Replaces every file below a folder, whose present files `expected` names. */
  replaceTree(
    prefix: string,
    files: { path: string; mime: string; bytes: Uint8Array }[],
    options?: { expected?: PathRevision[]; project?: string },
  ): Promise<{ files: number }>
  /**
   * Lets no more files into a project that is about to be removed, provided that it still has this `filesRevision`.
   * Gives the function that lets them in again.
   */
  closeProject(project: string, filesRevision: string): Promise<() => void>
  removeProject(
    project: string,
    options?: { preserveDefault?: boolean },
  ): Promise<{ rows: number; bytes: number }>

  /** One transaction for several changes; bytes that they free are removed after it. */
  withDeferredBytes<Result>(work: () => Promise<Result>): Promise<Result>
  /** Removes what crashes and failed clean-ups left on disk: at start and once a day. */
  sweep(): Promise<void>
  /** Bounds what is kept of replaced contents: each change of a canvas leaves a whole copy. */
  sweepReplaced(): Promise<void>
}
