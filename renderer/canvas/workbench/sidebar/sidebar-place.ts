import { parseJson, recordOf } from '#contracts/json'
import type { Box, Size } from '#renderer/canvas/core/graph/box'

/** How the user has the sidebar of a canvas. `x` counts from the side where reading begins. */
export type SidebarPlace = Box & { docked: boolean; tab: 'canvas' | 'assets'; view: 'list' | 'grid' }

/** The canvas, and how much of its edges rail, canvas list and controls take. */
export type Room = Size & { start: number; top: number; bottom: number }

const LEAST = { width: 240, height: 320 }
const WIDEST = 480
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
    width: within(LEAST.width, WIDEST, number('width', 320)),
    height: Math.max(LEAST.height, number('height', 640)),
    x: number('x', 16),
    y: number('y', 64),
  }
}

/** Where the sidebar stands now. A smaller window doesn't change what the user chose for a larger one. */
export function fitSidebar(place: Box, room: Room): Box {
  const width = Math.min(place.width, Math.max(LEAST.width, room.width - room.start - END))
  const height = Math.min(place.height, Math.max(240, room.height - room.top - room.bottom))
  return {
    width,
    height,
    x: Math.max(room.start, Math.min(place.x, room.width - width - END)),
    y: Math.max(room.top, Math.min(place.y, room.height - height - room.bottom)),
  }
}

/** The size that the user drags it to; it stays in the room. */
export function resizeSidebar(from: Box, by: { x: number; y: number }, room: Room): Size {
  const free = { width: room.width - from.x - END, height: room.height - from.y - room.bottom }
  return {
    width: within(LEAST.width, Math.min(WIDEST, free.width), from.width + by.x),
    height: within(Math.min(LEAST.height, free.height), free.height, from.height + by.y),
  }
}
