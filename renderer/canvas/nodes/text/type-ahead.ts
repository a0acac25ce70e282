import { fitPlainText } from '#renderer/markdown'

/** What stands after a key where there's no field to take it yet. A key that writes is used up. */
export function typeAhead(written: string, event: KeyboardEvent) {
  const { key, ctrlKey, metaKey, altKey } = event
  const writes = key.length === 1 || key === 'Enter' || key === 'Backspace'
  if (!writes || ctrlKey || metaKey || altKey) return written
  event.preventDefault()
  event.stopPropagation()
  if (key === 'Backspace') return written.replace(/(\n\n|.)$/su, '')
  return written + (key === 'Enter' ? '\n\n' : key)
}

/** The text of a paste that comes before the editor does. */
export function pastedAhead(event: ClipboardEvent) {
  event.preventDefault()
  event.stopPropagation()
  return fitPlainText(event.clipboardData?.getData('text/plain') ?? '')
}
