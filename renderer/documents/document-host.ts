import type { PathRevision } from '#renderer/files'

/** What the canvases of the project do for its documents. */
export type DocumentHost = {
  /**
   * The nodes of a canvas file that have a text, by name. `file` is where they keep it, if they have one. With the
   * file's revision, it isn't read again for as long as that stays.
   */
  listTextNodes(
    canvasPath: string,
    signal: AbortSignal,
    revision?: string,
  ): Promise<{ nodeId: string; label: string; file?: string }[]>
  /** What the films of a canvas's nodes are called, by node. */
  listFilmTitles(
    canvasPath: string,
    signal: AbortSignal,
    revision?: string,
  ): Promise<ReadonlyMap<string, string>>
  readNode(node: NodeAddress): Promise<NodeDocument>
  /** From its file. Refuses when the node holds unsaved text that is none of the `known` ones. */
  reloadNode(
    node: NodeAddress,
    handleId: string,
    known: string[],
    signal?: AbortSignal,
  ): Promise<NodeDocument>
  /** Refuses with 409 when the node's text is no longer `baseText`. */
  saveNode(node: NodeAddress, handleId: string, text: string, baseText: string): Promise<void>
  deleteNode(node: NodeAddress, signal: AbortSignal): Promise<void>
  /** Shows the node itself in an element, until the answer is called. */
  mountNode(node: NodeAddress, element: HTMLElement): Promise<() => void>
  /** Tells at once, and at every change. */
  observeNode(node: NodeAddress, listener: (state: NodeState) => void): Promise<NodeObserver>
  /** Calls `coordinateWorkspaceFiles` back around the change. */
  mutateFiles(mutation: FileMutation, signal: AbortSignal): Promise<void>
  /** Resolves once no agent can write over a document that is open by now. */
  holdFiles(): Promise<void>
  copyFiles(path: string, target: string, signal?: AbortSignal, seen?: readonly PathRevision[]): Promise<void>
  /** Offers `quorvexNodeHost` to the scripts of viewers. */
  loadNodeHost(): Promise<unknown>
  /** A file has new content: a node may keep its text there. */
  fileWritten(path: string): void
}

export type NodeAddress = { canvasPath: string; nodeId: string }
export type NodeDocument = {
  label: string
  /** `path` is the file that holds the text, if there is one. */
  outputs: { id: string; label: string; text: string; path?: string }[]
}
export type NodeState = {
  dirty: boolean
  error: string
  deleted: boolean
  /** Of a node that has only one: whoever changes it elsewhere, the document follows. */
  text?: string
  /** Why it can't be changed now. */
  readOnly?: string
}
export type NodeObserver = {
  release(): void
  /** `toRead`: somebody else wants to read it, and the user goes on writing. */
  flushSave(toRead?: boolean): Promise<void>
}

export type FileMutation = {
  path: string
  /** Absent: it goes to the system's trash. */
  target?: string
  /** False refuses to remove a folder with contents. */
  recursive?: boolean
  /** The path and all below it as the user saw them; what has changed since is refused. Read anew when absent. */
  sourceEntries?: PathRevision[]
}
