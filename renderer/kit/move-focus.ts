/** Moves the focus through a list by arrow keys, Home and End. */
export function moveFocus(event: KeyboardEvent, items: HTMLElement[]) {
  const current = items.indexOf(document.activeElement as HTMLElement)
  const target = {
    ArrowDown: (current + 1) % items.length,
    ArrowUp: current > 0 ? current - 1 : items.length - 1,
    Home: 0,
    End: items.length - 1,
  }[event.key]
  if (target === undefined) return
  event.preventDefault()
  items[target]?.focus()
}
