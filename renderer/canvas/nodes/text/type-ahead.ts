import { fitPlainText } from '#renderer/markdown'
import { commandKey } from '#renderer/shortcuts'

/**
 * What is typed or pasted where there's no field to take it yet: letters, a blank line for each Enter, and pasted texts.
 * The editor takes these over as if they came then. Until it does, they are saved as they are.
 */
export type TypedAhead = readonly string[]

const ENTER = '\n\n'

/** A key that writes, or takes that back, is used up. */
export function typeAhead(typed: TypedAhead, event: KeyboardEvent): TypedAhead {
  const { key, ctrlKey, metaKey, altKey, shiftKey } = event
  const isCommand = ctrlKey || metaKey
  const undoes = isCommand && !shiftKey && commandKey(event) === 'z' && typed.length > 0
  const writes = key.length === 1 || key === 'Enter' || key === 'Backspace'
  if (altKey || !(isCommand ? undoes : writes)) return typed
  event.preventDefault()
  event.stopPropagation()
  if (undoes) return []
  if (key !== 'Backspace') return [...typed, key === 'Enter' ? ENTER : key]
  const last = typed.at(-1) ?? ''
  const rest = last === ENTER ? '' : last.replace(/.$/su, '') // an emoji goes whole
  return [...typed.slice(0, -1), ...(rest ? [rest] : [])]
}

/** A paste that comes before the editor does. */
export function pasteAhead(typed: TypedAhead, event: ClipboardEvent): TypedAhead {
  event.preventDefault()
  event.stopPropagation()
  const text = fitPlainText(event.clipboardData?.getData('text/plain') ?? '')
  return text ? [...typed, text] : typed
}
