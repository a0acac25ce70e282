import { WORKSPACE_FILE_ROUTE } from '#contracts/workspace/workspace-reference'
import { get, post } from './endpoint.ts'

/** The service's website has clips here; its addresses can lie in documents. */
export const VIDEO_CONTENT_ROUTE = '/api/imagine/video-content'

export type PathRevision = { path: string; revision: string }

/** A row of a project's list. */
export type ListedFile = PathRevision & {
  mime: string
  size: number
  updatedAt: string
  displayName?: string
  originalName?: string
  nameRevision?: string
  tags?: string[]
  tagRevision?: string
}

/** One file change as the page asks for it. */
export type WorkspaceMutation = {
  /** keep: a copy goes to the app's trash. */
  operation: 'saveCanvas' | 'write' | 'keep' | 'remove' | 'rename' | 'copy'
  path: string
  project?: string
  /** What the writer last saw at the path; null when it expects nothing there. */
  revision?: string | null
  /** saveCanvas: the canvas that the page started from, and the one to store. */
  base?: unknown
  canvas?: unknown
  /** write */
  content?: string
  encoding?: 'text' | 'base64'
  mime?: string
  /** rename, copy: the new path. */
  target?: string
  /** remove, rename, copy: the folder's files as the page saw them. */
  sourceEntries?: PathRevision[]
  /** remove: false refuses a folder with contents. */
  recursive?: boolean
  /** remove: whether the system's trash is asked for; `discard` keeps no copy at all. */
  trash?: boolean
  discard?: boolean
  /** remove: the asset folders that go with a canvas. */
  canvasCleanup?: { directories: string[]; filesRevision: string }
  /** copy: independent copies of the canvases in the copied tree. */
  canvasCopies?: { path: string; revision: string; canvas: unknown }[]
  /** copy: up to 100 single files at once. */
  copies?: { path: string; target: string; revision: string }[]
  displayName?: string
}

export type MutationReply = {
  revision: string | null
  canvas?: unknown
  /** saveCanvas: another writer's changes were joined in. */
  merged?: boolean
  /** rename, copy: the new rows. */
  entries?: PathRevision[]
}

/** The files of a project. Their contents are read, and streamed to the disk, under the same address. */
export const filesApi = {
  /** `filesRevision` changes whenever a file of the list does. */
  list: get(WORKSPACE_FILE_ROUTE).gives<{ entries: ListedFile[]; filesRevision: string }>(),
  change: post(WORKSPACE_FILE_ROUTE).takes<WorkspaceMutation>().gives<MutationReply>(),
}
