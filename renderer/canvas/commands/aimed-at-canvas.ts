const TEXT_ENTRY =
  'input, textarea, select, [contenteditable]:not([contenteditable=false]), [role=textbox], [role=slider]'
const PANEL = '[role=dialog], #agentPanel'
const CONTROL = 'button, a[href], [role=button]'

/**
 * Whether a key or clipboard event is for the canvas itself, and not for a text field or a button on it. With
 * `fromButtons`, those on buttons are as well.
 */
export function isAimedAtCanvas(
  { target, defaultPrevented }: Event,
  canvas: HTMLElement | null,
  fromButtons = false,
) {
  if (defaultPrevented || !(target instanceof Element)) return false
  const inside = target === document.body || target === document.documentElement || canvas?.contains(target)
  return (
    Boolean(inside) &&
    !target.closest(fromButtons ? `${TEXT_ENTRY}, ${PANEL}` : `${TEXT_ENTRY}, ${PANEL}, ${CONTROL}`)
  )
}
