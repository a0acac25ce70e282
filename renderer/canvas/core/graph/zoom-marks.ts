import { perCanvas } from './per-canvas.ts'

export type ZoomMarks = {
  /** Names the rule that tells a node's parts the zoom. */
  turn: string
  fromAfar: boolean
}

/** What each node's element bears for the canvas's zoom, so that its parts are styled for it. New ones do at once. */
export const zoomMarksOf = perCanvas('zoomMarks', (): ZoomMarks => ({ turn: '0', fromAfar: false }))

export function markZoom(element: HTMLElement, { turn, fromAfar }: ZoomMarks) {
  element.dataset.zoomTurn = turn
  element.toggleAttribute('data-from-afar', fromAfar)
}
