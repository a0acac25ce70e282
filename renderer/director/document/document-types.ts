import type { SnapshotRequest } from '#director-document/camera/tracking'
import type { DirectorCommand } from '#director-document/contract/commands'
import type { CameraAnchor, CameraView } from '#director-document/schema/camera'
import type { DirectorDocument } from '#director-document/schema/document'
import type { DirectorScene } from '#director-document/schema/scene'
import type { StageRecord } from '#director-document/schema/stage'
import type { WorkspaceFileClient } from '#renderer/files'

/** What the canvas stores of a stage. The document itself lies in the node's folder. */
export type DirectorNodeData = StageRecord & {
  modelPath?: string
  /** The whole document, in a copy that has not yet written its own file. */
  modelSnapshot?: unknown
  anchors?: CameraAnchor[]
  /** Empty for the base scene. */
  selectedPlanId?: string
  /** The one that was selected before the base scene. */
  lastPlanId?: string
  aiMode?: unknown
  /** What is being written to the assistant, as text and with its tags, and its model. */
  prompt?: string
  promptModel?: unknown
  model?: string
  directorActivity?: unknown
  projectTitle?: string
}

export type DirectorDocumentOptions = {
  nodeId: string
  /** Reactive; read and written in place. */
  data: DirectorNodeData
  files: () => WorkspaceFileClient
  isDisposed: () => boolean
  /** Asked only when an object is deleted that a camera is bound to. */
  resolveViews(scene: DirectorScene, requests: SnapshotRequest[], signal?: AbortSignal): Promise<CameraView[]>
  /** Makes a copied node's files its own, before its document is first written. */
  adoptCopy?(document: DirectorDocument): Promise<DirectorDocument>
}

/** Gets a copy of the document, and gives the new one. */
export type Mutator = (document: DirectorDocument) => DirectorDocument

export type HistoryDirection = 'undo' | 'redo'

export type CommitOptions = {
  anchors?: CameraAnchor[]
  /** Laid over the present stage; in a step of history, all of it. */
  stage?: StageRecord
  history?: HistoryDirection
  selectedPlanId?: string
  command?: Partial<Pick<DirectorCommand, 'actor' | 'kind' | 'payload'>>
  /** May refuse by throwing. */
  validate?(next: DirectorDocument, previous: DirectorDocument): unknown
  beforeWrite?(): void
  signal?: AbortSignal
}

/** A state that undo or redo can return to. */
export type DirectorSnapshot = {
  document: DirectorDocument
  selectedPlanId: string
  anchors: CameraAnchor[]
  stage: StageRecord
}
