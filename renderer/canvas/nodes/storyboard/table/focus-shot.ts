/** Puts the focus into a shot's row, which comes into view; without a row, on the button that adds one. */
export function focusShot(storyboard: HTMLElement, id?: string, field = '.frame button') {
  const row = id && storyboard.querySelector<HTMLElement>(`[data-shot="${CSS.escape(id)}"]`)
  if (!row) return storyboard.querySelector<HTMLElement>('footer button')?.focus({ preventScroll: true })
  const table = row.closest<HTMLElement>('.shot-table')!
  const [shown, own] = [table.getBoundingClientRect(), row.getBoundingClientRect()]
  const scale = shown.height / table.offsetHeight || 1
  const isInView = own.top >= shown.top + HEAD * scale && own.bottom <= shown.bottom
  if (!isInView) table.scrollTop += (own.top - shown.top) / scale - HEAD
  // the browser's own way would move the canvas as well
  const target = row.querySelector<HTMLElement>(field) ?? row.querySelector<HTMLElement>('.frame button')
  target?.focus({ preventScroll: true })
}

/** The table's headings lie over its first rows. */
const HEAD = 36
