const TEXT_ENTRY =
  'input, textarea, select, [contenteditable]:not([contenteditable=false]), [role=textbox], [role=slider]'
const CONTROL = 'button, a[href], [role=button], [role=dialog], #agentPanel'

/** Whether a key or clipboard event is for the canvas itself, and not for a text field or a button on it. */
export function isAimedAtCanvas({ target, defaultPrevented }: Event, canvas: HTMLElement | null) {
  if (defaultPrevented || !(target instanceof Element)) return false
  const inside = target === document.body || target === document.documentElement || canvas?.contains(target)
  return Boolean(inside) && !target.closest(`${TEXT_ENTRY}, ${CONTROL}`)
}
