const WRITTEN = 'input, textarea, [contenteditable]:not([contenteditable=false])'

/** Select-all is for what one writes in: elsewhere the browser would mark every label of the interface. */
export function keepSelectAllToFields() {
  let asked: KeyboardEvent | undefined
  // the keys stay free for whoever has a use for them, as the canvas has
  window.addEventListener('keydown', event => (asked = event), { capture: true })
  window.addEventListener('pointerdown', () => (asked = undefined), { capture: true })
  document.addEventListener('selectstart', event => {
    const all = asked?.code === 'KeyA' && (asked.ctrlKey || asked.metaKey)
    if (all && !document.activeElement?.closest(WRITTEN)) event.preventDefault()
  })
}
