import type { Ref } from 'vue'
import type { JsonRecord } from '#contracts/json'
import type { CleanupCanvas } from '#creative-core/canvas-cleanup'
import type { CanvasPoint } from '#creative-core/canvas-document'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import type { NodeDocuments } from '#renderer/canvas/core/graph/document-views'
import type { CanvasHistory } from '#renderer/canvas/core/history/use-canvas-history'
import type { TypedValue } from '#renderer/canvas/core/ports/typed-values'
import type { FileMutation } from '#renderer/documents'
import type { PathRevision, WorkspaceFileClient } from '#renderer/files'
import type { PendingCanvasInsert } from '#renderer/page'
import type { CanvasToolActionRegistry, VideoActionRegistry } from './node-actions.ts'

/**
 * What the components around a node offer to it, under the text keys by which plug-ins find it too. Each row has one
 * provider, named above its group. Add a row here, provide it there, and ask for it by `useCanvasService`.
 */
export type CanvasServices = ViewServices & HostServices & WorkspaceServices & MountServices

/** From the canvas view: they follow the canvas that the node is on. */
type ViewServices = EditingServices & FileServices & LibraryServices & DocumentServices

type EditingServices = {
  /**
   * Does what agents do, in turn with them; nothing before the canvas is open. A node's function can't wait for a call
   * here: its own call has the turn. Around the views, the service stands for the canvas in front.
   */
  canvas: () => AgentCanvasContext | undefined
  /** Makes one undo step of all that the work changes. */
  batchCanvasHistory: CanvasHistory['batch']
  /** Shows what comes by itself, such as a finished picture. What the user has undone can still be redone. */
  arriveOnCanvas: CanvasHistory['arrive']
  /** Moves others because of the picture that a node has got, as a part of the step that brought it. */
  moveForMedia: CanvasHistory['moveForMedia']
  /** Makes an undo step of a change that the canvas's own records don't show. */
  recordAside: CanvasHistory['recordAside']
  lastCanvasStep: CanvasHistory['lastStep']
  /** Makes undo steps of what the user types in a node's field; they stay above what others do meanwhile. */
  typeOnCanvas: CanvasHistory['type']
  /** For a field whose undo is the canvas's. The user is told if it fails. */
  undoOnCanvas: (direction: 'undo' | 'redo') => Promise<void>
  nextWires: CanvasHistory['nextWires']
  canvasCanAddNode: (type: string) => boolean
  canvasNodeExists: (id: string) => boolean
  /** Aborts when the canvas is loaded anew, switched or closed. Take it when the work begins. */
  canvasOperationSignal: () => AbortSignal
  /** This is the canvas that is shown; others stay open behind it. */
  canvasInFront: Readonly<Ref<boolean>>
  /** The user works on this canvas now: it is in front, and no dialog covers it. */
  canvasUiActive: Readonly<Ref<boolean>>
  /** A node is being dragged, or the view moved: nothing should animate. */
  canvasInteracting: Readonly<Ref<boolean>>
  copyNodeToClipboard: (node: GraphNode, signal?: AbortSignal) => Promise<void>
  /** Whether anything was pasted. Reads the clipboard when no text is given. */
  pasteCanvasClipboard: (at: CanvasPoint, text?: string) => Promise<boolean>
  /** The connection that is being drawn from all selected nodes at once. */
  selectionConnection: Ref<SelectionConnection | undefined>
  /** Who is drawing it. Until they let go, ports show also where connections are hidden. */
  selectionConnectors: Set<unknown>
  canvasToolActions: CanvasToolActionRegistry
  canvasVideoActions: VideoActionRegistry
  /** Builds the bodies of a plug-in's nodes anew. */
  reloadRemoteNode: (type: string) => Promise<void>
  /** The settings of a plug-in's kind. */
  nodeConfig: (type: string) => JsonRecord
}

