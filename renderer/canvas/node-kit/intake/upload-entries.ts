import { reactive } from 'vue'

/** A file on its way into a node. */
export type UploadEntry = {
  id: string
  /** The file's, as the user knows it. */
  name: string
  /** "pending" waits for the node's body, which does the work. */
  status: 'pending' | 'uploading' | 'done' | 'error'
  percent: number
  file: File
  mimeType: string
  /** Why it failed. */
  message?: string
  /** Where it is written to, also by a second try. */
  path?: string
  /** Where the file is, once it is stored; the node may still have refused it. */
  saved?: { path: string; revision: string; directory: string }
}

/** How long a finished one is still shown. */
const DONE_MS = 2000

/** By node. The page has one table: whoever gives a node a file only makes an entry here. */
const entries = reactive(new Map<string, UploadEntry>())

export const getUploadProgress = (nodeId: string) => entries.get(nodeId)

export const isUploading = (nodeId: string) =>
  ['pending', 'uploading'].includes(entries.get(nodeId)?.status ?? '')

/** Gives a node a file; the node's body takes it from here, at once or as soon as it exists. */
export function beginUploadProgress(id: string, file: File, mimeType = file.type) {
  const { name, lastModified } = file
  const typed = file.type === mimeType ? file : new File([file], name, { type: mimeType, lastModified })
  entries.set(id, { id, name, status: 'pending', percent: 0, file: typed, mimeType })
}

export function setUploadPercent(entry: UploadEntry, percent: number) {
  if (entry.status === 'done' || entry.status === 'error') return
  entry.status = 'uploading'
  entry.percent = Math.min(100, Math.max(0, Math.round(percent)))
}

export function finishUploadProgress(entry: UploadEntry) {
  Object.assign(entry, { status: 'done', percent: 100 })
  setTimeout(() => entries.get(entry.id) === entry && entries.delete(entry.id), DONE_MS)
}

export const failUploadProgress = (entry: UploadEntry, message: string) =>
  void Object.assign(entry, { status: 'error', message })

export function retryUploadProgress(nodeId: string) {
  const entry = entries.get(nodeId)
  if (entry) Object.assign(entry, { status: 'pending', percent: 0, message: undefined })
}

export const removeUploadProgress = (nodeId: string) => void entries.delete(nodeId)
