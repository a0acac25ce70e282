import { onMac } from '#renderer/page'

/** How much a turn of the wheel zooms, by the unit in which browsers measure it: pixels, lines or pages. */
const STEPS = [0.002, 0.05, 1]

export type WheelTurn = Pick<WheelEvent, 'deltaY' | 'deltaMode' | 'ctrlKey'>

/**
 * By what to zoom for a turn of the wheel; nothing where it moves the view instead. A pinch arrives as a turn with a
 * Ctrl that nobody holds. A real Ctrl that isn't the zoom key does nothing: the browser would enlarge the page.
 */
export function wheelZoomFactor(
  { deltaY, deltaMode, ctrlKey }: WheelTurn,
  keys: { zooms: boolean; ctrl: boolean },
  mac = onMac,
) {
  if (ctrlKey && !keys.ctrl) return 2 ** (-deltaY * 0.02)
  if (!keys.zooms) return ctrlKey ? 1 : undefined
  return 2 ** (-deltaY * STEPS[deltaMode]! * (ctrlKey && mac ? 10 : 1))
}
