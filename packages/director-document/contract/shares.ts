import { z } from 'zod'

export const SHARE_HOURS = 168

export const shareVisibilitySchema = z.enum(['private', 'public'])
export type ShareVisibility = z.infer<typeof shareVisibilitySchema>

export type NewDirectorShare = {
  token: string
  /** Of the document, and of the list of registered files, when the link was made. */
  revision: string
  assetRevision: string
  visibility: ShareVisibility
  expiresAt: string
}

/** `model` is the document, unchecked; it names its imported models by id, never by path. */
export type DirectorShare = NewDirectorShare & {
  nodeId: string
  projectId: string
  createdAt: string
  model: unknown
}
