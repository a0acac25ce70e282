type Size = { width: number; height: number }

const GAP = 8
const EDGE = 12
/** The window's own buttons are there. */
const TOP = 56

/** Where a panel opens: above its button, or below where that has more room; as high as fits there. */
export function placePanel(
  button: Pick<DOMRect, 'left' | 'right' | 'top' | 'bottom'>,
  width: number,
  page: Size,
) {
  const [above, below] = [button.top, page.height - button.bottom]
  const fitting = Math.min(width, page.width - 2 * EDGE)
  const start = document.dir === 'rtl' ? button.right - fitting : button.left
  return {
    width: `${fitting}px`,
    left: `${Math.max(EDGE, Math.min(start, page.width - fitting - EDGE))}px`,
    maxHeight: `${Math.min(600, Math.max(160, Math.max(above - TOP, below - EDGE) - GAP))}px`,
    ...(above >= below ? { bottom: `${below + GAP}px` } : { top: `${button.bottom + GAP}px` }),
  }
}
