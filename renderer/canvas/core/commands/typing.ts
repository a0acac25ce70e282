import { failure } from '#contracts/errors'
import { DIAL, TEXT_ENTRY } from '#renderer/kit'
import { commandKey } from '#renderer/shortcuts'
import { fieldAfter, type Sign } from './field-after.ts'

// Agents, results that arrive and pasted nodes change what the page shows while somebody writes in it. Whoever was typing
// goes on typing. Where their field has to go, their keys go nowhere until they press something: the rest of a sentence
// would be a row of shortcuts, and a deletion.

/** Where the user writes, or wrote until it was taken away. */
let field: HTMLElement | undefined
/** When they last wrote there. */
let wroteAt = -Infinity
/** How much is being done just now that the user hasn't asked for at the keyboard. */
let others = 0
/** The user's last key, for as long as what it opens may take the focus. */
let leading: Event | undefined

/** Who has written nothing for so long keeps no agent waiting: it may work on through the night. */
const PAUSE_MS = 30_000

const written = (element: Element | null) => {
  const found = element?.closest<HTMLElement>(TEXT_ENTRY)
  return found?.matches(DIAL) ? undefined : (found ?? undefined)
}
const canWrite = (element: HTMLElement) =>
  element !== document.body &&
  element.checkVisibility({ visibilityProperty: true }) &&
  !element.matches(':disabled, [inert] *')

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

/** Refuses an agent what would take words or keys from whoever writes there, and can wait until they pause. */
export function assertNobodyWrites(element: Element | null = document.body) {
  const hasPaused = performance.now() - wroteAt > PAUSE_MS
  if (isWritingIn(element) && !hasPaused && !isEmpty(field!)) throw inUsersHands()
}

/** What was written there has been sent, or nothing has been yet. */
const isEmpty = (element: HTMLElement) =>
  !(
    element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement
      ? element.value
      : element.textContent
  ).trim()

/** For what needs the selection itself: closes the field of someone who has paused there. */
export function closeField(element: Element | null) {
  assertNobodyWrites(element)
  if (isWritingIn(element)) loseField()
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

/** Runs what the typist's own keys ask for. Who takes away the field in which they were has left it. */
export async function byTypist(work: () => Promise<void>) {
  const own = field?.isConnected ? field : undefined
  await work()
  if (own && own === field && !own.isConnected) field = undefined
}

/** For what changes the selection, which would close the field. */
export const isLeftAlone = (element: Element | null | undefined) => others > 0 && isWritingIn(element)

/** Undo may bring back what has gone with the field; of one that is only hidden, it would take away something else. */
export const isForLostField = (event: Event) =>
  hasLostField() &&
  !(event instanceof KeyboardEvent && (isCommand(event) || (isUndo(event) && !field!.isConnected)))

export const isUndo = (event: KeyboardEvent) =>
  (event.ctrlKey || event.metaKey) && ['z', 'y'].includes(commandKey(event))

/** A shortcut that may be for more than the text: the clipboard, undo, and marks such as bold are a part of writing. */
const isCommand = (event: KeyboardEvent) =>
  (event.ctrlKey || event.metaKey) && /^([^abciuvxyz]|enter)$/.test(commandKey(event))

function follow(event: Event) {
  const { type, key, target } = event as KeyboardEvent
  const focused = written(document.activeElement)
  // a press that leaves the focus in the field may still take the field away
  const active = type === 'pointerup' && !focused?.contains(target as Node) ? undefined : focused
  const ofOneLine = active instanceof HTMLInputElement
  if (type === 'keydown' && hasLostField() && writes(event as KeyboardEvent)) {
    event.preventDefault()
    event.stopImmediatePropagation()
  } else {
    const leads = event instanceof KeyboardEvent && isCommand(event)
    if (type === 'keydown') letLead(event as KeyboardEvent, leads)
    if (type === 'input') wroteAt = performance.now()
    const sign = { type: type as Sign<never>['type'], key, field: active, ofOneLine, isCommand: leads }
    field = fieldAfter(field, sign)
  }
}

/** Keys such as arrows lead to another field at once, or not at all. What a shortcut opens may have to be loaded first. */
function letLead(event: KeyboardEvent, isCommand: boolean) {
  const isText = event.key.length === 1 || /^(Backspace|Delete|Process|Dead)$/.test(event.key)
  leading = isText && !isCommand ? undefined : event
  if (!isCommand) setTimeout(() => leading === event && (leading = undefined))
}

const writes = ({ key, ctrlKey, metaKey }: KeyboardEvent) =>
  !ctrlKey && !metaKey && !/^(Escape|Tab|F\d+)$/.test(key)

function onFocus({ target }: FocusEvent) {
  const taker = target as HTMLElement
  if (!field || taker === field) return
  if (!others || leading) field = undefined
  else if (canWrite(field)) field.focus({ preventScroll: true })
  else taker.blur() // an editor that is still being loaded asks for the focus only if its place has it
}

if (globalThis.document) {
  const options = { capture: true }
  for (const sign of ['pointerdown', 'pointerup', 'keydown', 'keyup', 'input'])
    addEventListener(sign, follow, options)
  addEventListener('focusin', onFocus, options)
}