type FileServices = {
  /** Fails while no project is open. */
  workspaceFiles: () => WorkspaceFileClient
  /** The directory key of the open project; fails while there is none. */
  workspaceDirectory: () => string
  /** A node's files stay when it goes: undo may bring it back. */
  retainNodeFiles: true
  /**
   * Saves the canvas now: a job that was noted in the node's data is then in the file. Await it before the job starts.
   * Only what this node works with has to come to rest first: others may be busy, as with an upload. All do without one.
   */
  persistCanvasTaskBinding: (nodeId?: string) => Promise<void>
  /** Brings what others have stored onto the screen, such as results that the main process has put on the canvas. */
  takeStoredCanvas: () => Promise<void>
  /** Others have changed what was changed here as well: nothing is saved before the user has decided. */
  canvasConflict: Readonly<Ref<boolean>>
}

type LibraryServices = {
  openCanvasAssets: () => void
  openCharacterAssets: () => void
  saveNodeToAssets: (name: string, outputs: readonly SavableOutput[]) => void
  registerCanvasCharacters: (nodes: readonly GraphNode[]) => void
}

type DocumentServices = {
  nodeDocument: NodeDocuments
}

/** From the canvas host, for all open canvases of the project. */
type HostServices = {
  /** A context on an open canvas. */
  resolveCanvasContext: (canvasId: string) => AgentCanvasContext | undefined
  canvasList: Ref<CanvasListEntry[]>
  /** What mentions need of the open canvases. One that is closed has no graph. */
  mentionCanvas: {
    currentCanvasId: () => string
    canvases: () => readonly CanvasListEntry[]
    graphOf: (canvasId: string) => CanvasGraph | undefined
  }
  /** The nodes that a canvas shows or could bring back by undo; none while it is closed. */
  canvasAssetNodes: (canvasId: string) => CleanupCanvas['nodes']
  /** Puts in the revisions that open canvases have written themselves meanwhile. */
  adoptCanvasMutationEntries: (directory: string, entries: readonly PathRevision[]) => PathRevision[]
  /** Moves a file or folder, or removes it where no target is given. */
  mutateWorkspaceFiles: (directory: string, mutation: FileMutation, signal?: AbortSignal) => Promise<void>
}

/** From the workspace app, which holds the canvases and the documents. */
type WorkspaceServices = {
  copyWorkspaceFiles: (
    directory: string,
    path: string,
    target: string,
    signal?: AbortSignal,
    seen?: readonly PathRevision[],
  ) => Promise<void>
  flushCanvasNodeDocuments: (
    directory: string,
    canvasId: string,
    nodeIds: readonly string[],
    signal?: AbortSignal,
  ) => Promise<void>
  coordinateWorkspaceFiles: (
    directory: string,
    mutation: FileMutation,
    run: () => Promise<void>,
    signal?: AbortSignal,
  ) => Promise<void>
  activateCanvasPanel: () => Promise<boolean>
  /** Saves the project, and leaves it. */
  exitWorkspace: () => Promise<void>
}

/** From the mount, which knows the studio around the canvas. */
type MountServices = {
  /** What another page of the studio hands to this project's canvas. */
  pendingCanvasInsert: Readonly<Ref<PendingCanvasInsert | undefined>>
  /** Something from another page of the studio is on a canvas now, and saved. */
  pendingCanvasInsertAck: (id: string, kind: string) => void
}

/** A call of one of the canvas tools of agents. */
export type CanvasToolCall = { name: string; args?: JsonRecord }

/** Runs canvas tools on one canvas, and follows those that lead to another. */
export type AgentCanvasContext = {
  readonly id: string
  call: (call: CanvasToolCall, signal?: AbortSignal) => Promise<unknown>
  /** Another one, which goes its own way from here. */
  fork: () => AgentCanvasContext
  getNodeLabel: (nodeId: string) => string | undefined
}

export type CanvasListEntry = { id: string; name: string }
export type { FileMutation }
export type SavableOutput = { label: string; output: TypedValue; sourcePath?: string }
export type SelectionConnection = {
  /** Nodes and ports under the pointer that would take it. */
  nodeId: string
  portIds: readonly string[]
  status: 'valid' | 'invalid'
}
