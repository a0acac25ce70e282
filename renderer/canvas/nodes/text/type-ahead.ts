import { fitPlainText } from '#renderer/markdown'

/** The letter that a key types where there's no field to take it yet; empty for any other key. The key is used up. */
export function typedAhead(event: KeyboardEvent) {
  const { key, ctrlKey, metaKey, altKey } = event
  if (key.length > 1 || ctrlKey || metaKey || altKey) return ''
  event.preventDefault()
  event.stopPropagation()
  return key
}

/** The text of a paste that comes before the editor does. */
export function pastedAhead(event: ClipboardEvent) {
  event.preventDefault()
  event.stopPropagation()
  return fitPlainText(event.clipboardData?.getData('text/plain') ?? '')
}
