type Box = { left: number; right: number; top: number; bottom: number; width: number }
type Size = { width: number; height: number }

/** Where a select's list goes: as wide as its button, below it, or above where that has more room. */
export function placeListbox(button: Box, viewport: Size, leastWidth: number) {
  const width = Math.min(Math.max(button.width, leastWidth), viewport.width - 24)
  const below = viewport.height - button.bottom - 18
  const above = button.top - 18
  const upwards = below < 240 && above > below
  return {
    width,
    left: Math.max(12, Math.min(button.left, viewport.width - width - 12)),
    maxHeight: Math.max(0, Math.min(360, upwards ? above : below)),
    ...(upwards ? { bottom: viewport.height - button.top + 6 } : { top: button.bottom + 6 }),
  }
}

/** An element that opened the menu, or the point of a click. */
export type MenuAnchor = { rect: Box } | { x: number; y: number }

/** Where a menu goes, clear of the window's edges, its title bar and the rail on the starting side. */
export function placeMenu(anchor: MenuAnchor, menu: Size, viewport: Size, rtl: boolean) {
  const rect = 'rect' in anchor ? anchor.rect : undefined
  const x = 'rect' in anchor ? anchor.rect.right - menu.width : anchor.x
  const below = 'rect' in anchor ? anchor.rect.bottom + 6 : anchor.y
  const above = (rect ? rect.top - 6 : viewport.height - 12) - menu.height
  const [start, end] = rtl ? [12, 64] : [64, 12]
  return {
    left: Math.max(start, Math.min(x, viewport.width - menu.width - end)),
    top: Math.max(56, below + menu.height > viewport.height - 12 ? above : below),
  }
}
