import { isModalOpen } from '#renderer/kit'
import { shortcutKey } from '#renderer/shortcuts'

export const TEXT_ENTRY =
  'input, textarea, select, [contenteditable]:not([contenteditable=false]), [role=textbox], [role=slider]'
const PANEL = '[role=dialog], #agentPanel'
const CONTROL = 'button, a[href], [role=button]'

/**
 * Whether a key or clipboard event is for the canvas itself, and not for a text field or a button on it. With
 * `fromButtons`, those on buttons are as well.
 */
export function isAimedAtCanvas(event: Event, canvas: HTMLElement | null, fromButtons = false) {
  const { target, defaultPrevented } = event
  if (defaultPrevented || isModalOpen() || !(target instanceof Element)) return false
  // without a focus, it is for the body, or for whatever is left around a selection that has gone
  const around = target.contains(canvas) || target === document.body
  if (!around && !canvas?.contains(target)) return false
  return (
    isForEmptyNote(event) ||
    !target.closest(fromButtons ? `${TEXT_ENTRY}, ${PANEL}` : `${TEXT_ENTRY}, ${PANEL}, ${CONTROL}`)
  )
}

/** An empty text has nothing to undo, copy or search: such keys are for the canvas around it. Only pasting fills it. */
const isForEmptyNote = (event: Event) =>
  event instanceof KeyboardEvent &&
  (event.ctrlKey || event.metaKey) &&
  shortcutKey(event) !== 'KeyV' &&
  event.target instanceof HTMLTextAreaElement &&
  event.target.value === ''
