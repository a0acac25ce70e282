import type { TiptapEditorHTMLElement } from '@tiptap/core'
import { DIAL, isModalOpen, TEXT_ENTRY } from '#renderer/kit'
import { isForLostField, isUndo } from './typing.ts'

const PANEL = '[role=dialog], [role=menu], #agentPanel'
const CONTROL = 'button, a[href], [role=button]'
/** Like buttons, they undo nothing themselves. */
const CHOICE = `${DIAL}, select`

/**
 * Whether a key or clipboard event is for the canvas itself, and not for a text field or a button on it. With
 * `fromButtons`, those on buttons and sliders are as well.
 */
export function isAimedAtCanvas(event: Event, canvas: HTMLElement | null, fromButtons = false) {
  const target = isUnfocused(event) ? document.body : event.target
  if (isModalOpen() || !(target instanceof Element) || isForLostField(event)) return false
  const isLeft = isLeftByField(event)
  if (event.defaultPrevented && !isLeft) return false
  const leftBehind = isLeftBehind(event, target)
  // without a focus, it is for the body, or for whatever is left around a selection that has gone
  const around = target.contains(canvas) || target === document.body || leftBehind
  if (!around && !canvas?.contains(target)) return false
  const others = fromButtons || leftBehind ? PANEL : `${PANEL}, ${CONTROL}`
  const field = target.closest(TEXT_ENTRY)
  const isForField = field && !isLeft && !(fromButtons && field.matches(CHOICE))
  return !(isForField || target.closest(others))
}

/**
 * Without a focus, the browser sends what concerns the clipboard to wherever it last saw a press, such as a canvas's tab.
 * Only marked words are still copied from where they are.
 */
const isUnfocused = (event: Event) =>
  event instanceof ClipboardEvent &&
  document.activeElement === document.body &&
  (event.type.endsWith('paste') || getSelection()?.isCollapsed !== false)

/**
 * For the keys of panels and players, which are their own. Undo and the like are for the canvas from their buttons and
 * sliders, too, and Escape leads back to it from everywhere.
 */
export function keepKeys(event: KeyboardEvent) {
  const isOnButton =
    (event.ctrlKey || event.metaKey) && (event.target as Element).closest(`button, ${CHOICE}`)
  if (!isOnButton && event.key !== 'Escape' && !isLeftByField(event)) event.stopPropagation()
}

/** What got the focus by pointer. To the browser, it looks as if reached by keyboard as soon as any key is pressed. */
let pressed: EventTarget | null = null
globalThis.document?.addEventListener(
  'focusin',
  ({ target }) => (pressed = (target as Element).matches(':focus-visible') ? null : target),
  { capture: true },
)

/**
 * A press leaves the focus on its button, such as the agent's or a node's entry in the list. Who works on with the
 * canvas means the canvas, but for the keys by which a button is pressed or left. On a node, only keys such as those
 * of undo are meant so: a letter or a deletion may be for what was pressed.
 */
function isLeftBehind(event: Event, target: Element) {
  if (target !== pressed || !target.matches(CONTROL)) return false
  if (!(event instanceof KeyboardEvent) || event.ctrlKey || event.metaKey) return true
  return !target.closest('.vue-flow__node') && !['Enter', 'Space', 'Tab'].includes(event.code)
}

/**
 * Who has written nothing in a text or prompt has nothing to undo there: the key takes back what they did before, such as
 * making its node.
 */
export function isLeftByField(event: Event) {
  const target = event.target as TiptapEditorHTMLElement
  if (!(event instanceof KeyboardEvent) || !isUndo(event)) return false
  if (!target.matches(TEXT_ENTRY)) return !event.defaultPrevented // its editor is still being loaded
  const { editor } = target // has had the key by now, and marks it as done in any case
  return editor !== undefined && editor.isEmpty && !editor.can().undo() && !editor.can().redo()
}
