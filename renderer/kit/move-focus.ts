/** Moves the focus through a list by arrow keys, Home and End. Tells whether the key was one of those. */
export function moveFocus(event: KeyboardEvent, items: HTMLElement[], along: 'column' | 'row' = 'column') {
  const current = items.indexOf(document.activeElement as HTMLElement)
  const sideways = (event.target as Element).matches(':dir(rtl)')
    ? ['ArrowRight', 'ArrowLeft']
    : ['ArrowLeft', 'ArrowRight']
  const [back, onward] = along === 'row' ? sideways : ['ArrowUp', 'ArrowDown']
  const target = {
    [onward!]: (current + 1) % items.length,
    [back!]: current > 0 ? current - 1 : items.length - 1,
    Home: 0,
    End: items.length - 1,
  }[event.key]
  if (target === undefined) return false
  event.preventDefault()
  items[target]?.focus()
  return true
}

/** In a row or a table of choices, the arrow keys choose. A press of the chosen one may undo the choice, or begin it anew. */
export function chooseByKey(event: KeyboardEvent) {
  const buttons = [...(event.currentTarget as Element).querySelectorAll<HTMLElement>('button:enabled')]
  if (!moveFocus(event, buttons, 'row') && !moveFocus(event, buttons)) return
  const reached = document.activeElement as HTMLElement
  if (!reached.matches('[aria-pressed=true], [aria-selected=true], [aria-haspopup]')) reached.click()
}

/** The item under the pointer gets the focus from another, so that a list never shows two as the next. */
export function focusUnderPointer({ target }: PointerEvent, items: HTMLElement[]) {
  const focused = document.activeElement as HTMLElement
  const item = items.find(one => one.contains(target as Node))
  if (item && item !== focused && items.includes(focused)) item.focus({ preventScroll: true })
}
