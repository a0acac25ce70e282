import { parseJson, recordOf } from '#contracts/json'
import type { Box, Size } from '#renderer/canvas/core/graph/box'

/** How the user has the sidebar of a canvas. `x` counts from the side where reading begins. */
export type SidebarPlace = Box & { docked: boolean; tab: 'canvas' | 'assets'; view: 'list' | 'grid' }

/** The canvas, and how much of its edges rail, canvas list and controls take. */
export type Room = Size & { start: number; top: number; bottom: number }

export const SIDEBAR_WIDTH = { least: 240, usual: 320, most: 480 }
const LEAST_HEIGHT = 320
/** Beside it, where nothing else stands. */
const END = 16

const within = (least: number, most: number, value: number) => Math.max(least, Math.min(most, value))

/** From what was stored, which may be old or damaged. */
export function readSidebarPlace(text: string | null): SidebarPlace {
  const kept = recordOf(parseJson(text ?? ''))
  const number = (name: string, otherwise: number) =>
    typeof kept[name] === 'number' && Number.isFinite(kept[name]) ? kept[name] : otherwise
  return {
    tab: kept.tab === 'assets' ? 'assets' : 'canvas',
    view: kept.view === 'list' ? 'list' : 'grid',
    docked: kept.docked === true,
    width: within(SIDEBAR_WIDTH.least, SIDEBAR_WIDTH.most, number('width', SIDEBAR_WIDTH.usual)),
    height: Math.max(LEAST_HEIGHT, number('height', 640)),
    x: number('x', 16),
    y: number('y', 64),
  }
}

/** Where the sidebar stands now. A smaller window doesn't change what the user chose for a larger one. */
export function fitSidebar(place: Box, room: Room): Box {
  const width = Math.min(place.width, Math.max(SIDEBAR_WIDTH.least, room.width - room.start - END))
  const height = Math.min(place.height, Math.max(240, room.height - room.top - room.bottom))
  return {
    width,
    height,
    x: Math.max(room.start, Math.min(place.x, room.width - width - END)),
    y: Math.max(room.top, Math.min(place.y, room.height - height - room.bottom)),
  }
}

/** The size that the user wants, as far as there is room for it from where it stands. */
export function resizeSidebar({ x, y }: Box, wanted: Size, room: Room): Size {
  const free = { width: room.width - x - END, height: room.height - y - room.bottom }
  return {
    width: within(SIDEBAR_WIDTH.least, Math.min(SIDEBAR_WIDTH.most, free.width), wanted.width),
    height: within(Math.min(LEAST_HEIGHT, free.height), free.height, wanted.height),
  }
}
