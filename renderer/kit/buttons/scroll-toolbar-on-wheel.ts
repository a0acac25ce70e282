const LINE = 16

/** Scrolls an overflowing row sideways by any wheel, and keeps that wheel from what lies beneath. */
export function scrollToolbarOnWheel(event: WheelEvent) {
  const bar = event.currentTarget as HTMLElement
  if (event.ctrlKey || event.metaKey || bar.scrollWidth <= bar.clientWidth + 1) return
  const { deltaX, deltaY, deltaMode } = event
  const unit = [1, LINE, bar.clientWidth][deltaMode]!
  const downwards = getComputedStyle(bar).direction === 'rtl' ? -deltaY : deltaY
  bar.scrollLeft += unit * (Math.abs(deltaX) > Math.abs(deltaY) ? deltaX : downwards)
  event.preventDefault()
  event.stopPropagation()
}
