import { DIAL, TEXT_ENTRY } from '#renderer/kit'
import { commandKey } from '#renderer/shortcuts'
import { placeAfter, type Place, type Sign } from './place-after.ts'

/**
 * What has keys of its own, beside fields. Who presses something there and writes on, or deletes the next thing, doesn't
 * mean the canvas: `data-keys="plain"` leaves it those with Ctrl or Cmd, and its hand, and `data-keys="all"` none.
 */
export const PANEL = '[data-keys]'

/** Where the user is now. */
export let place: Place<HTMLElement> = {}
/** For what leads them elsewhere, or takes away where they are. */
export const setPlace = (next: Place<HTMLElement>) => void (place = next)

/** They go from one control to the next by keyboard, until they take the mouse again. */
export let usesSteps = false
/** So they came to what has the focus. Else they have pressed it, it was given back to them, or Escape has ended that. */
export let hasSteppedTo = false
/** Their last key, or press of the mouse, was a step. */
let isStep = false
const STEPS = /^(Tab|Arrow.+|Home|End)$/

/** The text field around an element: none on a dial, in which nobody writes. */
export function textFieldOf(element: Element | null) {
  const found = element?.closest<HTMLElement>(TEXT_ENTRY)
  return found?.matches(DIAL) ? undefined : (found ?? undefined)
}

export const isThere = (element: Element | undefined) =>
  element?.checkVisibility({ visibilityProperty: true }) === true && !element.closest('[inert]')

/** Somebody else has taken away the field in which the user types, and they may go on for a while. */
export const hasLostField = () => place.field !== undefined && document.activeElement === document.body

/** They have last pressed or written something in the chat, which they may have closed since. */
export const isInChat = () => !!place.panel?.closest('#agentPanel')

/** They have opened a panel, and are in it before they press anything there. */
export const turnToPanel = (inside: Element) =>
  setPlace({ ...place, panel: inside.closest<HTMLElement>(PANEL) ?? undefined })

/** They have asked something of the canvas from within a panel or a node, where a press has left the focus. */
export function turnToCanvas() {
  setPlace({ ...place, panel: undefined })
  if (!hasSteppedTo) (document.activeElement as HTMLElement | null)?.blur()
}

/** The user wants to write, and there is no field for that now. */
export function loseField() {
  place = { field: document.body }
  ;(document.activeElement as HTMLElement | null)?.blur()
}

export const hasCommandKey = ({ ctrlKey, metaKey }: KeyboardEvent) => ctrlKey || metaKey

export function undoDirection(event: KeyboardEvent) {
  const key = hasCommandKey(event) && commandKey(event)
  if (key !== 'z' && key !== 'y') return undefined
  return event.shiftKey || key === 'y' ? 'redo' : 'undo'
}

/** A shortcut that may be for more than the text: the clipboard, undo, and marks such as bold are a part of writing. */
export const isCommand = (event: KeyboardEvent) =>
  hasCommandKey(event) && /^([^abciuvxyz]|enter)$/.test(commandKey(event))

function follow(event: Event) {
  if (event instanceof KeyboardEvent && event.type === 'keydown' && hasLostField() && writes(event)) {
    // the rest of a sentence would be a row of shortcuts, and a deletion
    event.preventDefault()
    event.stopImmediatePropagation()
    return
  }
  followSteps(event as KeyboardEvent)
  place = placeAfter(place, signOf(event))
}

function followSteps({ type, key }: KeyboardEvent) {
  if (type === 'keydown' || type === 'pointerdown') {
    isStep = STEPS.test(key)
    usesSteps = isStep || (usesSteps && type === 'keydown')
  }
  if (type === 'focusin' || type === 'pointerdown' || key === 'Escape') hasSteppedTo = isStep
}

const writes = (event: KeyboardEvent) => !hasCommandKey(event) && !/^(Escape|Tab|F\d+)$/.test(event.key)

function signOf(event: Event): Sign<HTMLElement> {
  const { type, key, detail } = event as KeyboardEvent & { type: Sign<never>['type'] }
  const target = event.target as Element
  const focused = textFieldOf(document.activeElement)
  // a press that leaves the focus in the field may still take the field away
  const field = type === 'pointerup' && !focused?.contains(target) ? undefined : focused
  return {
    type,
    key,
    field,
    ofOneLine: field instanceof HTMLInputElement,
    isCommand: event instanceof KeyboardEvent && isCommand(event),
    panel: panelAfter(type, target),
    // the second half of a double click was meant for what the first half has opened
    turnsAway:
      ((type === 'mousedown' && detail < 2) || (type === 'focusin' && textFieldOf(target) !== undefined)) &&
      !target.closest(place.awaited ?? '*'),
  }
}

/**
 * A press or a drop leads there, and so does a focus that can be seen; out of a panel only if the user steps, as menus and
 * dialogs give it back to where it was before. They lie beside the page, and belong to where they were opened. A key says
 * nothing outside of panels: what was pressed in one may have gone.
 */
function panelAfter(type: string, target: Element) {
  const isReached = type === 'focusin' && target.matches(':focus-visible')
  const isPress = type === 'pointerdown' || type === 'drop'
  if (!isPress && type !== 'keydown' && !isReached) return undefined
  const leaves = isPress || (isReached && isStep)
  return target.closest<HTMLElement>(PANEL) ?? (leaves && target.closest('#root') ? null : undefined)
}

if (globalThis.document)
  for (const type of [
    'pointerdown',
    'pointerup',
    'mousedown',
    'drop',
    'keydown',
    'keyup',
    'input',
    'focusin',
  ])
    addEventListener(type, follow, { capture: true })
