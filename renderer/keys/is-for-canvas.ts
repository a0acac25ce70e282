import type { TiptapEditorHTMLElement } from '@tiptap/core'
import { DIAL, isModalOpen, TEXT_ENTRY } from '#renderer/kit'
import {
  hasCommandKey,
  hasLostField,
  hasSteppedTo,
  isCommand,
  isThere,
  PANEL,
  place,
  undoDirection,
} from './user-place.ts'

const CONTROL = 'button, a[href], [role=button]'
const SLIDER = '[role=slider], [type=range]'
/** Like buttons, they undo nothing themselves. */
const CHOICE = `${DIAL}, select`

/**
 * Whether a key or clipboard event is for the canvas itself, and not for a field, a button or a panel. With `fromButtons`,
 * those on buttons and sliders are as well.
 */
export function isForCanvas(event: Event, canvas: HTMLElement | null, fromButtons = false) {
  const target = isUnfocused(event) ? document.body : event.target
  if (isCovered() || !(target instanceof Element) || isForLostField(event)) return false
  const isLeft = isLeftByField(event)
  if (event.defaultPrevented && !isLeft) return false
  const panel = panelOf(target)
  const isOwn = panel?.dataset.keys === 'plain'
  if (panel && (!isOwn || (isPlainKey(event) && !fromButtons))) return false
  if (isLeftBehind(target) && (fromButtons || !isForControl(event))) return true
  // without a focus, it is for the body, or for whatever is left around a selection that has gone
  const isAround = target === document.body || target.contains(canvas)
  if (!isAround && !isOwn && !canvas?.contains(target)) return false
  const field = target.closest(TEXT_ENTRY)
  if (field) return isLeft || (fromButtons && field.matches(CHOICE) && !isForControl(event))
  return fromButtons || !target.closest(CONTROL)
}

/** A dialog or a film that fills the screen lies over it. */
const isCovered = () => isModalOpen() || document.fullscreenElement !== null

/**
 * Without a focus, the browser sends what concerns the clipboard to wherever it last saw a press, such as a canvas's tab.
 * Only marked words are still copied from where they are.
 */
const isUnfocused = (event: Event) =>
  event instanceof ClipboardEvent &&
  document.activeElement === document.body &&
  (event.type.endsWith('paste') || getSelection()?.isCollapsed !== false)

const isPlainKey = (event: Event) => event instanceof KeyboardEvent && !hasCommandKey(event)

/**
 * What was pressed in a panel may have gone with what it did, such as a message that was removed, or never had the focus.
 * The browser then sends the next keys to the body or to a node.
 */
function panelOf(target: Element) {
  const around = target.closest<HTMLElement>(`${PANEL}, [role=dialog], [role=menu]`)
  return around ?? (isThere(place.panel) && place.panel!.matches(PANEL) ? place.panel : undefined)
}

/**
 * A press leaves the focus on its button, such as the agent's, a node's entry in the list or one of a node's tools, and on
 * a film's slider. Who works on with the canvas means the canvas, but for the keys by which that is pressed, moved or left.
 */
const isLeftBehind = (target: Element) => !hasSteppedTo && target.matches(`${CONTROL}, ${SLIDER}`)
const isForControl = (event: Event) =>
  isPlainKey(event) &&
  ((event.target as Element).matches(SLIDER)
    ? /^(Tab|Arrow.+|Home|End|Page.+)$/
    : /^(Enter|Space|Tab)$/
  ).test((event as KeyboardEvent).code)

/** Undo may bring back what has gone with the field; of one that is only hidden, it would take away something else. */
const isForLostField = (event: Event) =>
  hasLostField() &&
  !(
    event instanceof KeyboardEvent &&
    (isCommand(event) || (undoDirection(event) && !place.field!.isConnected))
  )

/**
 * Who has written nothing in a text or prompt has nothing to undo there: the key takes back what they did before, such as
 * making its node.
 */
function isLeftByField(event: Event) {
  const target = event.target as TiptapEditorHTMLElement
  if (!(event instanceof KeyboardEvent) || !undoDirection(event)) return false
  if (!target.matches(TEXT_ENTRY)) return !event.defaultPrevented // its editor is still being loaded
  const { editor } = target // has had the key by now, and marks it as done in any case
  return editor !== undefined && editor.isEmpty && !editor.can().undo() && !editor.can().redo()
}

/** In an empty text, Delete would be a step that changes nothing, and undo would take that back in place of the node. */
function skipEmptyStep(event: KeyboardEvent) {
  const { editor } = event.target as TiptapEditorHTMLElement
  const { content, firstChild } = editor?.state.doc ?? {}
  if (event.key === 'Delete' && content?.size === 2 && firstChild?.type.name === 'paragraph')
    event.preventDefault()
}

if (globalThis.document) addEventListener('keydown', skipEmptyStep, { capture: true })
