import type { JsonRecord } from '#contracts/json'

/** A canvas as its project file holds it. Keys that are not named here are kept as they are. */
export type CanvasDocument = {
  quorvexCanvas: true
  schemaVersion?: 1
  nodes: CanvasNode[]
  edges: CanvasEdge[]
  viewport: CanvasViewport
  [key: string]: unknown
}

export type CanvasNode = {
  id: string
  type?: string
  /** Relative to the parent when there is one. */
  position: CanvasPoint
  /** The group that the node lies in. */
  parentNode?: string | null
  data?: JsonRecord
  [key: string]: unknown
}

export type CanvasEdge = { id: string; source: string; target: string; [key: string]: unknown }
export type CanvasPoint = { x: number; y: number }
export type CanvasViewport = CanvasPoint & { zoom: number }
