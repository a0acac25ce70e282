import type { CanvasPoint } from '#creative-core/canvas-document'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import type { CanvasHistory } from '#renderer/canvas/core/history/use-canvas-history'
import type { NodePort } from '#renderer/canvas/core/ports/typed-values'
import type { SavableOutput } from '#renderer/canvas/core/services/canvas-services'
import type { PathRevision } from '#renderer/files'
import type { CanvasShortcutId } from '#renderer/shortcuts'

/** What can be done to an open canvas. Menus, buttons, shortcuts and agents all read the one list of these. */
export type CanvasCommand = {
  /** Where the user can bind keys to it, the shortcut's id. */
  id: CanvasShortcutId | (string & {})
  /** A translation key. */
  label: string
  /** Absent: always. */
  applies?: (canvas: OpenCanvas) => boolean
  run: (canvas: OpenCanvas) => unknown
  /** It doesn't start while another of its sort is at work. */
  alone?: true
  /** What it is called while it is at work. A translation key. */
  busyLabel?: string
  /** Its keys also count while a button on the canvas has the focus: before a panel hears them, or if none wants them. */
  fromButtons?: 'first' | 'last'
  /** Told when it fails without words of its own. A translation key. */
  failed?: string
}

/** The canvas in front, as commands see it. */
export type OpenCanvas = {
  /** The project's path of the canvas file; empty while none is open. */
  id: () => string
  /** The directory key of its project. */
  directory: () => string
  graph: CanvasGraph
  history: CanvasHistory
  signal: () => AbortSignal
  settings: ViewSettings
  /** Where the user points, or else the middle of the view, on the canvas itself. */
  pointer: () => CanvasPoint
  /** Puts there what the system's clipboard holds: nodes, files or text. */
  paste: (at: CanvasPoint) => Promise<unknown>
  /** Asks for a name, and makes a character of these nodes' pictures. */
  saveAsCharacter: (nodes: readonly GraphNode[]) => void
}

/** How this view shows its canvas; nothing of it is saved. Commands change it, and what is on the screen follows. */
export type ViewSettings = {
  snapToGrid: boolean
  showEdges: boolean
  showMap: boolean
  /** What the panel at the side shows. */
  sidePanel: 'none' | 'nodes' | 'assets'
  showCharacters: boolean
  /** What the asset library asks a name and a folder for. */
  savedAsset?: SavedAsset
  tool: 'move' | 'hand'
  menu: CanvasMenu | undefined
  /** While scissors show on a wire, the keys that delete are for it. */
  cutWire?: () => void
  /** The id of the change to many nodes that is under way. */
  busyWith?: string
  /** What the last arrangement of the whole canvas moved, while the user can take it back by itself. */
  arranged?: { id: string; before: CanvasPoint; after: CanvasPoint }[]
  /** What a panel beside the canvas takes of its width, in pixels. */
  sideWidth: number
}

/** What a node holds, or a file of the project. */
export type SavedAsset = { name: string; outputs: readonly SavableOutput[] } | PathRevision

/** The open menu: what can be done here, to one node or to all that are selected, or which node to add. */
export type CanvasMenu = {
  page: 'actions' | 'node' | 'selection' | 'arrange' | 'nodes'
  /** The user has come to this page from another. */
  turned?: boolean
  /** On the screen. */
  at: CanvasPoint
  /** On the canvas, where a new node goes, or as near as it is free; under the menu if absent. */
  place?: CanvasPoint
  /** The port from which a wire was drawn into the void: a new node joins it. */
  wire?: { nodeId: string; port: NodePort }
  /** Nodes that all lead into a new one. */
  sources?: string[]
}
