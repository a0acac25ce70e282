import type { Box, Size } from '#renderer/canvas/core/graph/box'

export type ButtonPlace = { left: number; top: number }

/** The page, and the canvas's controls within it. */
export type ButtonRoom = { page: Size; controls?: Box }

const SIZE = 28
const MARGIN = 8
const BESIDE_CONTROLS = 10

/** As near to where the user put it as it can be: inside the page, and off the controls. */
export function clampButton(wanted: ButtonPlace, { page, controls }: ButtonRoom): ButtonPlace {
  const within = (at: number, extent: number) => Math.max(MARGIN, Math.min(at, extent - SIZE - MARGIN))
  const [left, top] = [within(wanted.left, page.width), within(wanted.top, page.height)]
  if (!controls) return { left, top }
  const meets = (at: number, start: number, extent: number) =>
    at + SIZE > start - MARGIN && at < start + extent + MARGIN
  if (!meets(left, controls.x, controls.width) || !meets(top, controls.y, controls.height))
    return { left, top }
  const [above, beside] = [controls.y - SIZE - MARGIN, controls.x + controls.width + MARGIN]
  if (above >= MARGIN) return { left, top: above }
  return { left: beside === within(beside, page.width) ? beside : left, top }
}

/** Beside the controls, towards the middle of the page; nothing where it doesn't fit. */
export function dockedButton({ page, controls }: ButtonRoom, rtl: boolean): ButtonPlace | undefined {
  if (!controls) return undefined
  const left = rtl ? controls.x - BESIDE_CONTROLS - SIZE : controls.x + controls.width + BESIDE_CONTROLS
  const fits = left >= MARGIN && left + SIZE + MARGIN <= page.width
  return fits ? { left, top: controls.y + (controls.height - SIZE) / 2 } : undefined
}
