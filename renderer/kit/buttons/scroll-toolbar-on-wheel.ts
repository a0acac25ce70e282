const LINE = 16

/** Scrolls an overflowing toolbar sideways by any wheel, and keeps that wheel from what lies beneath. */
export function scrollToolbarOnWheel(event: WheelEvent) {
  if (event.ctrlKey || event.metaKey || !(event.target instanceof Element)) return
  const bar = event.target.closest('[role=toolbar], [data-toolbar-scroll]')
  if (!bar || bar.scrollWidth <= bar.clientWidth + 1) return
  const { deltaX, deltaY, deltaMode } = event
  const unit = [1, LINE, bar.clientWidth][deltaMode]!
  const downwards = getComputedStyle(bar).direction === 'rtl' ? -deltaY : deltaY
  bar.scrollLeft += unit * (Math.abs(deltaX) > Math.abs(deltaY) ? deltaX : downwards)
  event.preventDefault()
  event.stopPropagation()
}
