import { failure } from '#contracts/errors'
import { commandKey } from '#renderer/shortcuts'
import { fieldAfter, type Sign } from './field-after.ts'

export const TEXT_ENTRY =
  'input, textarea, select, [contenteditable]:not([contenteditable=false]), [role=textbox], [role=slider]'
/** Fields in which nobody writes, and that undo nothing themselves. */
export const DIAL = '[role=slider], input:is([type=range], [type=checkbox], [type=radio])'

// Agents, results that arrive and pasted nodes change what the page shows while somebody writes in it. Whoever was typing
// goes on typing. Where their field has to go, their keys go nowhere until they press something: the rest of a sentence
// would be a row of shortcuts, and a deletion.

/** Where the user writes, or wrote until it was taken away. */
let field: HTMLElement | undefined
/** How much is being done just now that the user hasn't asked for at the keyboard. */
let others = 0

const written = (element: Element | null) => {
  const found = element?.closest<HTMLElement>(TEXT_ENTRY)
  return found?.matches(DIAL) ? undefined : (found ?? undefined)
}
const canWrite = (element: HTMLElement) =>
  element.checkVisibility({ visibilityProperty: true }) && !element.matches(':disabled, [inert] *')

/** Somebody else has taken away the field in which the user types, and they may go on for a while. */
const hasLostField = () => field !== undefined && document.activeElement === document.body

/** The user wants to write, and there is no field for that now. */
export function loseField() {
  field = document.body
  ;(document.activeElement as HTMLElement | null)?.blur()
}

/** Whether the user writes somewhere in this element. Who is in another window has left their field. */
const isWritingIn = (element: Element | null | undefined) =>
  document.hasFocus() &&
  field !== undefined &&
  field === written(document.activeElement) &&
  element?.contains(field) === true

export const inUsersHands = () => failure('画布正在进行手动操作，请结束拖动或编辑后重试', 409)

/** Refuses an agent what would take words or keys from whoever writes there, and can wait. */
export function assertNobodyWrites(element: Element | null = document.body) {
  if (isWritingIn(element)) throw inUsersHands()
}

/** Runs what others than the typist want. Until it has ended, no other element takes the focus from their field. */
export async function besideTypist<Result>(work: () => Promise<Result>) {
  others++
  try {
    return await work()
  } finally {
    requestAnimationFrame(() => others--) // what it has opened is shown, and asks for the focus
  }
}

/** For what changes the selection, which would close the field. */
export const isLeftAlone = (element: Element | null | undefined) => others > 0 && isWritingIn(element)

/** Undo may bring back what has gone with the field; of one that is only hidden, it would take away something else. */
export const isForLostField = (event: Event) =>
  hasLostField() && !(event instanceof KeyboardEvent && isUndo(event) && !field!.isConnected)

const isUndo = (event: KeyboardEvent) =>
  (event.ctrlKey || event.metaKey) && ['z', 'y'].includes(commandKey(event))

function follow(event: Event) {
  const { type, key, target, ctrlKey, metaKey } = event as KeyboardEvent
  const focused = written(document.activeElement)
  // a press that leaves the focus in the field may still take the field away
  const active = type === 'pointerup' && !focused?.contains(target as Node) ? undefined : focused
  const ofOneLine = active instanceof HTMLInputElement
  if (type === 'keydown' && hasLostField() && writes(event as KeyboardEvent)) {
    event.preventDefault()
    event.stopImmediatePropagation()
  } else {
    // pasting, cutting and undo are writing
    const isCommand = (ctrlKey || metaKey) && !/^[vxyz]$/i.test(key)
    const sign = { type: type as Sign<never>['type'], key, field: active, ofOneLine, isCommand }
    field = fieldAfter(field, sign)
  }
}

const writes = ({ key, ctrlKey, metaKey }: KeyboardEvent) =>
  !ctrlKey && !metaKey && !/^(Escape|Tab|F\d+)$/.test(key)

function onFocus({ target }: FocusEvent) {
  const taker = target as HTMLElement
  if (!field || taker === field) return
  if (!others) field = undefined
  else if (canWrite(field)) field.focus({ preventScroll: true })
  else if (written(taker)) taker.blur()
}

if (globalThis.document) {
  const options = { capture: true }
  for (const sign of ['pointerdown', 'pointerup', 'keydown', 'keyup', 'input'])
    addEventListener(sign, follow, options)
  addEventListener('focusin', onFocus, options)
}
