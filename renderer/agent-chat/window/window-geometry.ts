/**
 * Where the window may be. `height` ends above the canvas's controls, `fullHeight` at the page's end. The window begins
 * and docks on the side where lines end: on the right, or on the left where the page reads from right to left.
 */
export type Room = { top: number; width: number; height: number; fullHeight: number; rtl?: boolean }

/** `width` and `height` are what the user wants; a small room shows less, and a larger one gives it back. */
export type WindowPlace = {
  room: Room
  docked: boolean
  left: number
  top: number
  width: number
  height: number
}

export type Edge = 'left' | 'right' | 'bottom'

export const LEAST = { left: 320, right: 320, bottom: 240 }
/** Free around the docked window. */
const STRIP = 4

const marginOf = ({ width, height }: Room) => Math.min(16, width / 2, height / 2)

/** In the top corner that the canvas's own bars leave free. */
export const firstPlace = (room: Room) =>
  placeWindow({ room, docked: false, left: 0, top: 0, width: 400, height: 640 }, room.rtl ? 0 : Infinity, 0)

/** Where the window is drawn. */
export function windowBox({ room, docked, left, top, ...wanted }: WindowPlace) {
  const around = 2 * marginOf(room)
  const width = Math.min(wanted.width, docked ? room.width : room.width - around)
  return docked
    ? {
        left: room.rtl ? STRIP : room.width - width - STRIP,
        top: room.top + STRIP,
        width,
        height: Math.max(0, room.fullHeight - 2 * STRIP),
      }
    : { left, top, width, height: Math.min(wanted.height, room.height - around) }
}

/** Puts the floating window as near to a point as it can be. */
export function placeWindow(place: WindowPlace, x = place.left, y = place.top): WindowPlace {
  const { room } = place
  const margin = marginOf(room)
  const { width, height } = windowBox({ ...place, docked: false })
  return {
    ...place,
    left: Math.max(margin, Math.min(x, room.width - margin - width)),
    top: Math.max(room.top + margin, Math.min(y, room.top + room.height - margin - height)),
  }
}

/** How large the window gets when this edge is pulled as far as it goes. */
export function largestSize(place: WindowPlace, edge: Edge) {
  const { room, docked, left, top } = place
  const margin = marginOf(room)
  if (docked && edge !== 'bottom') return room.width
  if (edge === 'left') return left + windowBox(place).width - margin
  return Math.max(0, edge === 'right' ? room.width - margin - left : room.top + room.height - margin - top)
}

/** Moves one edge until the window is as wide or as high as wanted, if it can be; the opposite edge stays. */
export function moveEdge(place: WindowPlace, edge: Edge, wanted: number): WindowPlace {
  const { width } = windowBox(place)
  const size = Math.min(largestSize(place, edge), Math.max(LEAST[edge], wanted))
  if (edge === 'bottom') return { ...place, height: size }
  return placeWindow({ ...place, width: size }, edge === 'left' ? place.left + width - size : place.left)
}

/** In another room it keeps its distance from the side where it began, which a change of language mirrors. */
export function inRoom(place: WindowPlace, room: Room) {
  const widthIn = (room: Room) => windowBox({ ...place, docked: false, room }).width
  const gap = place.room.rtl ? place.left : place.room.width - place.left - widthIn(place.room)
  return placeWindow({ ...place, room }, room.rtl ? gap : room.width - gap - widthIn(room))
}

/** How much of that side of the page the floating window hides; nothing where it stands further in. */
export function coverOf(place: WindowPlace) {
  const { room, docked, left } = place
  const hidden = room.rtl ? left + windowBox(place).width : room.width - left
  return !docked && hidden < room.width / 2 ? Math.round(hidden) : 0
}
