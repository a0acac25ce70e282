import { matchesShortcut } from '#renderer/shortcuts'

const WRITTEN = 'input, textarea, [contenteditable]:not([contenteditable=false])'

/** Select-all is for what one writes in: elsewhere the browser would mark every label of the interface. */
export function keepSelectAllToFields() {
  let byKey = false
  // the keys stay free for whoever has a use for them, as the canvas has
  const isSelectAll = (event: KeyboardEvent) => matchesShortcut(event, 'Ctrl+KeyA / Meta+KeyA')
  window.addEventListener('keydown', event => (byKey = isSelectAll(event)), { capture: true })
  window.addEventListener('pointerdown', () => (byKey = false), { capture: true })
  document.addEventListener('selectstart', event => {
    if (byKey && !document.activeElement?.closest(WRITTEN)) event.preventDefault()
  })
}
