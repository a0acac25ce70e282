import { flip, offset, shift, size, type Middleware, type Placement } from '@floating-ui/vue'

/** What a popup stands at: the element that opened it, a box such as a line of text, or the point of a click. */
export type PopupAnchor =
  Element | { rect: Pick<DOMRect, 'left' | 'right' | 'top' | 'bottom'> } | { x: number; y: number }

/** The free height above and below the anchor, and the popup's own. */
type Room = { above: number; below: number; height: number }

export type PopupRules = {
  /** Which of its sides lines up with the anchor's. */
  align: 'start' | 'end'
  gap: number
  /** It opens to the side instead, onward in the direction of reading if it fits there. */
  beside?: boolean
  /** It keeps clear of the window's title bar, and of the studio's rail. */
  clear?: { titleBar?: boolean; rail?: boolean }
  upwards: (room: Room) => boolean
  /** Its greatest height in the room of its side. Without one, it is pushed into the window. */
  maxHeight?: (room: number, textSize: number) => number
  width?: (anchorWidth: number, textSize: number) => number
}

/** What a popup has around it. */
export type PopupPage = {
  rtl: boolean
  /** 1 for text of the usual size; lengths are given for that. */
  textSize: number
  /** How far down the title bar reaches. */
  titleBar: number
}

const EDGE = 12
const RAIL = 64
const BELOW_TITLE_BAR = 8
const onPage = { titleBar: true, rail: true }

/** Where each kind of popup opens. */
export const popupRules = {
  /** Below its button, or above where it doesn't fit. */
  menu: {
    align: 'end',
    gap: 6,
    clear: onPage,
    upwards: ({ below, height }) => height > below,
  },
  contextMenu: { align: 'start', gap: 0, clear: onPage, upwards: () => false },
  submenu: {
    align: 'start',
    gap: 8,
    beside: true,
    clear: onPage,
    upwards: () => false,
  },
  /** As wide as its select; below it, unless there is little room and more above. */
  list: (leastWidth: number): PopupRules => ({
    align: 'start',
    gap: 6,
    upwards: ({ above, below }) => below < 240 && above > below,
    maxHeight: (room, textSize) => Math.max(0, Math.min(360 * textSize, room)),
    width: (anchorWidth, textSize) => Math.max(anchorWidth, leastWidth * textSize),
  }),
  /** Below the line that is being written, or above it where only that has room. */
  suggestions: {
    align: 'start',
    gap: 6,
    upwards: ({ above, below, height }) => height > below && height <= above,
  },
  /** On the side of its button that has more room, and as high as fits there. */
  panel: (width: number): PopupRules => ({
    align: 'start',
    gap: 8,
    clear: { titleBar: true },
    upwards: ({ above, below }) => above >= below,
    maxHeight: (room, textSize) => Math.max(160, Math.min(600 * textSize, room)),
    width: (_, textSize) => width * textSize,
  }),
} satisfies Record<string, PopupRules | ((pixels: number) => PopupRules)>

/** The rules as the positioning library takes them. */
export function popupPlacement(rules: PopupRules, { rtl, textSize, titleBar }: PopupPage) {
  const { align, gap, clear, maxHeight, width } = rules
  const start = clear?.rail ? RAIL : EDGE
  const padding = {
    top: clear?.titleBar ? titleBar + BELOW_TITLE_BAR : EDGE,
    bottom: EDGE,
    left: rtl ? EDGE : start,
    right: rtl ? start : EDGE,
  }
  if (rules.beside) {
    const placement: Placement = `${rtl ? 'left' : 'right'}-${align}`
    return { placement, middleware: [offset(gap), flip({ padding }), shift({ padding, crossAxis: true })] }
  }
  const chooseSide: Middleware = {
    name: 'chooseSide',
    async fn(state) {
      const { top, bottom } = await state.platform.detectOverflow(state, {
        elementContext: 'reference',
        // the room is the popup's, not that of a scrolling bar around its button
        altBoundary: true,
        padding,
      })
      const room = { above: -top - gap, below: -bottom - gap, height: state.rects.floating.height }
      const placement: Placement = `${rules.upwards(room) ? 'top' : 'bottom'}-${align}`
      return placement === state.placement ? {} : { reset: { placement } }
    },
  }
  const fit = size({
    padding,
    apply({ elements: { floating }, rects, availableHeight, availableWidth }) {
      if (width)
        floating.style.width = `${Math.min(width(rects.reference.width, textSize), availableWidth)}px`
      if (maxHeight) floating.style.maxHeight = `${maxHeight(availableHeight, textSize)}px`
    },
  })
  return {
    placement: `bottom-${align}` as Placement,
    middleware: [offset(gap), chooseSide, shift({ padding, crossAxis: !maxHeight }), fit],
  }
}

export function anchorBox(anchor: PopupAnchor) {
  if ('getBoundingClientRect' in anchor) return anchor.getBoundingClientRect()
  const { left, right, top, bottom } =
    'rect' in anchor ? anchor.rect : { left: anchor.x, right: anchor.x, top: anchor.y, bottom: anchor.y }
  return { x: left, y: top, left, right, top, bottom, width: right - left, height: bottom - top }
}
