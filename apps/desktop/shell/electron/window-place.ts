import type { WindowBounds } from '#shell/shell'

/** The part of a screen that the system's bars leave. */
export type WorkArea = Required<WindowBounds>

/** As much of a window's top edge has to be seen for a hand to take hold of it. */
const GRIP = { width: 100, height: 30 }

/**
 * Where a window opens that stood at `bounds` last. Its screen may be gone by now: then the system chooses the place,
 * and the window is no larger than the first of the work areas.
 */
export function placeWindow({ width, height, ...place }: WindowBounds, workAreas: WorkArea[]): WindowBounds {
  const { x, y } = place
  if (x !== undefined && y !== undefined) {
    const top = { x, y, width, height: GRIP.height }
    if (
      workAreas.some(
        area => overlap(top, area, 'x', 'width') >= GRIP.width && overlap(top, area, 'y', 'height') > 0,
      )
    )
      return { x, y, width, height }
  }
  const [first] = workAreas
  return first
    ? { width: Math.min(width, first.width), height: Math.min(height, first.height) }
    : { width, height }
}

const overlap = (one: WorkArea, other: WorkArea, start: 'x' | 'y', size: 'width' | 'height') =>
  Math.min(one[start] + one[size], other[start] + other[size]) - Math.max(one[start], other[start])
