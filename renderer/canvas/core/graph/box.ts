import type { CanvasPoint } from '#creative-core/canvas-document'

export type Size = { width: number; height: number }
export type Box = CanvasPoint & Size
