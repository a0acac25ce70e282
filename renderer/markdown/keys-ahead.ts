import { commandKey } from '#renderer/shortcuts'
import { fitPlainText } from './pasted-text.ts'

/**
 * What is typed or pasted where there's no field to take it yet, as it came: letters, a blank line for each Enter, and
 * pasted texts. The field takes these over as if they came then. Until it does, they are saved as they are.
 */
export type TypedAhead = readonly string[]

export const ENTER = '\n\n'

/** Fields that make more of a key than its letter, such as a list of a dash. */
export const fieldWriters = new WeakMap<HTMLElement, (typed: TypedAhead) => void>()

/** Into the field that has the focus, as if it came now. */
export function typeInto(field: HTMLElement, typed: TypedAhead) {
  const write = fieldWriters.get(field)
  if (write) write(typed)
  else if (typed.length) document.execCommand('insertText', false, plainly(typed))
}

export const asMarkdown = (typed: TypedAhead) => typed.map(fitPlainText).join('')

/** In a field where Enter only begins a line. */
export const plainly = (typed: TypedAhead) => typed.map(text => (text === ENTER ? '\n' : text)).join('')

/** A key that writes, takes that back, or leads into the field, is used up. */
export function typeAhead(typed: TypedAhead, event: KeyboardEvent): TypedAhead {
  const { key, ctrlKey, metaKey, altKey, shiftKey } = event
  const isCommand = ctrlKey || metaKey
  const undoes = isCommand && !shiftKey && commandKey(event) === 'z' && typed.length > 0
  const writes = key.length === 1 || key === 'Enter' || key === 'Backspace'
  const leads = key === 'Tab' && !shiftKey
  if (altKey || !(isCommand ? undoes : writes || leads)) return typed
  useUp(event)
  if (leads) return typed
  if (undoes) return []
  if (key !== 'Backspace') return [...typed, key === 'Enter' ? ENTER : key]
  const last = typed.at(-1) ?? ''
  const rest = last === ENTER ? '' : last.replace(/.$/su, '') // an emoji goes whole
  return [...typed.slice(0, -1), ...(rest ? [rest] : [])]
}

/** A paste that comes before the field does. */
export function pasteAhead(typed: TypedAhead, event: ClipboardEvent): TypedAhead {
  useUp(event)
  const text = event.clipboardData?.getData('text/plain').replace(/\r\n?/g, '\n')
  return text ? [...typed, text] : typed
}

function useUp(event: Event) {
  event.preventDefault()
  event.stopImmediatePropagation()
}
